// From a request to a task: checked, and never made twice.
#include "base/text.h"
#include "json/json.h"
#include "media/accepted_files.h"
#include "pipeline/inputs/capture_screening.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/inputs/request_validation.h"
#include "platform/random.h"
#include "presets/current_config.h"
#include "tasks/requests/generation_choices.h"
#include "tasks/task_service.h"

namespace torvane::tasks {
namespace {

using json::Value;
using pipeline::GenerationInputs;

constexpr uint32_t kImagePreparationVersion = 1;
constexpr uint32_t kBundleAdjustmentVersion = 1;

// In the form in which requests are compared.
ServiceResult<Value> normal_parameters(const RequestParameters& request) {
  Value parameters = TRY(normalize_request_generation_policy(request));
  if (auto inputs = TRY(read_choices(parameters)).inputs) {
    TRY(pipeline::make_input_paths_absolute(*inputs));
    parameters.set("inputs", TRY(json::to_value(*inputs)));
  }
  return *strip_policy_versions(std::move(parameters));
}

ServiceResult<ProjectInputType> check_input_path(const Path& path) {
  if (platform::is_folder(path)) return ProjectInputType::kImages;
  if (!media::is_supported_video_file(path))
    return fail(
        "INVALID_INPUT",
        named(FailureName::kUnusableFile, Error::message("仅支持 MP4/MOV 或图片目录")).about(path));
  return ProjectInputType::kVideo;
}

ProjectInputType input_type(const GenerationInputs& inputs) {
  const auto* captures = std::get_if<pipeline::CaptureInputs>(&inputs.value);
  const bool single_video =
      captures && captures->items.size() == 1 &&
      std::holds_alternative<pipeline::VideoFile>(captures->items[0].source.value);
  return single_video ? ProjectInputType::kVideo : ProjectInputType::kImages;
}

// Whoever names nothing but a folder has no way to confirm how many photos it has.
GenerationInputs single_folder(const Path& path) {
  GenerationInputs inputs = pipeline::single_input(path);
  auto& photos = std::get<pipeline::CaptureInputs>(inputs.value).items[0];
  photos.confirmed_small_images = photos.confirmed_image_order = true;
  return inputs;
}

// Of a request to add captures to a finished project.
ServiceResult<std::optional<pipeline::ReshootRequest>> requested_reshoot(
    const GenerationChoices& choices) {
  if (!choices.base_project) return std::nullopt;
  if (!choices.reshoot)
    return std::unexpected(pipeline::unanswered(FailureName::kModelCondition).error());
  return pipeline::ReshootRequest{*choices.base_project, *choices.reshoot};
}

ServiceResult<TaskRecord> new_task(const TaskRequest& request, const Value& normal,
                                   const TaskServiceSetup& setup, const Caller& caller) {
  process::RunContext look = caller.context();
  RequestParameters parameters = normal;
  TRY(set_request_camera_grouping_version(parameters, pipeline::kCameraGroupingPolicy));
  TRY(set_request_image_preparation_version(parameters, kImagePreparationVersion));

  const auto input_path = platform::real_path(request.input_path);
  if (!input_path)
    return fail("INVALID_PATH",
                with_cause(input_path.error(), Error::message("本地输入不存在或不可访问"))
                    .about(request.input_path));
  const GenerationChoices choices = TRY(read_choices(parameters));
  const auto reshoot = TRY(requested_reshoot(choices));
  auto inputs = choices.inputs;
  TRY(caller.check(inputs.value_or(pipeline::single_input(*input_path))));
  if (inputs) {
    TRY(pipeline::refuse_colmap_inputs(*inputs));
  } else if (TRY(pipeline::probe_colmap_data(*input_path))) {
    return std::unexpected(Error::of(Error::Kind::kColmapDisabled));
  }
  const auto type = inputs ? input_type(*inputs) : TRY(check_input_path(*input_path));
  if (!inputs && type == ProjectInputType::kImages) inputs = single_folder(*input_path);
  if (inputs)
    TRY(setup.check_inputs(*inputs, {.policy = choices.policy, .quality = request.quality}, look));
  if (reshoot)
    TRY(setup.check_reshoot(*reshoot, inputs.value_or(pipeline::single_input(*input_path)), look));
  if (!request.projects_root.is_absolute()) return fail("INVALID_PATH", "项目根目录必须为绝对路径");
  const auto projects_root = platform::absolute_path(request.projects_root);

  const auto base_project_id = reshoot ? std::optional(reshoot->base_project_id) : std::nullopt;
  const Time created = now();
  return TaskRecord{.ordinary_image_preparation_version = kImagePreparationVersion,
                    .camera_grouping_policy_version = pipeline::kCameraGroupingPolicy,
                    .ba_policy_version = kBundleAdjustmentVersion,
                    .brush_execution_options = engines::BrushExecutionOptions(),
                    .task_id = request.task_id.value_or(platform::random_uuid()),
                    .input_path = *input_path,
                    .input_type = type,
                    .quality = request.quality,
                    .source = request.source,
                    .task_kind = reshoot ? "reshoot" : "generation",
                    .base_project_id = base_project_id,
                    .planner_enabled = request.planner_enabled,
                    .generation_policy = choices.policy,
                    .gpu_selection = choices.gpu,
                    .projects_root = projects_root.value_or(request.projects_root),
                    .configuration = presets::current_pipeline_config()->document,
                    .created_at = created,
                    .updated_at = created,
                    .progress = 0,
                    .estimated_progress = 0,
                    .client_request_id = request.client_request_id,
                    .request_parameters = parameters};
}

}  // namespace

ServiceResult<TaskRecord> TaskService::create(const TaskRequest& request, const Caller& caller) {
  TRY(recover());
  const Value parameters = TRY(normal_parameters(request.parameters));
  if (auto made = TRY(find_created(request, parameters))) return *std::move(made);
  TaskRecord task = TRY(new_task(request, parameters, setup_, caller));
  TRY(caller.cancel.check());

  std::lock_guard creations(creations_);
  if (auto made = TRY(find_created(request, parameters))) return *std::move(made);
  TRY(store_.put(task));
  if (const auto saved = store_.save(task.task_id); !saved) {
    store_.erase(task.task_id);
    return std::unexpected(saved.error());
  }
  news_.add_change(task.task_id);
  return task;
}

ServiceResult<std::optional<TaskRecord>> TaskService::find_created(const TaskRequest& request,
                                                                   const Value& parameters) {
  if (const auto& id = request.client_request_id) {
    if (id->empty() || id->size() > 256)
      return fail("INVALID_ARGUMENT", "client_request_id 必须为 1–256 字节");
    for (TaskRecord& task : store_.all()) {
      if (task.client_request_id != id) continue;
      // Which card trains is chosen later, too.
      const auto comparable = [](RequestParameters saved) {
        saved = strip_policy_versions(std::move(saved));
        if (saved) saved->erase("gpuSelection");
        return saved;
      };
      const auto saved = comparable(task.request_parameters);
      if (!saved || !json::equivalent(*saved, *comparable(parameters)))
        return fail("IDEMPOTENCY_CONFLICT", "相同 client_request_id 已用于不同参数");
      return std::move(task);
    }
  }
  if (!request.task_id) return std::nullopt;
  return store_.find(*request.task_id);
}

}  // namespace torvane::tasks
