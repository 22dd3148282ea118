#include "media/working_images.h"

#include "base/text.h"
#include "base/threads.h"
#include "media/accepted_files.h"
#include "media/pictures/image_projection.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/transparency.h"
#include "platform/file_comparison.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

std::unexpected<Error> content_differs(const Path& path) {
  return damaged("COLMAP 图片内容与原始准备帧不一致：" + shown(path));
}

Result<std::vector<Path>> list_prepared(const Path& folder, std::string_view prefix) {
  std::vector<Path> images = TRY(read_dir_sorted(folder));
  std::erase_if(images, [&](const Path& image) {
    const std::string name = image.filename();
    return !name.starts_with(prefix) || !is_utf8(name);
  });
  return images;
}

bool has_no_content(const Path& path) {
  const auto status = platform::file_status(path);
  return !status || status->size == 0;
}

// What the folders hold, before any file is opened.
struct Listing {
  std::vector<Path> frames, colmap_images;
};

// The older rule, for folders without a preparation policy.
Result<> check_sequence(const Listing& listing, uint64_t expected) {
  const auto& [frames, colmap_images] = listing;
  if (frames.size() != expected || std::ranges::any_of(frames, has_no_content))
    return damaged(
        fmt::format("图片序列检查点不完整：预期 {} 张，实际 {} 张", expected, frames.size()));
  if (colmap_images.size() != frames.size())
    return damaged(fmt::format("COLMAP 图片检查点不完整：预期 {} 张，实际 {} 张", frames.size(),
                               colmap_images.size()));
  for (size_t i = 0; i < frames.size(); ++i)
    if (frames[i].filename() != colmap_images[i].filename() || has_no_content(colmap_images[i]))
      return damaged("COLMAP 图片与原始准备帧不一致：" + shown(colmap_images[i]));
  return {};
}

Result<> check_saved_names(const Listing& listing, uint64_t expected) {
  const auto& [frames, colmap_images] = listing;
  const bool matches =
      expected > 0 && frames.size() == expected && colmap_images.size() == expected &&
      std::ranges::equal(frames, colmap_images, {}, &Path::filename, &Path::filename) &&
      std::ranges::none_of(frames, has_no_content) &&
      std::ranges::none_of(colmap_images, has_no_content);
  if (!matches) return damaged("Prepared image set does not match the saved image names");
  return {};
}

// Whether there is a mask, which then is a file of its own.
Result<bool> find_mask(const Path& mask) {
  const auto status = platform::link_status(mask);
  if (!status) {
    if (status.error().is_not_found()) return false;
    return fail(status.error());
  }
  if (!status->is_regular() || status->size == 0) return fail(Error::unsupported_path(mask));
  return true;
}

Result<> check_transparent(const Path& frame, const Path& colmap_image, const Path& mask,
                           const CancelToken& cancel) {
  const Picture picture = TRY(read_png(frame));
  const Picture expected = TRY(flattened_over_black(picture, cancel));
  if (TRY(read_png(colmap_image)) != expected || TRY(read_png(mask)) != alpha_mask(picture))
    return content_differs(colmap_image);
  return cancel.check();
}

}  // namespace

Result<std::string> prepared_frame_name(const WorkingImages& images, size_t index,
                                        const Path& source) {
  if (!is_supported_image_file(source)) return fail(Error::unsupported_path(source));
  const std::string ending = lower_ascii(source.extension().native());
  if (images.numbered_as_in_source) return source_frame_name(index, ending);
  return fmt::format("{}{:06}{}", images.prefix, index + 1, ending);
}

std::string source_frame_name(uint64_t index, std::string_view ending) {
  return fmt::format("{}{:010}{}", kFramePrefix, index, ending);
}

Path mask_path(const Path& masks, const Path& frame) {
  return masks / (frame.filename().native() + ".png");
}

