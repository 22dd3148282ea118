#include "media/image_sequence_info.h"

#include "json/record.h"

namespace torvane::media {

JSON_RECORD(ImageSequenceInfo, required("imageCount", &ImageSequenceInfo::image_count),
            required("width", &ImageSequenceInfo::width),
            required("height", &ImageSequenceInfo::height),
            required("hasAlpha", &ImageSequenceInfo::has_alpha),
            required("requiresLargeSequenceConfirmation",
                     &ImageSequenceInfo::requires_large_sequence_confirmation));

}  // namespace torvane::media
