#include "media/photos/panorama_images.h"

#include "base/sha256.h"
#include "base/text.h"
#include "base/threads.h"
#include "json/file.h"
#include "media/files_identity.h"
#include "media/panorama_sizes.h"
#include "media/photos/image_sequence.h"
#include "media/pictures/colour_profile.h"
#include "media/pictures/orientation.h"
#include "media/pictures/picture_codec.h"
#include "media/pictures/picture_error.h"
#include "media/pictures/picture_segments.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/resize.h"
#include "media/pictures/transparency.h"
#include "media/unfinished_images.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

std::unexpected<Error> unsupported() { return fail(unsupported_panorama_folder_error()); }

Result<> check_unchanged(const Path& folder, const ImageSequence& sequence) {
  if (TRY(compute_image_folder_identity(folder)) == sequence.projection.source_identity) return {};
  return fail(material_changed_error());
}

using Origins = std::map<std::string, OriginalImageIdentity>;

// Of photos that were copied into a project's folder, this one among them.
Result<Origins> read_origins(const Path& photo) {
  constexpr uint64_t kLargest = 16 << 20;
  const Path folder = TRY(platform::absolute_path(photo)).parent_path();
  const Path path = folder.parent_path() / "image-origins.json";
  const auto status = platform::file_status(path);
  if (!status && status.error().is_not_found()) return Origins();
  if (TRY(status).size > kLargest) return unsupported();
  return json::read_file<Origins>(path, kLargest);
}

// Who has photos can choose others.
Result<> check_budget(PictureSize size) {
  if (check_panorama_size(size)) return {};
  return fail(FailureName::kUnusableCaptures, "全景图片超出处理预算，请减少图片数量或降低档位。");
}

// A saved plan may be damaged.
Result<> check_plan(const FrameSizePlan& plan, const ImageSequence& sequence) {
  if (!plan.image_sources || plan.sfm_width == 0 || plan.sfm_height != plan.sfm_width / 2 ||
      plan.face_size == 0 || plan.face_size > plan.sfm_width / 4 ||
      plan.image_sources->size() != sequence.images.size() || !sequence.projection.supported_erp)
    return unsupported();
  TRY(check_panorama_plan(plan, sequence.images.size()));
  for (size_t i = 0; i < sequence.images.size(); ++i) {
    const ImageSourceMapping& source = (*plan.image_sources)[i];
    if (source.source_image_index != i || source.prepared_name != source_frame_name(i, ".png"))
      return unsupported();
  }
  return {};
}

// The photo of the plan, as it is shown.
Result<Picture> read_panorama(const ImageProjectionInfo& image, const ImageSourceMapping& source) {
  const PictureSize size = image.display_size();
  TRY(check_budget(size));
  if (image.path.filename() != source.source_name) return fail(material_changed_error());
  if (TRY(resolve_image_orientation(image)) != source.orientation) return unsupported();
  const std::string bytes = TRY(platform::read_file(image.path, kPictureMemoryLimit));
  auto stored = decode_picture(bytes);
  if (!stored)
    return fail(
        picture_error(FailureName::kDamagedPicture, "图片解码失败", image.path, stored.error()));
  if (turned(stored->size, source.orientation) != size) return unsupported();
  if (const auto profile = ColourProfile::of(image.path)) profile->convert_to_srgb(*stored);
  if (sha256_text(bytes) != source.source_sha256) return fail(material_changed_error());
  return upright(*std::move(stored), source.orientation);
}

// Gives whether something is transparent.
Result<bool> write_panorama(const Picture& panorama, const std::string& name,
                            const WorkingImages& target) {
  const Path frame = target.frames / name;
  TRY(platform::write_new_file(mask_path(target.masks, frame),
                               TRY(encode_png(alpha_mask(panorama)))));
  TRY(platform::write_new_file(frame, TRY(encode_png(panorama))));
  TRY(platform::link_or_copy_new(frame, target.colmap_images / name));
  return has_transparency(panorama);
}

}  // namespace

