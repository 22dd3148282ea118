#include "media/accepted_files.h"

#include <utf8proc.h>

#include "base/text.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

bool is_digit(char c) { return c >= '0' && c <= '9'; }

// Takes the digits at the start of the text. Numbers beyond 128 bits are all the same.
unsigned __int128 take_number(std::string_view& text) {
  constexpr auto kMaximum = ~static_cast<unsigned __int128>(0);
  unsigned __int128 value = 0;
  while (!text.empty() && is_digit(text[0])) {
    const unsigned digit = text[0] - '0';
    value = value > (kMaximum - digit) / 10 ? kMaximum : value * 10 + digit;
    text.remove_prefix(1);
  }
  return value;
}

std::string lower_case(std::string_view text) {
  std::string result;
  result.reserve(text.size());
  while (!text.empty()) {
    utf8proc_int32_t character;
    const auto* bytes = reinterpret_cast<const utf8proc_uint8_t*>(text.data());
    text.remove_prefix(utf8proc_iterate(bytes, text.size(), &character));
    utf8proc_uint8_t encoded[4];
    const auto length = utf8proc_encode_char(utf8proc_tolower(character), encoded);
    result.append(reinterpret_cast<const char*>(encoded), length);
  }
  return result;
}

bool has_extension(const Path& path, std::span<const std::string_view> extensions) {
  const std::string extension = lower_ascii(path.extension().native());
  return !extension.empty() &&
         std::ranges::find(extensions, std::string_view(extension).substr(1)) != extensions.end();
}

}  // namespace

bool is_supported_image_file(const Path& path) { return has_extension(path, kPhotoExtensions); }
bool is_supported_video_file(const Path& path) { return has_extension(path, kVideoExtensions); }

bool is_folder_picture(const Path& file) {
  if (!is_supported_image_file(file) || file.filename().native().starts_with("._")) return false;
  const auto status = platform::link_status(file);
  return status && status->is_regular();
}

std::strong_ordering compare_natural(std::string_view a, std::string_view b) {
  std::string_view rest_a = a, rest_b = b;
  while (!rest_a.empty() && !rest_b.empty()) {
    if (is_digit(rest_a[0]) && is_digit(rest_b[0])) {
      const auto number_a = take_number(rest_a), number_b = take_number(rest_b);
      if (number_a != number_b)
        return number_a < number_b ? std::strong_ordering::less : std::strong_ordering::greater;
      continue;
    }
    if (rest_a[0] != rest_b[0])
      return static_cast<uint8_t>(rest_a[0]) <=> static_cast<uint8_t>(rest_b[0]);
    rest_a.remove_prefix(1);
    rest_b.remove_prefix(1);
  }
  if (rest_a.empty() != rest_b.empty()) return rest_b.empty() <=> rest_a.empty();
  if (a.size() != b.size()) return a.size() <=> b.size();
  return a <=> b;
}

void sort_by_image_name(std::vector<Path>& paths) {
  struct Entry {
    std::string key;
    Path path;
  };
  std::vector<Entry> entries;
  entries.reserve(paths.size());
  for (Path& path : paths)
    entries.push_back({lower_case(to_utf8(path.filename().native())), std::move(path)});
  std::ranges::sort(entries, [](const Entry& a, const Entry& b) {
    const auto order = compare_natural(a.key, b.key);
    return order != 0 ? order < 0 : a.path.native() < b.path.native();
  });
  std::ranges::transform(entries, paths.begin(),
                         [](Entry& entry) { return std::move(entry.path); });
}

void sort_by_source_name(std::vector<Path>& paths) {
  std::ranges::sort(paths, [](const Path& a, const Path& b) {
    const auto order =
        compare_natural(to_utf8(a.filename().native()), to_utf8(b.filename().native()));
    return order != 0 ? order < 0 : a < b;
  });
}

Result<std::vector<Path>> read_dir_sorted(const Path& folder) {
  const auto status = platform::link_status(folder);
  if (!status || !status->is_folder()) return fail(Error::unsupported_path(folder));
  std::vector<Path> images;
  for (const std::string& name : TRY(platform::list_folder(folder)))
    if (is_folder_picture(folder / name)) images.push_back(folder / name);
  sort_by_image_name(images);
  return images;
}

}  // namespace torvane::media
