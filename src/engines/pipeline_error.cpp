#include "engines/pipeline_error.h"

#include "base/failure_name.h"
#include "engines/engine_words.h"
#include "json/json.h"

namespace torvane::engines {
namespace {

PipelineEngine engine_of(PipelineStage stage) {
  switch (stage) {
    case PipelineStage::kProbingVideo:
    case PipelineStage::kExtractingFrames:
      return PipelineEngine::kFfmpeg;
    case PipelineStage::kExtractingFeatures:
    case PipelineStage::kMatching:
    case PipelineStage::kReconstructing:
    case PipelineStage::kValidatingReconstruction:
      return PipelineEngine::kColmap;
    case PipelineStage::kTrainingSplats:
      return PipelineEngine::kBrush;
    default:
      return PipelineEngine::kSystem;
  }
}

std::optional<FailureClass> class_of_text(PipelineStage stage, std::string_view text) {
  switch (engine_of(stage)) {
    case PipelineEngine::kColmap:
      if (is_storage_failure_text(text)) return FailureClass::kMapperStorage;
      if ((stage == PipelineStage::kReconstructing ||
           stage == PipelineStage::kValidatingReconstruction) &&
          is_no_usable_sparse_model_text(text))
        return FailureClass::kMapperSource;
      return std::nullopt;
    case PipelineEngine::kBrush:
      if (is_trainer_out_of_memory_text(text)) return FailureClass::kBrushOutOfMemory;
      if (is_buffer_too_big_text(text)) return FailureClass::kBrushResourceLimit;
      if (is_device_lost_text(text)) return FailureClass::kBrushDeviceLost;
      if (is_dataset_read_failure_text(text)) return FailureClass::kBrushDataset;
      return std::nullopt;
    default:
      return std::nullopt;
  }
}

std::string_view sentence(FailureClass failure_class) {
  switch (failure_class) {
    case FailureClass::kColmapCrash:
      return "The COLMAP process terminated abnormally. The underlying cause is not yet known.";
    case FailureClass::kMapperStorage:
      return "The reconstruction files could not be read.";
    case FailureClass::kMapperSource:
      return "The images could not be connected into a reconstruction.";
    case FailureClass::kBrushOutOfMemory:
      return "GPU memory was exhausted during training.";
    case FailureClass::kBrushResourceLimit:
      return "A required GPU resource exceeded the device or graphics backend limit; this does not "
             "necessarily mean GPU memory was exhausted.";
    case FailureClass::kBrushDeviceLost:
      return "The graphics device disconnected during training.";
    case FailureClass::kBrushGpu:
      return "The graphics device could not complete training.";
    case FailureClass::kBrushDataset:
      return "The training images or reconstruction data could not be read completely.";
  }
  return "";
}

// A failure that was saved with an error, when it is one that this program may have written.
std::optional<SafePipelineError> saved_failure(const ServiceError& error) {
  if (!error.details) return std::nullopt;
  const auto details = json::read<json::Value>(*error.details);
  const json::Value* saved = details ? details->find("pipelineError") : nullptr;
  if (!saved) return std::nullopt;
  auto failure = json::from_value<SafePipelineError>(*saved);
  if (!failure || (failure->code != "pipeline_failed" && failure->code != "cancelled" &&
                   !value_of<FailureClass>(failure->code)))
    return std::nullopt;
  if (failure->failure_kind && !value_of<FailureClass>(*failure->failure_kind))
    failure->failure_kind.reset();
  return *std::move(failure);
}

}  // namespace

JSON_RECORD(SafePipelineError, required("code", &SafePipelineError::code),
            required("message", &SafePipelineError::message),
            optional("failedStage", &SafePipelineError::failed_stage),
            optional("engine", &SafePipelineError::engine),
            optional("failureKind", &SafePipelineError::failure_kind),
            optional("classificationVersion", &SafePipelineError::classification_version),
            defaulted("classificationIsHeuristic", &SafePipelineError::classification_is_heuristic),
            optional("termination", &SafePipelineError::termination),
            optional("projectId", &SafePipelineError::project_id),
            optional("projectPath", &SafePipelineError::project_path),
            optional("logsDirectory", &SafePipelineError::logs_directory),
            optional("failureId", &SafePipelineError::failure_id));

PipelineFailureClass classify_pipeline_error(PipelineStage stage, const Error& error) {
  if (const EngineFailure* failure = error.engine_failure())
    return {failure->failure_class, failure->engine, failure->heuristic};
  if (is_named(error, FailureName::kNoUsableModel))
    return {FailureClass::kMapperSource, PipelineEngine::kColmap, true};
  const auto guessed = class_of_text(stage, error.detail());
  return {guessed, engine_of(stage), guessed.has_value()};
}

std::string_view pipeline_error_code(const Error& error) {
  if (error.is_cancelled()) return "cancelled";
  const EngineFailure* failure = error.engine_failure();
  return failure && failure->failure_class ? name_of(*failure->failure_class) : "pipeline_failed";
}

std::string_view describe_failure_for_user(std::string_view code) {
  const auto failure_class = value_of<FailureClass>(code);
  return failure_class ? sentence(*failure_class)
                       : "The generation step could not be completed. See the diagnostic details.";
}

SafePipelineError to_safe_pipeline_error(const Error& error) {
  const std::string_view code = pipeline_error_code(error);
  SafePipelineError safe{.code = std::string(code), .message = error.message_text()};
  const EngineFailure* failure = error.engine_failure();
  if (failure) {
    safe.message = describe_failure_for_user(code);
    if (failure->failure_class) safe.failure_kind = code;
    safe.engine = failure->engine;
    safe.classification_is_heuristic = failure->heuristic;
    safe.termination = failure->termination;
  }
  return safe;
}

SafePipelineError to_safe_pipeline_error(const ServiceError& error) {
  if (auto saved = saved_failure(error)) return *std::move(saved);
  SafePipelineError safe = to_safe_pipeline_error(error.coded());
  const std::pair<std::string_view, std::string_view> kOwnMessages[] = {
      {"STALE_RUN_ID", "The task execution has changed"}, {"TASK_BUSY", "已有任务正在运行"}};
  for (const auto& [code, message] : kOwnMessages) {
    if (error.code != code) continue;
    safe.code = code;
    safe.message = message;
  }
  return safe;
}

}  // namespace torvane::engines
