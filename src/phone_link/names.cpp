#include "phone_link/names.h"

#include <utf8proc.h>

#include "base/text.h"
#include "media/accepted_files.h"

namespace torvane::phone_link {
namespace {

// With an extension and a number behind it, a name still has room in every file system.
constexpr size_t kMostBytes = 230;

// Calls for each character of UTF-8 text with its code and its bytes, until that returns false.
void each_character(std::string_view text, const auto& call) {
  while (!text.empty()) {
    utf8proc_int32_t character = 0;
    const auto size = utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(text.data()),
                                       static_cast<utf8proc_ssize_t>(text.size()), &character);
    if (size <= 0 || !call(character, text.substr(0, size))) return;
    text.remove_prefix(size);
  }
}

bool is_control(utf8proc_int32_t character) {
  return character < 0x20 || (character >= 0x7F && character < 0xA0);
}

// Letters with what stands on them, and digits, of any script.
bool is_letter_or_digit(utf8proc_int32_t character) {
  const auto category = utf8proc_category(character);
  return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_NO;
}

std::string clean_name(std::string_view text, size_t characters) {
  std::string name;
  each_character(text, [&](utf8proc_int32_t character, std::string_view bytes) {
    if (is_control(character)) return true;
    const bool stays = is_letter_or_digit(character) || bytes == " " || bytes == "-";
    name += stays ? bytes : "_";
    return --characters > 0 && name.size() < kMostBytes;
  });
  return std::string(trim(name));
}

}  // namespace

std::string clean_capture_title(std::string_view title) {
  std::string name = clean_name(title, 48);
  return name.empty() ? "Capture" : name;
}

std::optional<std::string> safe_capture_file_name(std::string_view announced) {
  constexpr std::string_view kRawPhotos[] = {"heic", "dng"};  // kept, but not used in models
  const std::string_view name = trim(announced.substr(announced.find_last_of("/\\") + 1));
  const size_t dot = name.rfind('.');
  if (dot == name.npos) return std::nullopt;
  const std::string extension = lower_ascii(name.substr(dot + 1));
  const std::string stem = clean_name(name.substr(0, dot), 80);
  const bool is_accepted = media::is_supported_image_file(name) ||
                           media::is_supported_video_file(name) ||
                           std::ranges::find(kRawPhotos, extension) != std::end(kRawPhotos);
  if (!is_accepted || stem.empty()) return std::nullopt;
  return stem + '.' + extension;
}

std::string clean_device_id(std::string_view id) {
  std::string clean;
  for (const char c : id)
    if (clean.size() < 64 &&
        (c == '-' || (static_cast<unsigned char>(c) < 0x80 && std::isalnum(c))))
      clean += c;
  return clean;
}

std::string clean_device_name(std::string_view name) {
  std::string clean;
  size_t characters = 60;
  each_character(name, [&](utf8proc_int32_t character, std::string_view bytes) {
    if (is_control(character)) return true;
    clean += bytes;
    return --characters > 0;
  });
  return trim(clean).empty() ? "Phone" : clean;
}

}  // namespace torvane::phone_link
