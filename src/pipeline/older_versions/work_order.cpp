#include "pipeline/older_versions/work_order.h"

#include "media/photos/png_focal_length.h"
#include "pipeline/inputs/authorized_paths.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/stages/features.h"
#include "pipeline/state/discarded_work.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

// Earlier versions kept one for the project, runs of today keep one for each camera. Without it
// they would look for the features again.
void keep_focal_length(Run& run) {
  const PreparedCapture& source = run.inputs().sources.back();
  auto record = media::find_focal_length_for_colmap(run.engines.colmap, prepared_images(run.paths),
                                                    source.names, run.cancel());
  if (!record || record->checkpoint != run.state.temporary_png_focal) return;
  record->source_id = source.id;
  run.inputs().temporary_png_focal_records = {*std::move(record)};
}

}  // namespace

Result<CaptureInput> describe_earlier_capture(const Run& run) {
  if (!run.project.source_path) return incomplete_history_error();
  GenerationInputs inputs = single_input(*run.project.source_path);
  TRY(authorize_run_inputs(inputs, run.context));
  CaptureInput& capture = std::get<CaptureInputs>(inputs.value).items[0];
  capture.identity = TRY(compute_input_identity(capture.source));
  const bool is_video = std::holds_alternative<VideoFile>(capture.source.value);
  if (is_video != (run.state.input_type == ProjectInputType::kVideo))
    return fail("项目输入类型与检查点不一致，无法安全继续");
  capture.id = kEarlierCaptureId;
  capture.projection = run.state.video_projection;
  capture.image_matching_strategy = run.state.image_matching_strategy;
  // Earlier versions have asked before they made the project.
  capture.confirmed_small_images = capture.confirmed_image_order = true;
  return std::move(capture);
}

Result<> adopt_work_order(Run& run, WorkOrder order) {
  PipelineStateFile& state = run.state;
  const bool is_prepared =
      std::ranges::count(order.sources, order.capture.id, &PreparedCapture::id) > 0;
  state.inputs = InputCheckpoint{
      .camera_grouping_policy_version = state.camera_grouping_policy_version,
      .ordinary_image_preparation_version = state.ordinary_image_preparation_version,
      .request = {CaptureInputs{{std::move(order.capture)}}},
      .execution_plan = std::move(order.plan),
      .sources = std::move(order.sources),
      .prepared = is_prepared,
      .expanded_matching = order.model.has_value(),
      .reshoot_eligible = true};
  if (order.model) {
    TRY(reconstruction::write_colmap_model_binary(
        TRY(reconstruction::load_validated_sparse_model(*order.model)), run.authoritative_model()));
    state.features_complete = state.matching_complete = state.reconstruction_complete = true;
  }
  if (state.features_complete) {
    TRY(record_cameras(run));
    if (state.temporary_png_focal) keep_focal_length(run);
  }
  forget_trained_model(state);  // one that was trained to its end needs no more work
  return save_checkpoint(run);
}

}  // namespace torvane::pipeline
