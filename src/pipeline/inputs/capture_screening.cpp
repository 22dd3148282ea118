#include "pipeline/inputs/capture_screening.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "media/accepted_files.h"
#include "media/pictures/picture_advice.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

constexpr std::string_view kModelFiles[] = {
    "cameras.bin", "images.bin", "points3D.bin", "rigs.bin", "frames.bin",
    "cameras.txt", "images.txt", "points3D.txt", "rigs.txt", "frames.txt"};
// A folder of models has few; a folder of something else may have any number.
constexpr size_t kMostSubfolders = 256;

bool is_colmap_file(const Path& path) {
  const std::string name = path.filename();
  return equal_ignoring_case(path.extension().native(), ".db") ||
         std::ranges::any_of(kModelFiles,
                             [&](auto file) { return equal_ignoring_case(name, file); });
}

bool is_missing(const Error& error) {
  return error.is_not_found() || error.io_kind() == IoKind::kNotADirectory;
}

Result<bool> folder_has_colmap_files(const Path& folder) {
  const auto holds = [&](std::string_view name) -> Result<bool> {
    const auto status = platform::link_status(folder / name);
    if (status) return !status->is_folder();
    if (is_missing(status.error())) return false;
    return fail(status.error());
  };
  for (const std::string_view name : kModelFiles)
    if (TRY(holds(name))) return true;
  return holds("database.db");
}

Result<std::vector<Path>> list_plain_subfolders(const Path& folder) {
  const auto names = platform::list_folder(folder);
  if (!names && is_missing(names.error())) return {};
  if (!names) return fail(names.error());
  std::vector<Path> subfolders;
  for (size_t i = 0; i < std::min(names->size(), kMostSubfolders); ++i) {
    const Path entry = folder / (*names)[i];
    const auto status = platform::link_status(entry);
    if (status && status->is_folder()) subfolders.push_back(entry);
  }
  return subfolders;
}

// Stops at the second: a folder may hold any number of them.
Result<bool> has_two_pictures(const Path& folder) {
  size_t count = 0;
  for (const std::string& name : TRY(platform::list_folder(folder)))
    if (media::is_folder_picture(folder / name) && ++count == 2) return true;
  return false;
}

}  // namespace

Result<bool> probe_colmap_data(const Path& path) {
  if (!TRY(platform::file_status(path)).is_folder()) return is_colmap_file(path);
  // A closed folder is refused by its own name, not by that of something looked for in it.
  TRY(platform::list_folder(path));
  std::vector<Path> candidates = {path, path / "sparse"};
  std::ranges::move(TRY(list_plain_subfolders(path / "sparse")), std::back_inserter(candidates));
  if (equal_ignoring_case(tidy(path).filename().native(), "sparse"))
    std::ranges::move(TRY(list_plain_subfolders(path)), std::back_inserter(candidates));
  for (const Path& folder : candidates)
    if (TRY(folder_has_colmap_files(folder))) return true;
  return false;
}

Result<> screen_material_paths(const std::vector<Path>& paths) {
  for (const Path& path : paths)
    if (TRY(probe_colmap_data(path))) return fail(Error::of(Error::Kind::kColmapDisabled));

  const auto unsupported = [](const Path& path) {
    return Error::of(Error::Kind::kUnsupportedInput).about(path);
  };
  std::vector<Path> single_pictures;
  for (const Path& path : paths) {
    if (TRY(platform::file_status(path)).is_folder()) {
      if (!TRY(has_two_pictures(path)))
        return fail(named(FailureName::kTooFewPictures,
                          unsupported(path).with_advice(media::advice_for_folder(path))));
    } else if (media::is_supported_image_file(path)) {
      single_pictures.push_back(path);
    } else if (!media::is_supported_video_file(path)) {
      return fail(unsupported(path));
    }
  }
  if (single_pictures.size() == 1)
    return fail(unsupported(single_pictures.front()).with_advice(kOnePictureAdvice));
  return {};
}

}  // namespace torvane::pipeline
