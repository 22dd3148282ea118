#include "statistics/event.h"

#include "base/version.h"

namespace torvane::statistics {

JSON_RECORD(GenerationStarted, required("qualityPreset", &GenerationStarted::quality_preset),
            required("inputType", &GenerationStarted::input_type));

JSON_RECORD(GenerationCompleted, required("qualityPreset", &GenerationCompleted::quality_preset),
            required("durationMs", &GenerationCompleted::duration_ms),
            required("frameCountBucket", &GenerationCompleted::frame_count),
            optional("inputDurationBucket", &GenerationCompleted::input_duration));

JSON_RECORD(GenerationFailed, optional("stage", &GenerationFailed::stage),
            required("errorCode", &GenerationFailed::error_code));

JSON_RECORD(StageCompleted, required("stage", &StageCompleted::stage),
            required("durationMs", &StageCompleted::duration_ms));

JSON_RECORD(TrainerRunMetrics, nullable("initialProfile", &TrainerRunMetrics::initial_profile),
            nullable("finalProfile", &TrainerRunMetrics::final_profile),
            nullable("detectedTotalMemoryMb", &TrainerRunMetrics::detected_total_memory_mb),
            nullable("maxResolution", &TrainerRunMetrics::max_resolution),
            nullable("totalSteps", &TrainerRunMetrics::total_steps),
            nullable("growthGradThreshold", &TrainerRunMetrics::growth_grad_threshold),
            nullable("growthSelectFraction", &TrainerRunMetrics::growth_select_fraction),
            nullable("growthStopIter", &TrainerRunMetrics::growth_stop_iter),
            nullable("refineEvery", &TrainerRunMetrics::refine_every),
            nullable("maxSplats", &TrainerRunMetrics::max_splats),
            required("oomRetryUsed", &TrainerRunMetrics::oom_retry_used));

JSON_RECORD(FinalResultMetrics, required("inputImages", &FinalResultMetrics::input_images),
            required("registeredImages", &FinalResultMetrics::registered_images),
            required("points3d", &FinalResultMetrics::points3d),
            required("splatCount", &FinalResultMetrics::splat_count),
            required("plySizeBytes", &FinalResultMetrics::ply_size_bytes));

JSON_RECORD(StageDurations, nullable("probingVideoMs", &StageDurations::probing_video),
            nullable("extractingFramesMs", &StageDurations::extracting_frames),
            nullable("extractingFeaturesMs", &StageDurations::extracting_features),
            nullable("matchingMs", &StageDurations::matching),
            nullable("reconstructingMs", &StageDurations::reconstructing),
            nullable("validatingReconstructionMs", &StageDurations::validating_reconstruction),
            nullable("trainingSplatsMs", &StageDurations::training_splats),
            nullable("exportingMs", &StageDurations::exporting));

JSON_RECORD(PlannerEvaluation,
            required("plannerSchemaVersion", &PlannerEvaluation::planner_schema_version),
            required("runId", &PlannerEvaluation::run_id),
            required("runKind", &PlannerEvaluation::run_kind),
            required("outcome", &PlannerEvaluation::outcome),
            required("plannerEnabled", &PlannerEvaluation::planner_enabled),
            nullable("plannerVersion", &PlannerEvaluation::planner_version),
            required("qualityPreset", &PlannerEvaluation::quality_preset),
            required("inputType", &PlannerEvaluation::input_type),
            required("totalDurationMs", &PlannerEvaluation::total_duration_ms),
            nullable("failureStage", &PlannerEvaluation::failure_stage),
            nullable("errorCode", &PlannerEvaluation::error_code),
            optional("gpuVendor", &PlannerEvaluation::gpu_vendor),
            optional("framePlan", &PlannerEvaluation::frame_plan),
            optional("initialReconstruction", &PlannerEvaluation::initial_reconstruction),
            optional("bridge", &PlannerEvaluation::bridge),
            optional("brush", &PlannerEvaluation::brush),
            optional("finalResult", &PlannerEvaluation::final_result),
            required("stageDurations", &PlannerEvaluation::stage_durations));

JSON_RECORD(Event, required("installId", &Event::install_id), required("event", &Event::event),
            required("timestamp", &Event::timestamp), required("appVersion", &Event::app_version),
            required("os", &Event::os), required("arch", &Event::arch),
            required("properties", &Event::properties));

FrameCount frame_count_class(uint64_t frames) {
  constexpr uint64_t kLimits[] = {100, 300, 500, 1000, 2000};
  return static_cast<FrameCount>(std::ranges::lower_bound(kLimits, frames) - kLimits);
}

InputDuration input_duration_class(double seconds) {
  constexpr double kLimits[] = {10, 30, 60, 120, 300};
  // So that what is no number counts as the longest.
  const auto limit = std::ranges::find_if(kLimits, [&](double most) { return seconds <= most; });
  return static_cast<InputDuration>(limit - kLimits);
}

Event build_event(const Uuid& install_id, EventKind kind, json::Value properties) {
  return {.install_id = install_id,
          .event = kind,
          .timestamp = now(),
          .app_version = std::string(kVersion),
          .os = std::string(kSystem),
          .arch = std::string(kArchitecture),
          .properties = std::move(properties)};
}

namespace {

// "projectName" and "project-name" are "project_name".
std::string with_underscores(std::string_view key) {
  std::string name;
  for (const char c : key) {
    const bool capital = c >= 'A' && c <= 'Z';
    if (capital && !name.empty()) name += '_';
    name += c == '-' ? '_' : capital ? static_cast<char>(c - 'A' + 'a') : c;
  }
  return name;
}

}  // namespace

bool is_anonymous(const json::Value& event) {
  constexpr std::string_view kPrivate[] = {
      "ply",       "sog",        "path",         "image",          "video",    "frame",
      "stdout",    "stderr",     "filename",     "username",       "hostname", "file_path",
      "file_name", "video_name", "project_name", "project_content"};
  if (const json::Array* items = event.array()) return std::ranges::all_of(*items, is_anonymous);
  if (const json::Object* members = event.object())
    return std::ranges::all_of(*members, [&](const json::Member& member) {
      return std::ranges::find(kPrivate, with_underscores(member.first)) == std::end(kPrivate) &&
             is_anonymous(member.second);
    });
  return true;
}

}  // namespace torvane::statistics
