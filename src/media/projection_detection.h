// Whether a video or a set of photos is a full 360° x 180° panorama, and what the user still has to
// say about it.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "base/result.h"
#include "json/type.h"

namespace torvane::media {

struct ProjectionDetection {
  std::string source_identity;  // of the input that was looked at
  // The metadata describes a panorama that the system can't use.
  bool unsupported = false;
  // The metadata proves a full panorama.
  bool confirmed_erp = false;
  // It has the shape of one, but nothing proves it.
  bool requires_choice = false;
  // It can be used as a full panorama when the user says that it is one.
  bool supported_erp = false;
  // It has the shape of one, and would be used as one if its file were an MP4.
  bool needs_mp4 = false;
  std::string reason;
  std::vector<uint8_t> preview_jpeg;

  static const json::Type& json();
};

// What the input is, after what the user has said about it: perspective or equirectangular. Fails
// with CONFIRMATION_REQUIRED where only the user can know, and with INPUT_CHANGED for a proven
// panorama that was saved as ordinary.
Result<VideoProjection> resolve_input_projection_choice(VideoProjection choice,
                                                        const ProjectionDetection& detection);

}  // namespace torvane::media
