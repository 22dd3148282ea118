#include "statistics/run_statistics.h"

#include "pipeline/state/run_documents.h"
#include "statistics/failure_kind.h"
#include "statistics/planner_evaluation.h"

namespace torvane::statistics {
namespace {

constexpr uint64_t kDay = 86'400'000;  // in milliseconds; longer ones count as one

// The stages that are told, and where their durations stand.
struct CountedStage {
  PipelineStage of_run;
  Stage name;
  std::optional<uint64_t> StageDurations::*duration;
};
constexpr CountedStage kCountedStages[] = {
    {PipelineStage::kProbingVideo, Stage::kProbingVideo, &StageDurations::probing_video},
    {PipelineStage::kExtractingFrames, Stage::kExtractingFrames,
     &StageDurations::extracting_frames},
    {PipelineStage::kExtractingFeatures, Stage::kExtractingFeatures,
     &StageDurations::extracting_features},
    {PipelineStage::kMatching, Stage::kMatching, &StageDurations::matching},
    {PipelineStage::kReconstructing, Stage::kReconstructing, &StageDurations::reconstructing},
    {PipelineStage::kValidatingReconstruction, Stage::kValidatingReconstruction,
     &StageDurations::validating_reconstruction},
    {PipelineStage::kTrainingSplats, Stage::kTrainingSplats, &StageDurations::training_splats},
    {PipelineStage::kExporting, Stage::kExporting, &StageDurations::exporting},
};

// Of all captures together; nothing where some are pictures.
std::optional<double> input_seconds(const pipeline::PipelineStateFile& state) {
  if (!state.inputs || state.inputs->sources.empty()) return std::nullopt;
  double seconds = 0;
  for (const pipeline::PreparedCapture& source : state.inputs->sources) {
    if (!source.video) return std::nullopt;
    seconds += source.video->duration;
  }
  return seconds;
}

class RunStatistics : public tasks::RunObserver {
 public:
  RunStatistics(StatisticsService& statistics, const tasks::TaskRecord& task)
      : statistics_(statistics) {
    statistics_.send(GenerationStarted{task.quality, task.input_type});
  }

  void hear(const activity::PipelineEvent& event) override {
    const auto stage = std::ranges::find(kCountedStages, event.stage, &CountedStage::of_run);
    if (event.kind != activity::EventKind::kStage || stage == std::end(kCountedStages)) return;
    latest_ = stage->name;
    const bool complete = event.stage_progress.value_or(0) >= 99.999F;
    if (open_ && open_->stage != stage) close_stage(event.elapsed_ms);
    if (!open_) open_ = OpenStage{stage, event.elapsed_ms, !complete};
    const bool more_follows = event.substage == "panoramaTrainingValidation" ||
                              event.substage == "panoramaTrainingPreparation";
    if (complete && !more_follows) close_stage(event.elapsed_ms);
  }

  void end(const tasks::TaskRecord& task, const Result<pipeline::PipelineResult>& result) override {
    const auto failure = result ? std::nullopt : classify_failure(result.error(), latest_);
    if (!result && !failure) return;
    const uint64_t elapsed = task.elapsed_ms - task.elapsed_offset_ms;
    close_stage(elapsed);

    PlannerEvaluation evaluation{
        .run_id = *task.run_id,
        .run_kind = task.runs.back().continued_from_status ? RunKind::kResume : RunKind::kNew,
        .outcome = result ? RunOutcome::kCompleted : RunOutcome::kFailed,
        .planner_enabled = task.planner_enabled,
        .quality_preset = task.quality,
        .input_type = task.input_type,
        .total_duration_ms = elapsed,
        .failure_stage = result ? std::nullopt : latest_,
        .error_code = failure,
        .stage_durations = durations_};
    if (task.planner_enabled) evaluation.planner_version = "quality_v2_planner_v1";
    std::optional<double> seconds;
    if (task.project_id && task.project_path) {
      const auto state = pipeline::load_pipeline_state(
          project::build_project_paths(*task.project_id, *task.project_path));
      if (state) {
        add_planner_facts(evaluation, *state);
        seconds = input_seconds(*state);
      }
    }

    if (result) {
      GenerationCompleted completed{.quality_preset = task.quality,
                                    .duration_ms = std::min(result->duration_ms, kDay),
                                    .frame_count = frame_count_class(result->input_images)};
      if (seconds) completed.input_duration = input_duration_class(*seconds);
      statistics_.send(completed);
      evaluation.final_result = {.input_images = result->input_images,
                                 .registered_images = result->registered_images,
                                 .points3d = result->points3d,
                                 .splat_count = result->splat_count,
                                 .ply_size_bytes = result->file_size};
    } else {
      statistics_.send(GenerationFailed{latest_, *failure});
    }
    statistics_.send(evaluation);
  }

 private:
  struct OpenStage {
    const CountedStage* stage;
    uint64_t start;  // in milliseconds of the run
    bool counts;     // it was not found finished
  };

  void close_stage(uint64_t end) {
    if (!open_) return;
    const uint64_t taken = end - std::min(end, open_->start);
    if (open_->counts) {
      auto& duration = durations_.*open_->stage->duration;
      duration = duration.value_or(0) + taken;
    }
    statistics_.send(StageCompleted{open_->stage->name, std::min(taken, kDay)});
    open_.reset();
  }

  StatisticsService& statistics_;
  std::optional<Stage> latest_;
  std::optional<OpenStage> open_;
  StageDurations durations_;
};

}  // namespace

std::unique_ptr<tasks::RunObserver> observe_run(StatisticsService& statistics,
                                                const tasks::TaskRecord& task) {
  return std::make_unique<RunStatistics>(statistics, task);
}

}  // namespace torvane::statistics
