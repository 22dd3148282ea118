#include "reconstruction/mapping/name_list.h"

#include "base/text.h"
#include "platform/files.h"

namespace torvane::reconstruction {

Result<NameSet> read_name_list(const Path& list, std::string_view owner) {
  const std::string text = TRY(platform::read_file(list));
  NameSet names;
  for (std::string_view name : lines(text))
    if (!name.empty() && !names.emplace(name).second)
      return fail(fmt::format("{} image list contains duplicate names", owner));
  return names;
}

}  // namespace torvane::reconstruction
