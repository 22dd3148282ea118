#include "pipeline/reshoot/base_project/capture_probe.h"

#include "json/record.h"
#include "media/video/video_frames.h"
#include "pipeline/inputs/request_validation.h"

namespace torvane::pipeline {

JSON_RECORD(ReshootInputProbe, nullable("video", &ReshootInputProbe::video),
            required("projectionDetection", &ReshootInputProbe::projection_detection),
            required("sourceIdentity", &ReshootInputProbe::source_identity),
            required("inputType", &ReshootInputProbe::input_type),
            nullable("imageCount", &ReshootInputProbe::image_count),
            nullable("duration", &ReshootInputProbe::duration),
            required("preparedWidth", &ReshootInputProbe::prepared_width),
            required("preparedHeight", &ReshootInputProbe::prepared_height),
            required("estimatedFrames", &ReshootInputProbe::estimated_frames),
            required("hasAlpha", &ReshootInputProbe::has_alpha),
            required("maskCount", &ReshootInputProbe::mask_count),
            required("compatible", &ReshootInputProbe::compatible),
            nullable("incompatibilityReason", &ReshootInputProbe::incompatibility_reason),
            required("estimate", &ReshootInputProbe::estimate),
            nullable("imageSequence", &ReshootInputProbe::image_sequence));

Result<ReshootInputProbe> analyze_reshoot_materials(const engines::EnginePaths& engines,
                                                    const ReshootProbeRequest& request,
                                                    process::RunContext& run) {
  const auto project = TRY(inspect_base_project(request.base_project_id, run.cancel));
  const CaptureInput capture{.id = "input", .source = request.capture()};
  std::optional<uint32_t> grouping_policy;
  if (project.projection != VideoProjection::kEquirectangular)
    grouping_policy = kCameraGroupingPolicy;
  const CaptureAnalysis found =
      TRY(look_at_capture(engines, capture, request.quality, request.policy, run, grouping_policy));

  const auto estimate = estimate_materials_generation_time(
      {capture}, {found}, request.quality, request.card, project.source_image_count);
  ReshootInputProbe probe{.video = found.video,
                          .projection_detection = found.projection_detection,
                          .source_identity = found.identity,
                          .input_type = request.input_type,
                          .incompatibility_reason =
                              find_incompatibility(project.projection, found.projection_detection),
                          .estimate = estimate.value_or(RuntimeEstimate()),
                          .image_sequence = found.image_sequence};
  probe.compatible = !probe.incompatibility_reason;
  if (const auto& images = found.image_sequence) {
    probe.estimated_frames = images->image_count;
    probe.image_count = images->image_count;
    probe.prepared_width = images->width;
    probe.prepared_height = images->height;
    probe.has_alpha = images->has_alpha;
  } else {
    const media::PictureSize size =
        project.projection == VideoProjection::kEquirectangular
            ? media::display_size(*found.video)
            : media::working_size(*found.video, request.quality, request.card.total_memory_mb);
    probe.duration = found.video->duration;
    probe.estimated_frames = found.plan->estimated_frames;
    probe.prepared_width = size.width;
    probe.prepared_height = size.height;
    probe.has_alpha = found.video->has_alpha;
  }
  if (probe.has_alpha) probe.mask_count = probe.estimated_frames;
  return probe;
}

}  // namespace torvane::pipeline
