#include "bin/merivon/generate.h"

#include "bin/merivon/captures.h"
#include "bin/merivon/generation_view.h"
#include "bin/merivon/gpu_choice.h"
#include "bin/merivon/questions.h"
#include "bin/merivon/reshoot.h"
#include "bin/merivon/time_estimate_sentence.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/run/pipeline_result.h"
#include "pipeline/state/capture_messages.h"
#include "pipeline/state/work_paths.h"
#include "platform/files.h"
#include "project/default_gpu.h"
#include "project/folders.h"
#include "project/projects_root.h"
#include "reconstruction/colmap/registration.h"
#include "tasks/generation_work.h"
#include "tasks/records/task_order.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::merivon {
namespace {

using namespace std::chrono_literals;
using process::GpuSelection;
using tasks::TaskRecord;

struct Gpu {
  process::GpuDeviceList cards;
  std::optional<GpuSelection> selection;
};

Result<std::string> inspection(Captures captures, const Gpu& gpu) {
  for (auto& analysis : captures.analyses)
    analysis.projection_detection.preview_jpeg.clear();  // a picture is nothing to read
  json::Value cards = TRY(json::to_value(gpu.cards));
  cards.set("selection", TRY(json::to_value(gpu.selection)));
  json::Value found = json::Object();
  found.set("colmap", nullptr);
  found.set("generationPolicy", TRY(json::to_value(captures.policy)));
  found.set("gpu", std::move(cards));
  found.set("inputs", TRY(json::to_value(pipeline::GenerationInputs{captures.inputs})));
  found.set("materials", TRY(json::to_value(captures.analyses)));
  found.set("planIsEstimate", true);
  return json::sorted_text(found);
}

template <class T>
Result<T> for_console(ServiceResult<T> result, const Path& projects_root, const Console& console) {
  if (result) return *std::move(result);
  if (console.run.cancel.cancelled()) return fail(Error::cancelled());
  Error error = result.error().coded();
  const auto& cause = result.error().cause;
  if (cause && cause->io_kind() && !cause->is_not_found() &&
      is_inside(cause->file(), projects_root))
    error = error.with_advice("--projects-root 可以为项目指定另一个文件夹。");
  if (result.error().code != "TASK_BUSY") return fail(error);
  return fail(
      error.with_advice("Another generation is running. This one can begin when that has ended."));
}

Result<tasks::TaskRequest> task_request(const Generate& request, const Captures& captures,
                                        const std::optional<pipeline::ReshootOptions>& reshoot,
                                        const GpuSelection& gpu,
                                        const project::AppSettings& settings) {
  const pipeline::GenerationInputs inputs{captures.inputs};
  auto parameters = TRY(tasks::request_parameters({.inputs = inputs,
                                                   .policy = captures.policy,
                                                   .base_project = request.base_project,
                                                   .reshoot = reshoot,
                                                   .gpu = gpu}));
  Path projects_root =
      TRY(platform::absolute_path(request.projects_root.value_or(settings.projects_root)));
  if (platform::is_file(projects_root)) return fail(Error::io(ENOTDIR, projects_root));
  TRY(project::prepare_projects_root(projects_root));
  if (request.projects_root) TRY(project::ensure_writable_projects_root(projects_root));
  return tasks::TaskRequest{.source = "cli",
                            .input_path = pipeline::primary_input_path(inputs),
                            .projects_root = std::move(projects_root),
                            .parameters = std::move(parameters),
                            .quality = captures.quality,
                            .planner_enabled = settings.planner_enabled};
}

// The task as it has ended, or as it was when the user interrupted it.
Result<TaskRecord> run_task(const tasks::TaskRequest& request, const std::string& time,
                            const Console& console) {
  const Path folder = request.projects_root / ".cli-task-records";
  tasks::TaskServiceSetup setup = TRY(tasks::generation_setup(folder, console.engines));
  setup.records_name = "CLI task records";
  tasks::TaskService tasks(std::move(setup));
  const tasks::Caller caller{.cancel = console.run.cancel, .progress = console.run.progress};
  const auto started =
      for_console(tasks.create_and_start(request, caller), request.projects_root, console);
  if (!started) return fail(started.error().about(folder));
  const Uuid id = started->task_id;

  console.progress.say(time);
  GenerationView view(console.progress);
  for (;;) {
    TaskRecord task = TRY(for_console(tasks.find(id), request.projects_root, console));
    view.show(task);
    if (!tasks::is_active(task.status) && !tasks.is_running()) return task;
    // The service ends the run and its engines when it goes. The project may be new since.
    if (console.run.cancel.wait_for(250ms)) return tasks.find(id).value_or(task);
  }
}

Error failure_of(const TaskRecord& task, const Console& console) {
  if (console.run.cancel.cancelled()) return Error::cancelled();
  if (!task.error) return Error::message("Task " + capitalized(name_of(task.status)));
  return Error::message(task.error->message).with_facts(task.error->facts.value_or(FailureFacts()));
}

// The same pictures would give the same again.
constexpr std::string_view kHowToCapture =
    "The pictures show too little in common, or were all taken from one place. Walk around the "
    "scene slowly, in good light, so that each picture shows most of what the one before shows.";

bool few_pictures_joined(const pipeline::PipelineResult& result) {
  return reconstruction::SparseRegistration{.input_images = result.input_images,
                                            .registered_images = result.registered_images}
      .below_minimum();
}

// The warning says then how to capture.
bool was_taken_from_one_place(const pipeline::PipelineResult& result) {
  const auto paths =
      project::build_project_paths(*Uuid::parse(result.project_id), result.project_path);
  return pipeline::one_place_warning(pipeline::database_path(paths)).has_value();
}

// What a project keeps of a run that has ended at this stage.
std::string_view kept_work(PipelineStage stage) {
  if (stage == PipelineStage::kExporting) return ", with the trained model";
  if (stage == PipelineStage::kTrainingSplats) return ", with the camera positions";
  if (stage >= PipelineStage::kReconstructing && stage < PipelineStage::kTrainingSplats)
    return ", with the matches of all pictures";
  if (stage == PipelineStage::kMatching) return ", with the features of all pictures";
  return "";
}

Result<Output> outcome(const TaskRecord& task, const Console& console) {
  if (task.status != TaskStatus::kCompleted) {
    const Error failure = failure_of(task, console);
    if (!task.project_path || !platform::path_exists(*task.project_path)) return fail(failure);
    return fail(failure.with_advice(
        fmt::format("What is finished stays in {}{}.", shown(*task.project_path),
                    kept_work(task.error && task.error->failed_stage
                                  ? *task.error->failed_stage
                                  : task.stage.value_or(PipelineStage::kCreated)))));
  }
  const json::Value document = task.result.value_or(nullptr);
  const auto result = TRY(json::from_value<pipeline::PipelineResult>(document));
  std::string remark = fmt::format("The model is {}. It took {}, and {} of {} pictures joined.",
                                   shown(result.final_ply), shown_duration(result.duration_ms),
                                   result.registered_images, result.input_images);
  if (result.warning) remark += '\n' + *result.warning;
  if (few_pictures_joined(result) && !was_taken_from_one_place(result))
    remark.append("\n").append(kHowToCapture);
  return Output{TRY(json::pretty_text(document)), remark};
}

}  // namespace

