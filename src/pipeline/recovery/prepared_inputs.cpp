#include "pipeline/recovery/prepared_inputs.h"

#include "media/video/frame_extraction.h"
#include "pipeline/recovery/needed_captures.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "platform/files.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using media::PictureSize;

std::unexpected<Error> not_restorable() {
  return fail("Saved video preparation plan cannot be safely restored");
}

std::string_view ending(const PreparedCapture& saved) {
  return saved.video->has_alpha ? ".png" : ".jpg";
}

// By what COLMAP knows of the frames, for projects that did not keep their size.
Result<std::set<std::pair<uint32_t, uint32_t>>> find_known_sizes(const Run& run,
                                                                 const PreparedCapture& saved) {
  std::set<std::pair<uint32_t, uint32_t>> sizes;
  if (platform::is_file(run.database())) {
    const auto database = TRY(reconstruction::ColmapDatabase::open_immutable(run.database()));
    auto rows = TRY(
        database.query("SELECT images.name, cameras.width, cameras.height FROM images JOIN cameras "
                       "USING(camera_id)"));
    while (TRY(rows.next()))
      if (std::ranges::count(saved.names, TRY(rows.text(0))) > 0)
        sizes.emplace(TRY(rows.number<uint32_t>(1)), TRY(rows.number<uint32_t>(2)));
  }
  for (const Path& folder : {run.authoritative_model(), base_model(run.paths)}) {
    if (!platform::is_file(folder / "cameras.bin")) continue;
    const auto model = TRY(reconstruction::load_validated_sparse_model(folder));
    for (const auto& image : model.images) {
      if (std::ranges::count(saved.names, image.name) == 0) continue;
      const auto camera = std::ranges::find(model.cameras, image.camera_id,
                                            &reconstruction::ColmapCameraRecord::camera_id);
      sizes.emplace(camera->width, camera->height);
    }
  }
  return sizes;
}

Result<PictureSize> resolve_working_dimensions(const Run& run, const PreparedCapture& saved) {
  std::set<std::pair<uint32_t, uint32_t>> sizes;
  if (saved.working_dimensions)
    sizes.emplace((*saved.working_dimensions)[0], (*saved.working_dimensions)[1]);
  else
    sizes = TRY(find_known_sizes(run, saved));
  if (sizes.size() != 1 || sizes.begin()->first == 0 || sizes.begin()->second == 0)
    return not_restorable();
  return PictureSize{sizes.begin()->first, sizes.begin()->second};
}

// The name may be a second one of a file that others use: the new file takes its place.
Result<> install(const Path& file, const Path& destination) {
  TRY(platform::create_folders(destination.parent_path()));
  return platform::rename_replacing(file, destination);
}

// Takes the frames into a folder of their own, and puts them in their places when all are there.
Result<> take_frames(Run& run, const Path& recovery, const CaptureInput& source,
                     const PreparedCapture& saved, const VideoRestorePlan& plan, PictureSize size) {
  const bool panorama = saved.projection == VideoProjection::kEquirectangular;
  run.context.report({.stage = PipelineStage::kExtractingFrames,
                      .substage = panorama ? "panoramaExtraction" : "",
                      .fraction = 0.0F,
                      .message = "FFmpeg 开始提取画面"});
  const media::WorkingImages restored{.frames = recovery / "frames",
                                      .colmap_images = recovery / "colmap_frames",
                                      .masks = recovery / "masks"};
  const auto extracted =
      TRY(media::extract_frames(run.engines,
                                {.video = std::get<VideoFile>(source.source.value).path,
                                 .target = restored,
                                 .alpha = saved.video->has_alpha,
                                 .size = size,
                                 .log_path = run.paths.logs_dir / "ffmpeg-prepared-recovery.log",
                                 .earlier_colours = !saved.true_colours},
                                plan.frames, run.context));
  if (extracted.count != saved.names.size() || extracted.size != size ||
      extracted.masks != saved.video->has_alpha)
    return not_restorable();
  TRY(check_capture_unchanged(run, source));

  for (const auto& [index, name] : plan.names) {
    TRY(run.cancel().check());
    const std::string taken = media::source_frame_name(index, ending(saved));
    TRY(install(restored.frames / taken, run.paths.frames_dir / name));
    TRY(install(restored.colmap_images / taken, run.paths.colmap_frames_dir / name));
    if (extracted.masks)
      TRY(install(media::mask_path(restored.masks, taken),
                  media::mask_path(run.paths.masks_dir, name)));
  }
  return check_capture_unchanged(run, source);
}

}  // namespace

Result<VideoRestorePlan> validate_saved_video_plan(const CaptureInput& source,
                                                   const PreparedCapture& saved) {
  const std::set<std::string> names(saved.names.begin(), saved.names.end());
  if (!std::holds_alternative<VideoFile>(source.source.value) || saved.id != source.id ||
      source.identity != saved.identity || names.empty() || !saved.video ||
      names.size() != saved.names.size() || names.size() != saved.panorama_records.size() ||
      (saved.frames && saved.frames->extracted_frames.value_or(names.size()) != names.size()))
    return not_restorable();

  VideoRestorePlan plan;
  std::set<std::string_view> met;
  for (const media::FrameOrigin& frame : saved.panorama_records) {
    const std::string& name = frame.prepared_name;
    const bool sound =
        names.contains(name) && met.insert(name).second && is_plain_component(name) &&
        name.find_first_of("\r\n") == std::string::npos &&
        name.ends_with(media::source_frame_name(frame.source_index, ending(saved))) &&
        frame.batch_id == saved.id && frame.orientation.value_or(1) == 1 &&
        (!saved.frames ||
         frame.source_index < saved.frames->bridge_source_frames.value_or(~0ULL)) &&
        (saved.projection != VideoProjection::kEquirectangular || frame.pts) &&
        frame.timestamp_seconds && std::isfinite(*frame.timestamp_seconds) &&
        plan.names.emplace(frame.source_index, name).second;
    if (!sound) return not_restorable();
    plan.frames.push_back({frame.source_index, *frame.timestamp_seconds});
  }
  std::ranges::stable_sort(plan.frames, {}, &media::PlannedFrame::source_frame_index);
  return plan;
}

Result<PreparedCapture> recover_prepared_inputs(Run& run, const CaptureInput& source,
                                                PreparedCapture saved) {
  const VideoRestorePlan plan = TRY(validate_saved_video_plan(source, saved));
  TRY(check_capture_unchanged(run, source));
  const PictureSize size = TRY(resolve_working_dimensions(run, saved));
  const Path recovery = run.paths.work_dir / "prepared-recovery";
  TRY(platform::remove_tree(recovery));  // of a run that was killed
  const auto taken = take_frames(run, recovery, source, saved, plan, size);
  (void)platform::remove_tree(recovery);
  TRY(taken);
  saved.working_dimensions = {size.width, size.height};
  saved.adopted = 0;
  saved.camera_ids.clear();
  saved.camera_assignment.reset();
  return saved;
}

}  // namespace torvane::pipeline
