#include "engines/graphics_cards/card_ids.h"

#include "base/text.h"
#include "platform/files.h"
#include "platform/user_folders.h"

namespace torvane::engines {
namespace {

// Lines are only ever added, each at once, so that two programs don't disturb each other.
Result<> add_line(const Path& folder, const Path& file, const std::string& line) {
  TRY(platform::create_folders(folder));
  return TRY(platform::File::append(file)).write(line);
}

}  // namespace

std::string lasting_card_id(const std::string& card, std::string id) {
  const auto folder = platform::application_data_folder();
  if (!folder) return id;
  const Path file = *folder / "graphics-cards.txt";
  const std::string known = platform::read_file(file).value_or("");
  for (std::string_view line : lines(known)) {
    const auto parts = words(line);
    if (parts.size() == 2 && parts[0] == card) return std::string(parts[1]);
  }
  (void)add_line(*folder, file, fmt::format("{} {}\n", card, id));
  return id;
}

}  // namespace torvane::engines
