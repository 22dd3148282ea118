#include "pipeline/request.h"

#include "pipeline/inputs/authorized_paths.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/recovery/needed_captures.h"
#include "pipeline/reshoot/base_project/new_project.h"
#include "pipeline/state/run_documents.h"
#include "presets/current_config.h"
#include "project/catalog.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

// Whoever names a capture without having looked at it means it as it is now; one that is added to a
// project has been looked at.
Result<> complete_captures(GenerationRequest& request) {
  auto* captures = std::get_if<CaptureInputs>(&request.inputs.value);
  if (!captures) return {};
  for (CaptureInput& capture : captures->items) {
    if (!capture.identity)
      capture.identity = request.reshoot ? request.reshoot->options.input_identity
                                         : TRY(compute_input_identity(capture.source));
    if (request.reshoot && !capture.camera_relation)
      capture.camera_relation = request.reshoot->options.camera_relation;
  }
  return {};
}

const CaptureInput* single_capture(const GenerationInputs& inputs) {
  const auto* captures = std::get_if<CaptureInputs>(&inputs.value);
  return captures && captures->items.size() == 1 ? &captures->items[0] : nullptr;
}

PipelineStateFile first_state(const GenerationRequest& request, const RunHardware& hardware) {
  PipelineStateFile state;
  state.gpu_selection = hardware.plan.selection;
  state.resolved_hardware = hardware.plan;
  state.configuration = presets::current_pipeline_config()->document;
  state.generation_policy = request.policy;
  state.planner_enabled = request.planner_enabled;
  if (request.planner_enabled) state.resolution_policy_version = 1;
  state.inputs = InputCheckpoint{
      .camera_grouping_policy_version = request.intent.camera_grouping_policy_version,
      .ordinary_image_preparation_version = request.intent.ordinary_image_preparation_version,
      .request = request.inputs};
  if (const CaptureInput* capture = single_capture(request.inputs)) {
    state.video_projection = capture->projection;
    state.image_matching_strategy = capture->image_matching_strategy;
    if (!std::holds_alternative<VideoFile>(capture->source.value)) state.gps = GpsCheckpoint();
  }
  return state;
}

// The finished project is looked at before there is a new one: a refusal leaves nothing behind.
Result<> begin_reshoot(const GenerationRequest& request, NewProject& project,
                       PipelineStateFile& state, process::RunContext& run) {
  const ConfirmedReshoot confirmed =
      TRY(confirm_reshoot(request.engines, *request.reshoot, request.inputs, run));
  ReshootOptions options = request.reshoot->options;
  options.allow_fallback = request.policy.auto_retry_enabled;
  describe_reshoot(confirmed, request.inputs, project);
  state.reshoot = TRY(first_reshoot_state(confirmed, std::move(options), request.inputs,
                                          request.intent.project_id));
  return {};
}

Result<CreatedProject> create_project(const GenerationRequest& request, const RunHardware& hardware,
                                      process::RunContext& run) {
  NewProject project{.quality = request.quality, .intent = request.intent};
  PipelineStateFile state = first_state(request, hardware);
  if (request.reshoot) TRY(begin_reshoot(request, project, state, run));
  if (const CaptureInput* capture = single_capture(request.inputs)) {
    return create_project_from_source(capture->source, capture->identity, project, std::move(state),
                                      run.cancel, [&](uint64_t done, uint64_t total) {
                                        run.report({.stage = PipelineStage::kCreated,
                                                    .message = "正在快速读取图片头",
                                                    .current = done,
                                                    .total = total,
                                                    .unit = "images"});
                                      });
  }
  const auto* captures = std::get_if<CaptureInputs>(&request.inputs.value);
  if (project.name.empty())
    project.name = captures ? name_of_capture(captures->items.at(0).source) : "colmap";
  project.input_type = ProjectInputType::kImages;
  return create_project_folder(project, std::move(state));
}

Result<> bind(const CreatedProject& created, const GenerationRequest& request) {
  PipelineStateFile state = TRY(load_pipeline_state(created.paths));
  if (!state.creation || state.creation->intent.project_id != created.paths.id ||
      created.metadata.workspace_task_id != state.creation->intent.task_id)
    return fail("Project creation binding mismatch");
  if (!state.creation->ready) {
    state.creation->ready = true;
    TRY(save_pipeline_state(created.paths, state));
  }
  TRY(project::upsert_indexed_project(created.paths.id, created.paths.root));
  return request.project_bound(created.metadata);
}

}  // namespace

Result<project::ProjectPaths> prepare_generation_request(GenerationRequest request,
                                                         process::RunContext& run) {
  TRY(authorize_run_inputs(request.inputs, run));
  const RunHardware hardware =
      TRY(resolve_gpu_selection(request.engines, request.gpu_selection, LostCard::kRefuse, run));
  TRY(complete_captures(request));
  const CreatedProject created = TRY(create_project(request, hardware, run));
  TRY(bind(created, request));
  return created.paths;
}

Result<> prepare_next_run(const project::ProjectPaths& paths, const engines::EnginePaths& engines,
                          const std::optional<process::GpuSelection>& wanted,
                          const process::RunContext& run) {
  PipelineStateFile state = TRY(load_pipeline_state(paths));
  const auto& selection = wanted ? wanted : state.gpu_selection;
  const auto [acceleration, plan] =
      TRY(resolve_gpu_selection(engines, selection, LostCard::kReplace, run));
  if (state.inputs)
    if (const auto needed = needed_captures(paths, *state.inputs))
      TRY(authorize_run_inputs(*needed, run));
  if (state.gpu_selection == plan.selection && state.resolved_hardware == plan) return {};
  state.gpu_selection = plan.selection;
  state.resolved_hardware = plan;
  return save_pipeline_state(paths, state);
}

}  // namespace torvane::pipeline
