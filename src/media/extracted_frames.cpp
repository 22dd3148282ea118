#include "media/extracted_frames.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "media/accepted_files.h"
#include "media/working_files.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

std::set<std::string> names_of(const std::vector<Path>& files) {
  std::set<std::string> names;
  for (const Path& file : files) names.insert(file.filename().native());
  return names;
}

bool is_image(const Path& path) { return is_supported_image_file(path) && platform::is_file(path); }

}  // namespace

Result<> ensure_output_dirs_free_of_images(const std::vector<Path>& folders) {
  for (const Path& folder : folders) {
    if (!platform::file_status(folder)) continue;
    for (const std::string& name : TRY(platform::list_folder(folder))) {
      if (!is_image(folder / name)) continue;
      return fail(
          named(FailureName::kEarlierPictures,
                Error::message(fmt::format("输出目录 {} 中已有图像；为避免混用残缺结果，任务已停止",
                                           shown(folder)))
                    .about(folder)));
    }
  }
  return {};
}

Result<std::vector<Path>> list_files_with_extension(const Path& folder,
                                                    std::string_view extension) {
  std::vector<Path> files;
  for (const std::string& name : TRY(platform::list_folder(folder))) {
    const Path file = folder / name;
    if (equal_ignoring_case(file.extension().native(), extension) && platform::is_file(file))
      files.push_back(file);
  }
  return files;
}

Result<> link_or_copy_images(const Path& frames, const Path& colmap_images,
                             const CancelToken& cancel) {
  TRY(platform::create_folders(colmap_images));
  for (const std::string& name : TRY(platform::list_folder(frames))) {
    TRY(cancel.check());
    if (is_image(frames / name)) TRY(place_file(frames / name, colmap_images / name, cancel));
  }
  return {};
}

Result<ExtractedFrames> verify_extracted_frames(const WorkingImages& images, bool alpha,
                                                const CancelToken& cancel) {
  const std::string_view extension = alpha ? ".png" : ".jpg";
  const std::vector<Path> frames = TRY(list_files_with_extension(images.frames, extension));
  if (frames.empty()) return fail("FFmpeg 未输出任何画面");
  const std::vector<Path> copies = TRY(list_files_with_extension(images.colmap_images, extension));
  if (names_of(frames) != names_of(copies)) {
    return fail(fmt::format("COLMAP 专用图片不完整：原始帧 {} 张，COLMAP 图片 {} 张", frames.size(),
                            copies.size()));
  }
  if (alpha) {
    const std::set<std::string> masks =
        names_of(TRY(list_files_with_extension(images.masks, ".png")));
    const bool complete = std::ranges::all_of(frames, [&](const Path& frame) {
      return masks.contains(mask_path(images.masks, frame).filename());
    });
    if (masks.size() != frames.size() || !complete) {
      return fail(fmt::format("透明画面与 Alpha Mask 不完整：画面 {} 张，Mask {} 张", frames.size(),
                              masks.size()));
    }
  }

  std::vector<ExtractedFrame> files;
  for (const Path& frame : frames) {
    files.push_back({.frame = frame, .colmap_image = images.colmap_images / frame.filename()});
    if (alpha) files.back().mask = mask_path(images.masks, frame);
  }
  const PictureSize size = TRY(verify_frame_files(files, cancel));
  return ExtractedFrames{.count = frames.size(), .size = size, .masks = alpha};
}

}  // namespace torvane::media
