// nvidia-smi is the tool that comes with NVIDIA's driver; it is the only source of facts about
// these cards.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/paths.h"

namespace torvane::process {

// The installed one, if any.
std::optional<Path> find_nvidia_smi();

// Its arguments for a list of cards with these columns.
std::vector<std::string> nvidia_smi_query(std::string_view columns);

// A line of that list. The name is the second column and may itself hold commas.
struct NvidiaSmiRow {
  std::string_view first;
  std::string name;
  std::vector<std::string_view> rest;  // the columns after the name
};
// Nothing when a line has too few columns.
std::optional<std::vector<NvidiaSmiRow>> nvidia_smi_rows(std::string_view output,
                                                         size_t columns_after_name);
std::optional<std::vector<NvidiaSmiRow>> nvidia_smi_rows(std::string&&, size_t) = delete;

}  // namespace torvane::process
