#include "media/source_images.h"

#include "base/log.h"
#include "base/text.h"
#include "engines/colmap/panorama_support.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "media/photos/image_staging.h"
#include "media/photos/panorama_images.h"
#include "media/pictures/picture_advice.h"
#include "media/video/frame_times.h"
#include "media/video/panorama_video.h"
#include "media/video/video_frames.h"
#include "media/video/video_preparation.h"
#include "pipeline/inputs/capture_analysis.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/recovery/needed_captures.h"
#include "pipeline/recovery/prepared_inputs.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/discarded_work.h"
#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "process/adjusted_progress.h"

namespace torvane::pipeline {
namespace {

// Keeps the capture's pictures apart from those of all others, also from those of a finished
// project that this run adds to.
std::string picture_prefix(const InputCheckpoint& inputs, size_t index) {
  const PreparedCapture* project = find_base_project(inputs.sources);
  for (int batch = 0;; ++batch) {
    const std::string prefix = fmt::format("b{}_", batch);
    const auto begins_so = [&](const std::string& name) { return name.starts_with(prefix); };
    if (!project || std::ranges::none_of(project->names, begins_so))
      return prefix + fmt::format("s{:04}_", index);
  }
}

media::FrameState frame_state(const media::FramePlan& plan, uint64_t images, uint64_t masks) {
  return {.retention_ratio = plan.retention_ratio,
          .sampling_fps = plan.sampling_fps,
          .estimated_frames = plan.estimated_frames,
          .extracted_frames = images,
          .mask_count = masks,
          .has_alpha = masks != 0,
          .initial_extracted_frames = images,
          .selected_frames = plan.selected_frames,
          .candidate_frames = plan.candidate_frames,
          .bridge_source_frames = plan.bridge_source_frames,
          .rescue_max_frames = plan.rescue_max_frames,
          .minimum_frame_override_applied = plan.minimum_frame_override_applied};
}

// In which size its frames are taken, and from which file.
Result<media::FrameSizePlan> plan_frame_size(const Run& run, const PreparedCapture& taken) {
  const Path& video = taken.originals.front();
  if (taken.projection == VideoProjection::kEquirectangular)
    return media::plan_panorama_video(video, media::display_size(*taken.video).width,
                                      run.state.preset, run.cancel(), run.digests);
  const auto gpu = engines::choose_training_gpu(run.state.resolved_hardware);
  const auto size = media::working_size(*taken.video, run.state.preset, gpu.total_memory_mb);
  std::string digest = TRY(run.digests.of(video, run.cancel()));
  return media::FrameSizePlan{
      .source_sha256 = std::move(digest), .sfm_width = size.width, .sfm_height = size.height};
}

// Gives the capture its pictures among those of the others.
Result<> share_pictures(const Run& run, const media::WorkingImages& images, size_t index,
                        PreparedCapture& taken) {
  const std::string prefix = picture_prefix(run.inputs(), index);
  media::WorkingImages shared = prepared_images(run.paths);
  shared.prefix = prefix;
  taken.names = TRY(media::share_source_images(images, shared, run.cancel()));
  return {};
}

// For the statistics, which can't tell the plans of several captures as one. It is kept at once, so
// that a run that fails while it takes the frames tells it, too.
void record_frame_plan(Run& run, const PreparedCapture& taken,
                       const media::PlannerFramePlanMetrics& plan) {
  if (std::get<CaptureInputs>(run.inputs().request.value).items.size() != 1) return;
  auto& telemetry = run.inputs().telemetry;
  if (!telemetry) telemetry.emplace();
  telemetry->source_id = taken.id;
  telemetry->source_identity = taken.identity;
  telemetry->frame_plan = plan;
  if (const auto saved = save_pipeline_state(run.paths, run.state); !saved)
    log::warning("pipeline", "Could not save source telemetry observation: {}",
                 saved.error().text());
}

// One model has one way of telling colours: that of the frames which it has already. The capture's
// own earlier frames are replaced.
bool has_true_colours(const InputCheckpoint& inputs, const PreparedCapture& taken) {
  const auto is_true = [&](const PreparedCapture& source) {
    const bool has_frames = source.video || source.id == kBaseProjectId;
    return source.true_colours || !has_frames || source.id == taken.id;
  };
  return std::ranges::all_of(inputs.sources, is_true) &&
         std::ranges::all_of(inputs.recovery_sources, is_true);
}

Result<> take_frames(Run& run, const CaptureInput& capture, size_t index,
                     const media::WorkingImages& images, PreparedCapture& taken) {
  const Path& video = taken.originals.front();
  const media::FrameSizePlan size = TRY(plan_frame_size(run, taken));
  taken.true_colours = has_true_colours(run.inputs(), taken);
  const auto frames = TRY(media::prepare_video_frames(
      run.engines,
      {.video = video,
       .target = images,
       .logs = run.paths.logs_dir,
       .quality = run.state.preset,
       .automatic_optimization = run.state.planner_enabled,
       .panorama = taken.projection == VideoProjection::kEquirectangular,
       .size = {size.sfm_width, size.sfm_height},
       .earlier_colours = !taken.true_colours,
       .policy = run.state.generation_policy,
       .removal_fps = capture.frame_removal_fps,
       .planned = [&](const auto& plan) { record_frame_plan(run, taken, plan); }},
      run.context));
  taken.working_dimensions = {size.sfm_width, size.sfm_height};
  taken.frames = frame_state(frames.plan, frames.frame_count, frames.mask_count);
  taken.frames->image_format = frames.image_format;
  record_frame_plan(run, taken, frames.metrics);

  TRY(share_pictures(run, images, index, taken));
  if (frames.plan.selected_frames.empty()) return {};  // taken at a rate, wherever they fell
  // Enough to take exactly these frames again.
  taken.panorama_records = TRY(media::panorama_frame_records(
      size, taken.id, video, frames.plan.selected_frames,
      images.frames.parent_path() / media::kFrameTimesFile, taken.names));
  return {};
}

Result<> take_photos(Run& run, size_t index, media::WorkingImages images, PreparedCapture& taken) {
  auto usable = TRY(media::leave_out_broken_copies(taken.originals, run.cancel()));
  if (!usable.left_out.empty())
    run.context.report({.message = media::broken_copies_warning(usable.left_out), .warning = true});
  auto photos =
      TRY(media::inspect_image_sequence(usable.images, media::SequenceSizes::kAny, run.cancel()));
  TRY(media::leave_out_damaged_photos(photos, run.context));
  taken.originals.clear();
  for (const auto& photo : photos.images) taken.originals.push_back(photo.path);
  const media::FramePlan plan = media::plan_image_set(photos.images.size());
  if (taken.projection == VideoProjection::kEquirectangular) {
    const auto sizes =
        TRY(media::plan_panorama_images(photos, run.state.preset, run.cancel(), run.digests));
    const auto prepared = TRY(media::prepare_panorama_images(photos, sizes, images, run.context));
    taken.frames = frame_state(plan, prepared.image_count, prepared.mask_count);
    taken.working_dimensions = {sizes.sfm_width, sizes.sfm_height};
    TRY(share_pictures(run, images, index, taken));
    taken.panorama_records = TRY(media::panorama_image_records(sizes, taken.id, taken.names));
    return {};
  }
  images.preparation_policy = run.inputs().ordinary_image_preparation_version;
  const bool added = run.state.reshoot.has_value();
  run.report(PipelineStage::kExtractingFrames, added ? "正在准备补拍画面" : "正在准备训练图片");
  const media::VerifiedImages prepared =
      TRY(media::prepare_photos(photos, images, run.context, added));
  taken.ordinary_image_preparation_version = images.preparation_policy;
  taken.frames = frame_state(plan, prepared.image_count, prepared.mask_count);
  return share_pictures(run, images, index, taken);
}

Result<PreparedCapture> prepare_capture(Run& run, const CaptureInput& capture, size_t index) {
  CaptureAnalysis analysis = TRY(analyze_capture(run.engines, capture, run.state.preset,
                                                 run.state.generation_policy, run.context));
  TRY(check_capture_unchanged(run, capture));
  PreparedCapture taken{.id = capture.id, .identity = *capture.identity};
  taken.projection = TRY(
      media::resolve_input_projection_choice(capture.projection, analysis.projection_detection));
  taken.originals = TRY(list_capture_files(capture.source));
  if (const auto* folder = std::get_if<ImageFolder>(&capture.source.value))
    taken.other_formats = media::pictures_of_other_formats(folder->path);
  taken.video = analysis.video;
  taken.image_sequence = analysis.image_sequence;
  taken.dimensions = std::move(analysis.dimensions);

  const media::WorkingImages images = TRY(media::begin_source_images(run.capture_folder(index)));
  TRY(taken.video ? take_frames(run, capture, index, images, taken)
                  : take_photos(run, index, images, taken));
  TRY(check_capture_unchanged(run, capture));
  return taken;
}

// A video's frames that an earlier run had prepared are taken again as they were, where that run
// has left enough to know them and the video still gives them.
Result<PreparedCapture> restore_or_prepare(Run& run, const CaptureInput& capture, size_t index) {
  for (const PreparedCapture& saved : run.inputs().recovery_sources) {
    if (!validate_saved_video_plan(capture, saved)) continue;
    auto restored = recover_prepared_inputs(run, capture, saved);
    if (restored || restored.error().kind() != Error::Kind::kProcessFailed) return restored;
  }
  return prepare_capture(run, capture, index);
}

// "3 of 12 captures", and how far this one is.
void place_among_captures(process::StepProgress& step, size_t index, size_t count) {
  process::take_fraction_from_count(step);
  if (count == 1) return;
  if (!step.message.empty())
    step.message = fmt::format("素材 {}/{} · {}", index + 1, count, step.message);
  const auto place = [=](size_t i) { return static_cast<float>(i) / static_cast<float>(count); };
  process::place_in_whole(step, place(index), place(index + 1));
}

// What was made from the capture's earlier pictures is of no use any more.
void take_in(Run& run, PreparedCapture taken) {
  std::vector<PreparedCapture>& sources = run.inputs().sources;
  const auto earlier = std::ranges::find(sources, taken.id, &PreparedCapture::id);
  if (earlier == sources.end()) {
    sources.push_back(std::move(taken));
  } else {
    *earlier = std::move(taken);
  }
  restart_from_features(run.state);
  run.state.stage = PipelineStage::kExtractingFrames;
  const uint64_t pictures = count_pictures(sources);
  run.state.frames = media::FrameState{.estimated_frames = pictures, .extracted_frames = pictures};
}

bool is_taken_in(const Run& run, const CaptureInput& capture) {
  return is_taken_in(run.paths, run.inputs(), capture);
}

// Nothing is computed for a run that COLMAP couldn't finish.
Result<> check_panorama_support(Run& run, const std::vector<CaptureInput>& captures) {
  for (const CaptureInput& capture : captures) {
    if (is_taken_in(run, capture)) continue;
    const auto analysis = TRY(analyze_capture(run.engines, capture, run.state.preset,
                                              run.state.generation_policy, run.context));
    if (TRY(media::resolve_input_projection_choice(capture.projection,
                                                   analysis.projection_detection)) ==
        VideoProjection::kEquirectangular)
      return engines::check_panorama_support(run.engines, run.cancel());
  }
  return {};
}

}  // namespace

Result<> prepare_captures(Run& run) {
  const auto* captures = std::get_if<CaptureInputs>(&run.inputs().request.value);
  if (!captures) return {};
  TRY(check_panorama_support(run, captures->items));
  const size_t count = captures->items.size();
  for (size_t i = 0; i < count; ++i) {
    const CaptureInput& capture = captures->items[i];
    if (is_taken_in(run, capture)) continue;
    TRY(run.cancel().check());
    const process::AdjustedProgress progress(
        run.context, [=](process::StepProgress& step) { place_among_captures(step, i, count); });
    run.context.report({.source = capture.id});
    take_in(run, TRY(restore_or_prepare(run, capture, i)));
    TRY(save_checkpoint(run));
  }
  run.context.report({.source = ""});
  run.inputs().prepared = true;
  run.inputs().reshoot_eligible = true;  // there will be a database that others can be added to
  run.inputs().recovery_sources.clear();
  return {};
}

}  // namespace torvane::pipeline
