#include "media/photos/image_sequence.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "base/threads.h"
#include "media/accepted_files.h"
#include "media/files_identity.h"
#include "media/pictures/picture_segments.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

constexpr uint32_t kLeastPanoramaWidth = 64;
constexpr size_t kThreads = 4;

// People are told of no video.
Error unusable(const std::string& reason) {
  return Error::of(Error::Kind::kInvalidVideo, reason).with_facts({.words = reason});
}

bool is_two_to_one(const ImageProjectionInfo& image) {
  const PictureSize size = image.display_size();
  return size.width >= kLeastPanoramaWidth && size.width == uint64_t{size.height} * 2;
}

ProjectionDetection detect_projection(const std::vector<ImageProjectionInfo>& images) {
  const bool one_size = std::ranges::all_of(images, [&](const ImageProjectionInfo& image) {
    return image.display_size() == images.front().display_size();
  });
  const bool unsupported =
      std::ranges::any_of(images, &ImageProjectionInfo::unsupported_panorama_metadata);
  const bool right_shape = std::ranges::all_of(images, is_two_to_one);
  const bool supported = one_size && right_shape && !unsupported;
  const bool confirmed =
      supported && std::ranges::all_of(images, &ImageProjectionInfo::gpano_full_erp);
  return {.unsupported = unsupported,
          .confirmed_erp = confirmed,
          .requires_choice = right_shape && !confirmed,
          .supported_erp = supported};
}

ImageSequenceInfo summary(const std::vector<ImageProjectionInfo>& images) {
  const ImageProjectionInfo& first = images.front();
  ImageSequenceInfo info{.image_count = images.size(),
                         .width = first.display_size().width,
                         .height = first.display_size().height,
                         .requires_large_sequence_confirmation = images.size() > kLargeSequence};
  for (const ImageProjectionInfo& image : images) {
    info.has_alpha |= image.has_alpha;
    // Upright and level photos of one camera are of one size.
    if (image.stored_size == first.stored_size) continue;
    info.width = std::max(info.width, image.display_size().width);
    info.height = std::max(info.height, image.display_size().height);
  }
  return info;
}

}  // namespace

bool can_be_left_out(size_t broken, size_t all) {
  constexpr size_t kMany = 30, kMostLeftOut = 10;  // pictures that remain; one of so many
  return all >= kMany + broken && broken * kMostLeftOut <= all;
}

Result<UsableImages> leave_out_broken_copies(const std::vector<Path>& images,
                                             const CancelToken& cancel) {
  if (!can_be_left_out(1, images.size())) return UsableImages{.images = images};
  std::vector<char> broken(images.size());
  const auto look = [&](size_t i) -> Result<> {
    broken[i] = is_cut_off(images[i]);
    return {};
  };
  TRY(parallel_for(images.size(), cancel, look, kThreads));
  UsableImages found;
  for (size_t i = 0; i < images.size(); ++i)
    (broken[i] ? found.left_out : found.images).push_back(images[i]);
  if (!can_be_left_out(found.left_out.size(), images.size())) return UsableImages{.images = images};
  return found;
}

std::string broken_copies_warning(const std::vector<Path>& left_out) {
  std::vector<std::string> names;
  for (const Path& path : left_out) names.push_back(shown(path));
  return "不完整的图片可能没有复制完，将不使用它们：" + join(names, " ");
}

Error different_size_error(const ImageProjectionInfo& photo, PictureSize expected) {
  const auto [width, height] = photo.stored_size;
  return unusable(fmt::format("图片序列分辨率不一致：{} 为 {}×{}，预期 {}×{}", shown(photo.path),
                              width, height, expected.width, expected.height));
}

Result<ImageSequence> inspect_image_sequence(const std::vector<Path>& paths, SequenceSizes sizes,
                                             const CancelToken& cancel,
                                             const HeaderProgress& progress) {
  if (paths.size() < 2)
    return fail(named(FailureName::kTooFewPictures,
                      unusable("图片序列文件夹中至少需要 2 张 JPG、JPEG 或 PNG 图片")));
  std::vector<ImageProjectionInfo> images =
      TRY(scan_image_headers_parallel(paths, cancel, progress));
  if (sizes == SequenceSizes::kSame) {
    const PictureSize expected = images.front().stored_size;
    for (const ImageProjectionInfo& image : images)
      if (image.stored_size != expected) return fail(different_size_error(image, expected));
  }
  const ImageSequenceInfo info = summary(images);
  ProjectionDetection projection = detect_projection(images);
  return ImageSequence{
      .images = std::move(images), .info = info, .projection = std::move(projection)};
}

Result<ImageSequence> analyze_image_folder(const Path& folder, SequenceSizes sizes,
                                           const CancelToken& cancel) {
  const std::string identity = TRY(compute_image_folder_identity(folder));
  // The user may have chosen a link to it.
  const std::vector<Path> images = TRY(read_dir_sorted(TRY(platform::real_path(folder))));
  auto inspected = inspect_image_sequence(images, sizes, cancel);
  if (!inspected && !inspected.error().is_cancelled()) {
    const UsableImages usable = TRY(leave_out_broken_copies(images, cancel));
    if (!usable.left_out.empty()) inspected = inspect_image_sequence(usable.images, sizes, cancel);
    if (inspected) inspected->left_out = usable.left_out;
  }
  ImageSequence sequence = TRY(std::move(inspected));
  if (TRY(compute_image_folder_identity(folder)) != identity) return fail(material_changed_error());
  sequence.projection.source_identity = identity;
  return sequence;
}

}  // namespace torvane::media