Result<FrameSizePlan> plan_panorama_images(const ImageSequence& photos, Quality tier,
                                           const CancelToken& cancel,
                                           const platform::FileDigests& digests) {
  if (!photos.projection.supported_erp) return unsupported();
  const auto& [images, info, projection, left_out] = photos;
  FrameSizePlan plan = plan_panorama_sizes(info.width, tier);
  TRY(check_budget({.width = info.width, .height = info.height}));
  TRY(check_panorama_plan(plan, images.size()));

  const Origins origins = TRY(read_origins(images.front().path));
  std::vector<ImageSourceMapping>& sources = plan.image_sources.emplace();
  Sha256 all;
  for (const ImageProjectionInfo& image : images) {
    TRY(cancel.check());
    const uint8_t orientation = TRY(resolve_image_orientation(image));
    if (turned(image.stored_size, orientation) != image.display_size()) return unsupported();
    const std::string name = image.path.filename();
    if (!is_utf8(name)) return unsupported();
    const std::string sha256 = TRY(digests.of(image.path, cancel));
    all.add_text(name);
    all.add(sha256);
    all.add_number(orientation);
    ImageSourceMapping source{.source_image_index = sources.size(),
                              .source_name = name,
                              .source_sha256 = sha256,
                              .orientation = orientation,
                              .prepared_name = source_frame_name(sources.size(), ".png")};
    if (const auto origin = origins.find(name); origin != origins.end())
      source.original = origin->second;
    sources.push_back(std::move(source));
  }
  plan.source_sha256 = all.hex();
  return plan;
}

// Nothing stands in the target's folders before all are made.
Result<PreparedPanoramas> prepare_panorama_images(const ImageSequence& photos,
                                                  const FrameSizePlan& checkpoint,
                                                  const WorkingImages& target,
                                                  process::RunContext& run) {
  TRY(check_plan(checkpoint, photos));
  const size_t count = photos.images.size();
  run.report({.stage = PipelineStage::kPlanningFrames,
              .fraction = 1.0f,
              .message = fmt::format("将处理全部 {} 张图片", count)});
  const auto report = [&](size_t done) {
    run.report({.stage = PipelineStage::kExtractingFrames,
                .fraction = static_cast<float>(done) / count,
                .message = fmt::format("正在准备全景图片 {}/{}", done, count),
                .current = done,
                .total = count,
                .unit = "images"});
  };
  report(0);

  const UnfinishedImages work = TRY(UnfinishedImages::make(target, OldImages::kReplace));
  const WorkingImages& images = work.images();
  for (const Path* made : {&images.frames, &images.colmap_images, &images.masks})
    TRY(platform::create_folders(*made));
  const PictureSize size = {.width = checkpoint.sfm_width, .height = checkpoint.sfm_height};
  std::mutex reporting;
  size_t done = 0;
  bool has_alpha = false;
  const auto prepare = [&](size_t i) -> Result<> {
    const ImageSourceMapping& source = (*checkpoint.image_sources)[i];
    const Picture panorama = TRY(read_panorama(photos.images[i], source));
    const bool transparent = TRY(write_panorama(as_rgba(TRY(resized(panorama, size, run.cancel))),
                                                source.prepared_name, images));
    const std::lock_guard lock(reporting);
    has_alpha |= transparent;
    report(++done);
    return {};
  };
  TRY(parallel_for(count, run.cancel, prepare, panoramas_at_once(photos.images[0].stored_size)));

  TRY(check_working_images(images, count, has_alpha, run.cancel));
  TRY(work.install());
  return PreparedPanoramas{.image_count = count, .mask_count = has_alpha ? count : 0};
}

Result<std::vector<FrameOrigin>> panorama_image_records(const FrameSizePlan& plan,
                                                        const std::string& batch_id,
                                                        const std::vector<std::string>& names) {
  if (!plan.image_sources || plan.image_sources->size() != names.size())
    return fail("Missing source frame mapping");
  std::vector<FrameOrigin> records;
  for (const ImageSourceMapping& source : *plan.image_sources)
    records.push_back({.prepared_name = names[records.size()],
                       .batch_id = batch_id,
                       .source_name = source.source_name,
                       .source_sha256 = source.source_sha256,
                       .orientation = source.orientation,
                       .source_index = source.source_image_index});
  return records;
}

Result<FrameSizePlan> prepare_panorama_image_folder(const Path& folder, Quality tier,
                                                    const CancelToken& cancel) {
  const auto sequence = TRY(analyze_image_folder(folder, SequenceSizes::kAny, cancel));
  auto plan = TRY(plan_panorama_images(sequence, tier, cancel));
  TRY(check_unchanged(folder, sequence));
  return plan;
}

}  // namespace torvane::media
