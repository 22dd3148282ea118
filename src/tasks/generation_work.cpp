#include "tasks/generation_work.h"

#include "engines/graphics_cards/gpu_selection.h"
#include "pipeline/dispatch.h"
#include "pipeline/estimates/unfinished_run_estimate.h"
#include "pipeline/request.h"
#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "project/folders.h"
#include "tasks/records/task_order.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::tasks {
namespace {

// Tasks that add to a finished project without saying how are older than this program.
Result<std::optional<pipeline::ReshootRequest>> requested_reshoot(const TaskRecord& task,
                                                                  GenerationChoices& choices) {
  if (task.task_kind != "reshoot") return std::nullopt;
  if (!task.base_project_id || !choices.reshoot) return pipeline::incomplete_history_error();
  return pipeline::ReshootRequest{*task.base_project_id, *std::move(choices.reshoot)};
}

Result<pipeline::GenerationRequest> generation_request(const RunOrder& order,
                                                       const engines::EnginePaths& engines) {
  const TaskRecord& task = order.task;
  GenerationChoices choices = TRY(choices_of(task));
  auto reshoot = TRY(requested_reshoot(task, choices));
  return pipeline::GenerationRequest{
      .inputs = *std::move(choices.inputs),
      .quality = task.quality,
      .policy = task.generation_policy.value_or(presets::GenerationPolicy()),
      .planner_enabled = task.planner_enabled,
      .gpu_selection = task.gpu_selection,
      .intent = task.creation_intent.value(),
      .engines = engines,
      .reshoot = std::move(reshoot),
      .project_bound = order.project_bound};
}

Result<project::ProjectPaths> open_project(const RunOrder& order,
                                           const engines::EnginePaths& engines,
                                           process::RunContext& run) {
  const TaskRecord& task = order.task;
  if (task.project_id) {
    const Path folder = TRY(platform::absolute_path(*task.project_path));
    const auto paths = project::build_project_paths(*task.project_id, folder);
    TRY(pipeline::prepare_next_run(paths, engines, task.gpu_selection, run));
    return paths;
  }
  return pipeline::prepare_generation_request(TRY(generation_request(order, engines)), run);
}

Result<presets::StepTimes> estimate_time(const TaskRecord& task,
                                         const engines::EnginePaths& engines,
                                         process::RunContext& run) {
  const auto state = TRY(pipeline::load_pipeline_state(
      project::build_project_paths(*task.project_id, *task.project_path)));
  const auto cards = TRY(engines::detect_gpu_adapters(engines, false, run.cancel));
  const auto* card = engines::find_selected_gpu(state.gpu_selection, cards);
  const auto estimate = TRY(pipeline::estimate_unfinished_run(
      engines, state, task.input_path, card ? *card : cards.devices.front(), run));
  return estimate.steps;
}

}  // namespace

Result<TaskServiceSetup> generation_setup(const Path& folder, const engines::EnginePaths& engines) {
  const Path application = TRY(project::app_data_dir());
  return TaskServiceSetup{
      .folder = folder,
      .generation_lock = application / "generation.lock",
      .work = [engines](const RunOrder& order,
                        process::RunContext& run) -> Result<pipeline::PipelineResult> {
        const auto paths = TRY(open_project(order, engines, run));
        return pipeline::dispatch_generation_run(
            {.paths = paths,
             .engines = engines,
             .run_id = order.task.run_id,
             .configuration_inferred = order.task.configuration_inferred,
             .can_be_continued = !is_run_by_console(order.task)},
            run);
      },
      .check_inputs =
          [engines](const pipeline::GenerationInputs& inputs, const pipeline::InputRules& rules,
                    process::RunContext& run) {
            return pipeline::validate_generation_inputs(engines, inputs, rules, run);
          },
      .check_reshoot = [engines](const pipeline::ReshootRequest& request,
                                 const pipeline::GenerationInputs& inputs,
                                 process::RunContext& run) -> Result<> {
        TRY(pipeline::confirm_reshoot(engines, request, inputs, run));
        return {};
      },
      .estimate_time = [engines](
                           const TaskRecord& task,
                           process::RunContext& run) { return estimate_time(task, engines, run); },
      .shows_other_programs = same_path(folder, application)};
}

}  // namespace torvane::tasks
