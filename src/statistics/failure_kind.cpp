#include "statistics/failure_kind.h"

#include <cerrno>

#include "base/engine_failure.h"
#include "base/failure_name.h"
#include "engines/engine_words.h"

namespace torvane::statistics {
namespace {

using enum FailureKind;

bool is_disk_full(std::optional<int> os_error) { return os_error == ENOSPC || os_error == EDQUOT; }

FailureKind kind_of_stage(std::optional<Stage> stage) {
  switch (stage.value_or(Stage::kUnknown)) {
    case Stage::kProbingVideo:
      return kFfprobeFailed;
    case Stage::kExtractingFrames:
      return kFfmpegFailed;
    case Stage::kExtractingFeatures:
      return kColmapFeatureFailed;
    case Stage::kMatching:
      return kColmapMatchingFailed;
    case Stage::kReconstructing:
    case Stage::kValidatingReconstruction:
      return kColmapMapperFailed;
    case Stage::kTrainingSplats:
      return kBrushFailed;
    default:
      return kUnknown;
  }
}

// Of an error that is no engine's, though it may tell an engine's words.
FailureKind kind_of_message(const Error& error, std::optional<Stage> stage) {
  const std::string& message = error.detail();
  if (is_named(error, FailureName::kNoUsableModel) ||
      is_named(error, FailureName::kUnconnectedCaptures))
    return kLowRegisteredImages;
  if (stage == Stage::kTrainingSplats && engines::is_trainer_out_of_memory_text(message))
    return kBrushOutOfMemory;
  if (engines::is_disk_full_text(message)) return kDiskSpaceLow;
  return kind_of_stage(stage);
}

FailureKind kind_of_engine_failure(const EngineFailure& failure) {
  if (const auto& exported = failure.final_export) {
    if (!exported->os_error) return kBrushFailed;
    return is_disk_full(exported->os_error) ? kDiskSpaceLow : kIoFailed;
  }
  if (failure.failure_class == FailureClass::kBrushDeviceLost) return kBrushDeviceLost;
  if (failure.failure_class == FailureClass::kBrushOutOfMemory) return kBrushOutOfMemory;
  if (failure.failure_class == FailureClass::kMapperStorage &&
      engines::is_disk_full_text(failure.detail))
    return kDiskSpaceLow;
  if (failure.engine == PipelineEngine::kBrush) return kBrushFailed;
  if (failure.engine != PipelineEngine::kColmap) return kUnknown;
  if (failure.step == "feature_extractor") return kColmapFeatureFailed;
  const bool matches = failure.step.ends_with("_matcher") || failure.step == "matches_importer";
  return matches ? kColmapMatchingFailed : kColmapMapperFailed;
}

}  // namespace

std::optional<FailureKind> classify_failure(const Error& error, std::optional<Stage> stage) {
  switch (error.kind()) {
    case Error::Kind::kCancelled:
    case Error::Kind::kUnsupportedInput:
    case Error::Kind::kColmapDisabled:
      return std::nullopt;
    case Error::Kind::kEngineMissing:
    case Error::Kind::kEngineStart:
    case Error::Kind::kUnsupportedEngineVersion:
      return kEngineUnavailable;
    case Error::Kind::kInvalidVideo:
    case Error::Kind::kUnsupportedPath:
      return kInvalidInput;
    case Error::Kind::kProcessFailed:
    case Error::Kind::kDamaged:
    case Error::Kind::kEngineTimeout:
      return kind_of_message(error, stage);
    case Error::Kind::kColmapAttempt:
      return kind_of_engine_failure(*error.engine_failure());
    case Error::Kind::kIo:
      return error.io_kind() == IoKind::kStorageFull || error.io_kind() == IoKind::kQuotaExceeded
                 ? kDiskSpaceLow
                 : kIoFailed;
    case Error::Kind::kUnparsableOutput:
      return kUnknown;
  }
  return kUnknown;
}

}  // namespace torvane::statistics