Result<bool> verify_saved_image(const WorkingImages& images, const std::string& name,
                                bool mask_expected, const CancelToken& cancel) {
  const Path frame = images.frames / name, colmap_image = images.colmap_images / name;
  const Path mask = mask_path(images.masks, frame);
  const bool has_policy = images.preparation_policy.has_value();
  if (!has_policy) TRY(verify_colmap_image_matches_prepared_frame(frame, colmap_image));
  if (!has_policy && !mask_expected) return false;

  const bool has_mask = TRY(find_mask(mask));
  if (mask_expected && !has_mask) return damaged("COLMAP Mask 缺失：" + shown(mask));
  if (has_policy) {
    TRY(verify_colmap_image_matches_frame(frame, colmap_image, mask, cancel));
  } else {
    TRY(validate_colmap_mask(mask, TRY(read_image_projection_info(frame)).stored_size));
  }
  return has_mask;
}

Result<VerifiedImages> check_working_images(const WorkingImages& images, uint64_t expected_count,
                                            bool masks_expected, const CancelToken& cancel) {
  TRY(check_preparation_policy(images.preparation_policy));
  Listing listing;
  listing.frames = TRY(list_prepared(images.frames, images.prefix));
  listing.colmap_images = TRY(list_prepared(images.colmap_images, images.prefix));
  const bool has_policy = images.preparation_policy.has_value();
  TRY(has_policy ? check_saved_names(listing, expected_count)
                 : check_sequence(listing, expected_count));

  std::atomic<uint64_t> mask_count = 0;
  const auto check = [&](size_t i) -> Result<> {
    mask_count += TRY(
        verify_saved_image(images, listing.frames[i].filename().native(), masks_expected, cancel));
    return {};
  };
  TRY(parallel_for(listing.frames.size(), cancel, check, kDecodingThreads));
  return VerifiedImages{
      .image_count = expected_count, .mask_count = mask_count, .masks_expected = masks_expected};
}

Result<> verify_colmap_image_matches_prepared_frame(const Path& frame, const Path& colmap_image) {
  if (TRY(platform::files_have_identical_content(frame, colmap_image))) return {};
  if (TRY(read_image_projection_info(frame)).stored_size !=
      TRY(read_image_projection_info(colmap_image)).stored_size)
    return damaged("COLMAP 图片尺寸与原始准备帧不一致：" + shown(colmap_image));
  return content_differs(colmap_image);
}

Result<> verify_colmap_image_matches_frame(const Path& frame, const Path& colmap_image,
                                           const Path& mask, const CancelToken& cancel) {
  TRY(cancel.check());
  const ImageProjectionInfo info = TRY(read_image_projection_info(frame));
  if (info.has_alpha) return check_transparent(frame, colmap_image, mask, cancel);
  TRY(verify_colmap_image_matches_prepared_frame(frame, colmap_image));
  if (!TRY(find_mask(mask))) return {};
  if (TRY(validate_colmap_mask(mask, info.stored_size)) != opaque_mask(info.stored_size))
    return content_differs(mask);
  return {};
}

Result<PictureSize> verify_frame_files(const std::vector<ExtractedFrame>& frames,
                                       const CancelToken& cancel) {
  const auto refuse = [](std::string reason) {
    return fail(Error::io(IoKind::kOther, std::move(reason)));
  };
  const auto check_filled = [&](std::string_view what, const Path& path) -> Result<> {
    if (TRY(platform::file_status(path)).size > 0) return {};
    return refuse(fmt::format("{} is empty: {}", what, shown(path)));
  };
  if (frames.empty()) return refuse("FFmpeg did not output any frames");

  TRY(check_filled("prepared image", frames.front().frame));
  const PictureSize size = TRY(read_image_projection_info(frames.front().frame)).stored_size;
  TRY(parallel_for(frames.size(), cancel, [&](size_t i) -> Result<> {
    const auto& [frame, colmap_image, mask] = frames[i];
    TRY(check_filled("prepared image", frame));
    TRY(check_filled("prepared image", colmap_image));
    if (TRY(read_image_projection_info(frame)).stored_size != size)
      return refuse("extracted frame dimensions are inconsistent");
    TRY(verify_colmap_image_matches_prepared_frame(frame, colmap_image));
    if (!mask) return {};
    TRY(check_filled("alpha mask", *mask));
    TRY(validate_colmap_mask(*mask, size));
    return {};
  }));
  return size;
}

Result<> check_preparation_policy(std::optional<uint32_t> version) {
  if (version && *version != 1) return fail("Unsupported source image preparation policy");
  return {};
}

}  // namespace torvane::media
