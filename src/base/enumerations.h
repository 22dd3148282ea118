// The closed sets of values that records of several layers share. Each name is as documents write
// it; the order is the order in which messages list the names.
#pragma once

#include "base/enum_names.h"

namespace torvane {

enum class PipelineStage {
  kCreated,
  kProbingVideo,
  kPlanningFrames,
  kExtractingFrames,
  kExtractingFeatures,
  kMatching,
  kReconstructing,
  kValidatingReconstruction,
  kTrainingSplats,
  kExporting,
  kCompleted,
  kFailed,
  kCancelled,
};
ENUM_NAMES(PipelineStage, "created", "probingVideo", "planningFrames", "extractingFrames",
           "extractingFeatures", "matching", "reconstructing", "validatingReconstruction",
           "trainingSplats", "exporting", "completed", "failed", "cancelled");

// What worked or failed: an outside program (ffprobe counts as ffmpeg), or the system itself.
enum class PipelineEngine { kSystem, kFfmpeg, kColmap, kBrush };
ENUM_NAMES(PipelineEngine, "system", "ffmpeg", "colmap", "brush");

enum class TaskStatus {
  kCreated,
  kStarting,
  kRunning,
  kCancelling,
  kCompleted,
  kFailed,
  kCancelled,
  kInterrupted,
};
ENUM_NAMES(TaskStatus, "created", "starting", "running", "cancelling", "completed", "failed",
           "cancelled", "interrupted");

enum class Quality { kFast, kBalanced, kHigh };
ENUM_NAMES(Quality, "fast", "balanced", "high");

enum class BrushTrainingProfile {
  kLegacy,
  kFast,
  kBalanced,
  kHighLow,
  kHighStandard,
  kHighLarge,
  kHighEmergency,
};
ENUM_NAMES(BrushTrainingProfile, "legacy", "fast", "balanced", "highLow", "highStandard",
           "highLarge", "highEmergency");

enum class ProjectInputType { kVideo, kImages };
ENUM_NAMES(ProjectInputType, "video", "images");

enum class VideoProjection { kAuto, kPerspective, kEquirectangular };
ENUM_NAMES(VideoProjection, "auto", "perspective", "equirectangular");

enum class ImageMatchingStrategy { kSequential, kExhaustive };
ENUM_NAMES(ImageMatchingStrategy, "sequential", "exhaustive");

enum class AlphaInterpretation { kRuntimeDefault, kMasked, kTransparent };
ENUM_NAMES(AlphaInterpretation, "runtimeDefault", "masked", "transparent");

enum class CameraRelation { kSame, kDifferent, kUnsure };
ENUM_NAMES(CameraRelation, "same", "different", "unsure");

// The input of the reshoot command.
enum class ReshootInputType { kVideo, kImages };
ENUM_NAMES(ReshootInputType, "video", "images");

enum class MatchPlan { kNormal, kReshootCrossSource, kImported };
ENUM_NAMES(MatchPlan, "normal", "reshootCrossSource", "imported");

enum class ProjectSummaryStatus { kRunning, kCompleted, kFailed, kCancelled, kInterrupted };
ENUM_NAMES(ProjectSummaryStatus, "running", "completed", "failed", "cancelled", "interrupted");

enum class GaussianFileFormat { kPly, kCompressedPly, kSog, kSpz, kSplat, kKsplat };
ENUM_NAMES(GaussianFileFormat, "ply", "compressedPly", "sog", "spz", "splat", "ksplat");

enum class PublicationPhase {
  kPrepared,
  kOutputInstalled,
  kCommitted,
  kProjectViewsReconciled,
  kReconciled,
};
ENUM_NAMES(PublicationPhase, "prepared", "outputInstalled", "committed", "projectViewsReconciled",
           "reconciled");

enum class ArtifactFileType { kRegularFile };
ENUM_NAMES(ArtifactFileType, "regularFile");

enum class CleanupStrength { kLight, kNormal, kStrong };
ENUM_NAMES(CleanupStrength, "light", "normal", "strong");

enum class EstimateConfidence { kLow, kMedium, kHigh };
ENUM_NAMES(EstimateConfidence, "low", "medium", "high");

enum class TelemetryDeliveryStatus { kNotConfigured, kConfigured, kDebug };
ENUM_NAMES(TelemetryDeliveryStatus, "notConfigured", "configured", "debug");

enum class ProjectLocation { kProject, kLogs, kSource };
ENUM_NAMES(ProjectLocation, "project", "logs", "source");

}  // namespace torvane
