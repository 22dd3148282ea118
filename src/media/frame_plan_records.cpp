#include "json/record.h"
#include "media/frame_plan.h"

namespace torvane::media {

JSON_RECORD(PlannedFrame, required("sourceFrameIndex", &PlannedFrame::source_frame_index),
            required("timestampSeconds", &PlannedFrame::timestamp_seconds));

JSON_RECORD(FramePlan, required("retentionRatio", &FramePlan::retention_ratio),
            required("samplingFps", &FramePlan::sampling_fps),
            required("estimatedFrames", &FramePlan::estimated_frames),
            defaulted("selectedFrames", &FramePlan::selected_frames).never_written(),
            defaulted("candidateFrames", &FramePlan::candidate_frames).never_written(),
            defaulted("rescueMaxFrames", &FramePlan::rescue_max_frames),
            optional("bridgeSourceFrames", &FramePlan::bridge_source_frames),
            defaulted("minimumFrameOverrideApplied", &FramePlan::minimum_frame_override_applied));

JSON_RECORD(PlannerFramePlanMetrics,
            required("sourceWidth", &PlannerFramePlanMetrics::source_width),
            required("sourceHeight", &PlannerFramePlanMetrics::source_height),
            required("sourceItemCount", &PlannerFramePlanMetrics::source_item_count),
            nullable("configuredTargetFps", &PlannerFramePlanMetrics::configured_target_fps),
            nullable("configuredCandidateFps", &PlannerFramePlanMetrics::configured_candidate_fps),
            nullable("effectiveTargetFps", &PlannerFramePlanMetrics::effective_target_fps),
            nullable("effectiveCandidateFps", &PlannerFramePlanMetrics::effective_candidate_fps),
            required("initialSelectedCount", &PlannerFramePlanMetrics::initial_selected_count),
            required("candidateCount", &PlannerFramePlanMetrics::candidate_count),
            required("minimumFrameOverrideApplied",
                     &PlannerFramePlanMetrics::minimum_frame_override_applied),
            required("minimumFrameTargetUnreachable",
                     &PlannerFramePlanMetrics::minimum_frame_target_unreachable));

JSON_RECORD(FrameSamplingRange,
            required("minimumTargetFps", &FrameSamplingRange::minimum_target_fps).or_null(),
            required("maximumTargetFps", &FrameSamplingRange::maximum_target_fps).or_null(),
            required("minimum", &FrameSamplingRange::minimum),
            required("maximum", &FrameSamplingRange::maximum));

}  // namespace torvane::media
