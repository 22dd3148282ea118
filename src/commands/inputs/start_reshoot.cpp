#include "commands/inputs/start_reshoot.h"

#include "commands/tasks/create_gui_task.h"
#include "json/record.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "project/project_documents.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::commands {
namespace {

// The request has no place for what is asked about the number of photos.
pipeline::GenerationInputs capture_of(const tasks::CatalogGenerationRequest& request) {
  pipeline::GenerationInputs inputs = pipeline::single_input(request.reshoot_path);
  auto& capture = std::get<pipeline::CaptureInputs>(inputs.value).items[0];
  capture.confirmed_small_images = capture.confirmed_image_order = true;
  return inputs;
}

presets::GenerationPolicy policy_of(const tasks::CatalogGenerationRequest& request) {
  presets::GenerationPolicy policy;
  if (request.reshoot_options) policy.auto_retry_enabled = request.reshoot_options->allow_fallback;
  return request.generation_policy.value_or(policy);
}

}  // namespace

JSON_RECORD(StartReshoot, required("request", &StartReshoot::request));

ServiceResult<TaskStartReply> start_gui_reshoot(Services& services, const StartReshoot& start) {
  const tasks::CatalogGenerationRequest& request = start.request;
  TRY(services.imports.check_none_runs("已有 Gaussian 导入正在进行，请等待完成后再启动补拍"));
  const auto source = Uuid::parse(request.base_project_id);
  if (!source) return fail("INVALID_ARGUMENT", "原项目 ID 无效");
  TRY(project::load_indexed_project(*source));
  const bool images = request.input_type == ReshootInputType::kImages;
  if (images != platform::is_folder(request.reshoot_path))
    return fail("INVALID_INPUT", "补拍输入类型与路径不一致");
  const auto task_id = TRY(workspace_task_id(request.workspace_task_id));
  auto parameters = TRY(tasks::request_parameters({.inputs = capture_of(request),
                                                   .policy = policy_of(request),
                                                   .base_project = source,
                                                   .reshoot = request.reshoot_options,
                                                   .gpu = request.gpu_selection}));
  return start_reply(TRY(services.tasks.create_and_start(
      {.source = "gui",
       .input_path = request.reshoot_path,
       .projects_root = request.projects_root,
       .parameters = std::move(parameters),
       .task_id = task_id,
       .quality = request.quality.value_or(Quality::kBalanced),
       .planner_enabled = request.planner_enabled.value_or(true)})));
}

PipelineAnswer start_incremental_reshoot_pipeline(Services& services, const StartReshoot& start) {
  const auto started = start_gui_reshoot(services, start);
  if (!started) return std::unexpected(engines::to_safe_pipeline_error(started.error()));
  return pipeline_result_from_task(services, started->task_id);
}

}  // namespace torvane::commands