Result<Output> generate(const Generate& request, const Console& console) {
  const Captures captures = TRY(inspect_captures(request, console));

  console.run.report({.message = "Looking for graphics cards"});
  Gpu gpu{TRY(engines::detect_gpu_adapters(console.engines, true, console.run.cancel))};
  const auto reconcile = [&](project::AppSettings& saved) {
    return project::reconcile_default_gpu(saved.hardware, gpu.cards);
  };
  const auto settings = TRY(project::update_app_settings(reconcile));
  gpu.selection = TRY(choose_gpu(request.gpu, gpu.cards, settings.hardware));
  if (request.inspect) return Output{TRY(inspection(captures, gpu))};

  const auto selection = require_gpu(gpu.selection, gpu.cards);
  if (const auto open = open_questions(request, captures); !selection && !open.empty())
    return fail(selection.error().with_advice(options_for(open, FailureName::kSeveralCards)));
  if (!selection) return fail(selection.error());
  TRY(check_captures(request, captures, console));
  const auto reshoot = TRY(prepare_reshoot(request, captures, console));
  const auto task = TRY(task_request(request, captures, reshoot.options, *selection, settings));
  const std::string time =
      time_estimate_sentence(captures, reshoot.project_pictures, *selection, gpu.cards);
  return outcome(TRY(run_task(task, time, console)), console);
}

}  // namespace torvane::merivon
