#include "reconstruction/mapping/name_list.h"

#include "base/text.h"
#include "platform/files.h"

namespace torvane::reconstruction {

Result<std::vector<std::string>> read_name_list(const Path& list, std::string_view owner) {
  const std::string text = TRY(platform::read_file(list));
  std::vector<std::string> names;
  std::set<std::string_view> seen;
  for (std::string_view name : lines(text)) {
    if (name.empty()) continue;
    if (!seen.insert(name).second)
      return fail(fmt::format("{} image list contains duplicate names", owner));
    names.emplace_back(name);
  }
  if (names.empty()) return fail(fmt::format("{} image list is empty", owner));
  return names;
}

}  // namespace torvane::reconstruction
