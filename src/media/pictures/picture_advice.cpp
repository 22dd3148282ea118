#include "media/pictures/picture_advice.h"

#include <set>

#include "base/text.h"
#include "media/accepted_files.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

// As phones, cameras and programs name their files.
std::string_view format_by_name(const Path& picture) {
  const std::string extension = lower_ascii(picture.extension().native());
  for (const std::string_view known :
       {"HEIC", "HEIF", "AVIF", "WebP", "JXL", "JP2", "JFIF", "GIF", "TIFF", "TIF", "BMP", "DNG",
        "CR2",  "CR3",  "NEF",  "NRW",  "ARW", "RAF", "ORF",  "RW2", "PEF",  "SRW", "GPR"})
    if (extension == "." + lower_ascii(known)) return known;
  return "";
}

// The format of a picture that is neither JPEG nor PNG, by its first bytes, else by its name.
std::string_view other_format(const Path& picture) {
  char bytes[12] = {};
  const auto file = platform::File::open(picture);
  if (!file || file->read(bytes).value_or(0) < sizeof(bytes)) return "";
  const std::string_view start(bytes, sizeof(bytes));
  if (start.starts_with("RIFF") && start.ends_with("WEBP")) return "WebP";
  if (start.substr(4).starts_with("ftypavif")) return "AVIF";
  // Videos begin with "ftyp", too.
  for (const std::string_view heic : {"ftyphe", "ftypmif1", "ftypmsf1"})
    if (start.substr(4).starts_with(heic)) return "HEIC";
  if (start.starts_with("GIF8")) return "GIF";
  if (start.starts_with(std::string_view("II*\0", 4)) || start.starts_with("MM\0*")) return "TIFF";
  if (start.starts_with("BM")) return "BMP";
  return format_by_name(picture);
}

bool has_pictures(const Path& folder) {
  const auto pictures = read_dir_sorted(folder);
  return pictures && pictures->size() > 1;
}

// With pictures of their own.
std::vector<Path> inner_folders(const Path& folder, const std::vector<std::string>& names) {
  std::vector<Path> found;
  for (const std::string& name : names)
    if (platform::is_folder(folder / name) && has_pictures(folder / name))
      found.push_back(folder / name);
  return found;
}

std::vector<std::string> shown_paths(const std::vector<Path>& paths) {
  std::vector<std::string> texts;
  for (const Path& path : paths) texts.push_back(shown(path));
  return texts;
}

}  // namespace

std::string first_names(std::vector<std::string> names) {
  constexpr size_t kMost = 5;
  if (names.size() > kMost) {
    names.resize(kMost);
    names.emplace_back("…");
  }
  return join(names, " ");
}

std::string advice_for_picture(const Path& picture) {
  if (!platform::File::open(picture)) return "";  // the system says why
  const std::string_view format = other_format(picture);
  if (format.empty()) return "请重新复制或移除它，然后再试一次。";
  return fmt::format("这其实是一张 {} 图片。请用看图程序将它另存为 JPG，然后再试一次。", format);
}

std::string advice_for_folder(const Path& folder) {
  const auto names = platform::list_folder(folder).value_or(std::vector<std::string>());
  const std::vector<Path> folders = inner_folders(folder, names);
  if (!folders.empty())
    return "图片在里面的文件夹中。请改为选择：" + join(shown_paths(folders), " ");
  for (const std::string& name : names) {
    const std::string_view format = other_format(folder / name);
    if (!format.empty())
      return fmt::format(
          "这里有 {} 图片，但只能使用 JPG 和 PNG。请将它们另存为 JPG，然后再试一次。", format);
  }
  if (std::ranges::any_of(names, is_supported_video_file))
    return "这个文件夹里是视频。请直接选择这些视频，而不是文件夹。";
  return "";
}

std::vector<Path> captures_beside_pictures(const Path& folder) {
  const auto names = platform::list_folder(folder).value_or(std::vector<std::string>());
  std::vector<Path> found = inner_folders(folder, names);
  for (const std::string& name : names)
    if (is_supported_video_file(name) && platform::is_file(folder / name))
      found.push_back(folder / name);
  return found;
}

std::string unused_captures_warning(const std::vector<Path>& captures) {
  return fmt::format("这里还有其他素材，不会使用：{}。如果它们也属于这个场景，请一并选择。",
                     first_names(shown_paths(captures)));
}

std::vector<std::string> pictures_of_other_formats(const Path& folder) {
  std::vector<std::string> found;
  std::set<std::string> used;
  const auto name_alone = [](const Path& file) { return lower_ascii(file.stem().native()); };
  for (const std::string& name :
       platform::list_folder(folder).value_or(std::vector<std::string>())) {
    if (is_folder_picture(folder / name)) used.insert(name_alone(name));
    if (!name.starts_with('.') && !format_by_name(name).empty()) found.push_back(name);
  }
  std::erase_if(found, [&](const std::string& name) { return used.contains(name_alone(name)); });
  std::ranges::sort(found, [](const auto& a, const auto& b) { return compare_natural(a, b) < 0; });
  return found;
}

std::string other_formats_warning(const std::vector<std::string>& pictures) {
  std::vector<std::string> names;
  for (const std::string& name : pictures) names.push_back(shown(name));
  return fmt::format("只能使用 JPG 和 PNG。要使用这些图片，请将它们另存为 JPG（{} 张）：{}",
                     pictures.size(), first_names(std::move(names)));
}

}  // namespace torvane::media
