#include "engines/brush/run.h"

#include <algorithm>

#include "base/failure_name.h"
#include "base/text.h"
#include "engines/brush/output.h"
#include "engines/engine_failure_signals.h"
#include "engines/engine_message.h"
#include "engines/probe.h"
#include "platform/files.h"
#include "process/engine_process.h"

namespace torvane::engines {
namespace {

std::string context(std::string_view operation, std::string_view role, std::string_view step) {
  return fmt::format("training_preparation_operation={}\npath_role={}\nio_substep={}", operation,
                     role, step);
}

// The trainer adds its own ending, or doesn't.
std::array<Path, 2> export_candidates(const Path& folder) {
  const Path plain = folder / kTrainerExport;
  return {plain, Path(plain) += ".ply"};
}

Result<> prepare_export_folder(const Path& folder) {
  constexpr std::string_view kOperation = "prepare_brush_output", kRole = "brush_candidate";
  TRY_CONTEXT(platform::create_folders(folder),
              context(kOperation, "brush_output", "create_directory"));
  for (const Path& candidate : export_candidates(folder)) {
    const auto status = platform::link_status(candidate);
    if (!status && status.error().is_not_found()) continue;
    TRY_CONTEXT(status, context(kOperation, kRole, "inspect_incomplete_candidate"));
    TRY_CONTEXT(platform::remove_file(candidate),
                context(kOperation, kRole, "remove_incomplete_candidate"));
  }
  return {};
}

// Not every build of the trainer has this option. Where it is missing, splats are added from the
// first step on.
void leave_out_unknown_option(std::vector<std::string>& arguments, const Path& trainer,
                              const CancelToken& cancel) {
  constexpr std::string_view kOption = "--growth-start-iter";
  const auto option = std::ranges::find(arguments, kOption);
  if (option == arguments.end()) return;
  const auto help = run_probe({.executable = trainer, .arguments = {"--help"}}, cancel);
  if (help && help->success() && !help->both_streams().contains(kOption))
    arguments.erase(option, option + 2);
}

// Follows one run of the trainer line by line.
class Watch {
 public:
  // Cancels `stop` when the trainer works on another card than the chosen one.
  Watch(const BrushTraining& training, const process::RunContext& run, const CancelToken& stop)
      : training_(training), run_(run), stop_(stop) {
    signals_.expected_final_iteration = training.preset.total_steps;
  }

  void read(std::string_view line) {
    classify_engine_failure(signals_, line);
    if (const auto device = parse_trainer_device_line(line)) confirm(*device);
    read_trainer_line(live_, line, std::chrono::steady_clock::now());
    report(line);
  }

  bool device_reported() const { return device_reported_; }
  bool export_failed() const { return signals_.final_export.has_value(); }
  Error failure(const process::EngineProcessOutput& output) const {
    EngineFailure failure =
        describe_engine_failure(PipelineEngine::kBrush, "train", output, signals_);
    if (const auto& training = live_.snapshot.training)
      failure.last_splat_count = training->splat_count;
    return Error::engine_failed(std::move(failure));
  }

 private:
  void confirm(std::string_view device) {
    device_reported_ = true;
    const auto& expected = training_.gpu.name;
    if (!expected || adapter_names_match(*expected, device)) return;
    stop_.cancel(
        Error::message(
            fmt::format("Brush started on a different graphics device (expected {}, actual {})",
                        *expected, device))
            .known_as(name_of(FailureClass::kBrushGpu)));
  }

  void report(std::string_view line) {
    const auto& training = live_.snapshot.training;
    const uint64_t step = training ? training->iteration.value_or(0) : 0;
    if (step > last_step_) {
      const uint64_t total = training_.preset.total_steps;
      run_.report({.fraction = std::min(1.0F, static_cast<float>(step) / static_cast<float>(total)),
                   .message = last_step_ == 0 ? "Splat 训练" : "",
                   .current = step,
                   .total = total,
                   .unit = "steps"});
      last_step_ = step;
    } else if (!line.contains("Training progress:") &&
               (is_notable_line(line) || parse_trainer_completion_line(line))) {
      run_.report({.message = engine_message(line)});
    }
  }

  const BrushTraining& training_;
  const process::RunContext& run_;
  const CancelToken& stop_;
  EngineFailureSignals signals_;
  activity::EngineRuntimeState live_;
  uint64_t last_step_ = 0;
  bool device_reported_ = false;
};

}  // namespace

Result<Path> run_trainer(const EngineStep& step, const BrushTraining& training,
                         process::RunContext& run) {
  TRY(run.cancel.check());
  TRY(prepare_export_folder(training.export_folder));
  std::vector<std::string> arguments = TRY(build_trainer_arguments(training));
  leave_out_unknown_option(arguments, step.engines.brush, run.cancel);

  const CancelToken stop = run.cancel.child();
  Watch watch(training, run, stop);
  const auto output = process::run_engine_process(
      {.executable = step.engines.brush,
       .arguments = arguments,
       .environment = build_trainer_environment(training.gpu),
       .cancel = stop,
       .log_path = step.log,
       .output_tail_limit = kKeptOutput,
       .observer =
           [&](const process::ProcessEvent& event) {
             if (const auto* line = std::get_if<process::OutputLine>(&event))
               watch.read(line->line);
             if (step.observer) step.observer(event);
           },
       .measure_resources = bool(step.observer)},
      run);
  // The wrong card counts even when the trainer ended before it was stopped; a model that was
  // finished just before the user cancelled is not thrown away.
  if (const auto stopped = stop.check(); !stopped && !stopped.error().is_cancelled())
    return fail(stopped.error());
  TRY_CONTEXT(output, context("run_brush", "brush_process_io", "execute_and_capture"));
  if (!output->success() || watch.export_failed()) return fail(watch.failure(*output));
  if (training.gpu.name && !watch.device_reported())
    return fail("Brush did not report the selected graphics device; generation was stopped");
  return find_trainer_export(training.export_folder);
}

Result<Path> find_trainer_export(const Path& folder) {
  const auto candidates = export_candidates(folder);
  for (const Path& candidate : candidates) {
    const auto status = platform::link_status(candidate);
    if (!status && status.error().is_not_found()) continue;
    if (TRY_CONTEXT(status, context("validate_brush_output", "brush_candidate", "read_metadata"))
            .is_regular())
      return candidate;
  }
  return fail("Brush 未生成预期文件：" + shown(candidates[0]));
}

}  // namespace torvane::engines
