#include "pipeline/older_versions/classic_project.h"

#include "base/sha256.h"
#include "engines/brush/run.h"
#include "media/extracted_frames.h"
#include "media/photos/panorama_images.h"
#include "media/video/frame_times.h"
#include "media/video/panorama_video.h"
#include "pipeline/bridge/plan.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/older_versions/base_project/older_project.h"
#include "pipeline/older_versions/saved_training.h"
#include "pipeline/older_versions/saved_work.h"
#include "pipeline/older_versions/work_order.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/recovery/run_folders.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/state/discarded_work.h"
#include "platform/files.h"
#include "project/working_folders.h"
#include "reconstruction/colmap/validation_error.h"
#include "reconstruction/mapping/mapper_output.h"

namespace torvane::pipeline {
namespace {

using reconstruction::artifact_unavailable_error;

// What the files prove. A stage counts only with all that come before it.
struct FinishedWork {
  std::optional<PreparedCapture> pictures;
  std::optional<Path> sparse_model;
  std::optional<TrainedModel> trained_model;
};

// ---- The prepared pictures

// The digest by which a 360° capture is known again.
Result<std::string> digest_panoramas(const Run& run, const CaptureInput& capture) {
  if (const auto* video = std::get_if<VideoFile>(&capture.source.value))
    return sha256_file(video->path, run.cancel());
  const Path& folder = std::get<ImageFolder>(capture.source.value).path;
  return TRY(media::prepare_panorama_image_folder(folder, run.state.preset, run.cancel()))
      .source_sha256;
}

Result<> check_panoramas_unchanged(const Run& run, const CaptureInput& capture) {
  if (!run.state.panorama) return {};
  const auto digest = digest_panoramas(run, capture);
  TRY(run.cancel().check());
  if (!digest || *digest != run.state.panorama->source_sha256)
    return input_changed_error(capture.source);
  return {};
}

// Which frames of the video they are: others can then join them, and lost ones be taken again.
Result<> describe_frames(const Run& run, const Path& video, PreparedCapture& source) {
  const media::FrameState& frames = *source.frames;
  const Path times = run.paths.work_dir / media::kFrameTimesFile;
  std::vector<media::PlannedFrame> taken = frames.selected_frames;
  const auto& bridge = run.state.bridge_backfill.plan;
  if (bridge && taken.size() < source.names.size()) {
    std::ranges::copy(
        TRY(resolve_bridge_frame_times(frames, bridge->selected_frame_indices, times)),
        std::back_inserter(taken));
    std::ranges::sort(taken, {}, &media::PlannedFrame::source_frame_index);
  }
  const std::string digest = TRY(sha256_file(video, run.cancel()));
  source.panorama_records = TRY(media::panorama_frame_records({.source_sha256 = digest}, source.id,
                                                              video, taken, times, source.names));
  return {};
}

Result<PreparedCapture> find_pictures(const Run& run, const CaptureInput& capture) {
  const PipelineStateFile& state = run.state;
  if (!state.frames || !state.frames->extracted_frames) return artifact_unavailable_error();
  // The first versions had no images of their own for COLMAP.
  if (TRY(platform::list_folder(run.paths.colmap_frames_dir)).empty())
    TRY(media::link_or_copy_images(run.paths.frames_dir, run.paths.colmap_frames_dir,
                                   run.cancel()));
  InputCheckpoint known = TRY(describe_older_inputs(run.paths, run.project, state));
  PreparedCapture& source = known.sources.front();
  // The user may have left others among them.
  std::erase_if(source.names,
                [](const auto& name) { return !name.starts_with(media::kFramePrefix); });
  TRY(media::check_working_images(
      prepared_images(run.paths, source.ordinary_image_preparation_version),
      *state.frames->extracted_frames, state.frames->has_alpha, run.cancel()));
  source.id = capture.id;
  for (auto& record : source.panorama_records) record.batch_id = source.id;
  source.identity = *capture.identity;
  source.image_sequence = state.image_sequence;
  if (const auto* video = std::get_if<VideoFile>(&capture.source.value))
    if (const auto described = describe_frames(run, video->path, source); !described)
      TRY(run.cancel().check());  // the pictures are good without it
  return std::move(source);
}

// ---- All of it

Result<Path> find_sparse_model(const Run& run, uint64_t pictures) {
  Path folder = run.paths.colmap_dir / "sparse";
  if (const auto& selected = run.state.bridge_backfill.selected_model)
    folder = run.paths.root /
             TRY(project::resolve_in_project(run.paths.root, run.paths.root / *selected));
  return TRY(reconstruction::inspect_sparse_model_output(folder, pictures, run.cancel())).model;
}

// The pictures have to be those of the database.
Result<Path> find_sparse_model_of(const Run& run, const PreparedCapture& pictures) {
  const Path model = TRY(find_sparse_model(run, pictures.names.size()));
  TRY(check_saved_model(run.paths, model, run.cancel()));
  return model;
}

Result<TrainedModel> find_trained_model(const Run& run) {
  const auto file = engines::find_trainer_export(run.paths.brush_dir);
  if (!file) return artifact_unavailable_error();
  return prove_model(run, *file);
}

// The state's flags come to say the same.
Result<FinishedWork> inspect_work(Run& run, const CaptureInput& capture) {
  PipelineStateFile& state = run.state;
  FinishedWork found;
  found.pictures = TRY(usable(find_pictures(run, capture), run.cancel()));
  state.features_complete =
      state.features_complete && found.pictures &&
      TRY(holds(check_saved_features(run.paths, found.pictures->names, run.cancel()),
                run.cancel()));
  state.matching_complete = state.matching_complete && state.features_complete;
  if (state.matching_complete && state.reconstruction_complete)
    found.sparse_model = TRY(usable(find_sparse_model_of(run, *found.pictures), run.cancel()));
  state.reconstruction_complete = found.sparse_model.has_value();
  // Without them no new model can be made.
  if (state.matching_complete && !found.sparse_model)
    state.matching_complete = TRY(holds(check_saved_matches(run.paths), run.cancel()));
  if (!found.sparse_model) state.bridge_backfill = {};
  // The trainer has worked with the model that positions have placed: without it, it begins anew.
  if (gps_checkpoint_usable(state.gps) && !current_sparse_model(run)) {
    TRY(run.cancel().check());
    state.gps = GpsCheckpoint();
    state.brush_training = {.execution_options = state.brush_training.execution_options};
    state.brush_complete = false;
  }
  if (found.sparse_model && state.brush_complete)
    found.trained_model = TRY(usable(find_trained_model(run), run.cancel()));
  state.brush_complete = found.trained_model.has_value();
  return found;
}

// A model that was trained to its end needs neither the capture nor its pictures any more.
Result<bool> publish_trained_model(Run& run) {
  const PipelineStateFile& state = run.state;
  if (!state.brush_complete || !state.frames || !state.frames->extracted_frames) return false;
  const auto sparse_model =
      TRY(usable(find_sparse_model(run, *state.frames->extracted_frames), run.cancel()));
  const auto trained = TRY(usable(find_trained_model(run), run.cancel()));
  if (!sparse_model || !trained) return false;
  return finish_trained_project(run, *sparse_model, trained);
}

// New pictures would lie among them.
Result<> archive_pictures(Run& run, PreparationLog& log) {
  run.state.frames.reset();
  for (const Path* folder :
       {&run.paths.frames_dir, &run.paths.colmap_frames_dir, &run.paths.masks_dir})
    if (!TRY(platform::list_folder(*folder)).empty())
      queue_for_archive(run.state, folder->filename());
  TRY(archive_retry_caches(run, log));
  return restore_run_folders(run, log);
}

}  // namespace

Result<bool> continue_classic_project(Run& run, PreparationLog& log) {
  if (TRY(publish_trained_model(run))) return true;
  const CaptureInput capture = TRY(describe_earlier_capture(run));
  TRY(check_panoramas_unchanged(run, capture));
  const FinishedWork found = TRY(inspect_work(run, capture));
  if (found.sparse_model &&
      TRY(finish_trained_project(run, *found.sparse_model, found.trained_model)))
    return true;
  if (!run.state.generation_policy) run.state.generation_policy.emplace();
  if (!found.pictures) TRY(archive_pictures(run, log));

  WorkOrder order{.capture = capture, .model = found.sparse_model};
  if (found.pictures) order.sources.push_back(*found.pictures);
  TRY(adopt_work_order(run, std::move(order)));
  return false;
}

}  // namespace torvane::pipeline
