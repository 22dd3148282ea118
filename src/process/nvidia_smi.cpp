#include "process/nvidia_smi.h"

#include <span>

#include "base/text.h"
#include "platform/detached_process.h"

namespace torvane::process {

std::optional<Path> find_nvidia_smi() { return platform::find_program("nvidia-smi"); }

std::vector<std::string> nvidia_smi_query(std::string_view columns) {
  return {"--query-gpu=" + std::string(columns), "--format=csv,noheader,nounits"};
}

std::optional<std::vector<NvidiaSmiRow>> nvidia_smi_rows(std::string_view output,
                                                         size_t columns_after_name) {
  std::vector<NvidiaSmiRow> rows;
  for (std::string_view line : lines(output)) {
    if (trim(line).empty()) continue;
    std::vector<std::string_view> fields = split(line, ',');
    if (fields.size() < columns_after_name + 2) return std::nullopt;
    for (std::string_view& field : fields) field = trim(field);
    const std::span after_first = std::span(fields).subspan(1);
    const auto rest = after_first.last(columns_after_name);
    const auto name = after_first.first(after_first.size() - columns_after_name);
    rows.push_back({fields[0], join(name, ", "), {rest.begin(), rest.end()}});
  }
  return rows;
}

}  // namespace torvane::process
