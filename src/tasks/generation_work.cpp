#include "tasks/generation_work.h"

#include "engines/graphics_cards/gpu_selection.h"
#include "pipeline/dispatch.h"
#include "pipeline/estimates/unfinished_run_estimate.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/request.h"
#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "project/folders.h"

namespace torvane::tasks {
namespace {

using json::Value;

template <class Enum>
Enum choice(const Value& parameters, std::string_view name, Enum otherwise) {
  const Value* member = parameters.find(name);
  const auto value =
      member && member->string() ? value_of<Enum>(*member->string()) : std::optional<Enum>();
  return value.value_or(otherwise);
}

Result<pipeline::GenerationInputs> requested_inputs(const TaskRecord& task) {
  const Value parameters = task.request_parameters.value_or(json::Object());
  if (const Value* saved = parameters.find("inputs"); saved && !saved->is_null())
    return json::from_value<pipeline::GenerationInputs>(*saved);
  pipeline::GenerationInputs inputs = pipeline::single_input(task.input_path);
  auto& material = std::get<pipeline::MaterialInputs>(inputs.value).items[0];
  material.projection = choice(parameters, "videoProjection", VideoProjection::kAuto);
  material.image_matching_strategy =
      choice(parameters, "imageMatchingStrategy", ImageMatchingStrategy::kExhaustive);
  return inputs;
}

// Tasks that add to a finished project without saying how are older than this program.
Result<std::optional<pipeline::ReshootRequest>> requested_reshoot(const TaskRecord& task) {
  if (task.task_kind != "reshoot") return std::nullopt;
  const Value parameters = task.request_parameters.value_or(json::Object());
  const Value* options = parameters.find("reshootOptions");
  if (!task.source_project_id || !options) return pipeline::incomplete_history_error();
  auto agreed = TRY(json::from_value<pipeline::ReshootOptions>(*options));
  return pipeline::ReshootRequest{*task.source_project_id, std::move(agreed)};
}

Result<pipeline::GenerationRequest> generation_request(const RunOrder& order,
                                                       const engines::EnginePaths& engines) {
  const TaskRecord& task = order.task;
  auto inputs = TRY(requested_inputs(task));
  auto reshoot = TRY(requested_reshoot(task));
  return pipeline::GenerationRequest{
      .inputs = std::move(inputs),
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

Result<double> estimate_time(const TaskRecord& task, const engines::EnginePaths& engines,
                             process::RunContext& run) {
  const auto state = TRY(pipeline::load_pipeline_state(
      project::build_project_paths(*task.project_id, *task.project_path)));
  const auto cards = TRY(engines::detect_gpu_adapters(engines, false, run.cancel));
  const auto* card = engines::find_selected_gpu(state.gpu_selection, cards);
  const auto left = TRY(
      pipeline::estimate_unfinished_run(engines, state, card ? *card : cards.devices.front(), run));
  return static_cast<double>(left.estimated_ms) / 1000;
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
             .configuration_inferred = order.task.configuration_inferred,
             .can_be_continued = order.task.source != "cli"},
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
