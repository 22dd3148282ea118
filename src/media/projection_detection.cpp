#include "media/projection_detection.h"

#include "base/failure_name.h"
#include "json/record.h"

namespace torvane::media {

JSON_RECORD(ProjectionDetection, required("sourceIdentity", &ProjectionDetection::source_identity),
            required("unsupported", &ProjectionDetection::unsupported),
            required("confirmedErp", &ProjectionDetection::confirmed_erp),
            required("requiresChoice", &ProjectionDetection::requires_choice),
            required("supportedErp", &ProjectionDetection::supported_erp),
            required("reason", &ProjectionDetection::reason),
            required("previewJpeg", &ProjectionDetection::preview_jpeg),
            sparse("needsMp4", &ProjectionDetection::needs_mp4));

Result<VideoProjection> resolve_input_projection_choice(VideoProjection choice,
                                                        const ProjectionDetection& detection) {
  switch (choice) {
    case VideoProjection::kPerspective:
      if (detection.confirmed_erp)
        return fail(named(FailureName::kPanorama, Error::coded("INPUT_CHANGED")));
      return VideoProjection::kPerspective;
    case VideoProjection::kEquirectangular:
      if (detection.needs_mp4) return fail(FailureName::kPanoramaFormat, detection.reason);
      if (!detection.supported_erp)
        return fail(
            "不支持此图片集的全景格式。请使用同尺寸、已拼接、单目、完整 360°×180° 的 2:1 ERP "
            "图片。");
      return VideoProjection::kEquirectangular;
    case VideoProjection::kAuto:
      break;
  }
  if (detection.requires_choice)
    return fail(named(FailureName::kInputProjection, Error::coded("CONFIRMATION_REQUIRED")));
  return detection.confirmed_erp ? VideoProjection::kEquirectangular
                                 : VideoProjection::kPerspective;
}

}  // namespace torvane::media
