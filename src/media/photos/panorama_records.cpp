#include "media/photos/panorama_records.h"

#include "json/record.h"

namespace torvane::media {

JSON_RECORD(FrameOrigin, required("preparedName", &FrameOrigin::prepared_name),
            required("batchId", &FrameOrigin::batch_id),
            required("sourceName", &FrameOrigin::source_name),
            required("sourceSha256", &FrameOrigin::source_sha256),
            nullable("orientation", &FrameOrigin::orientation),
            required("sourceIndex", &FrameOrigin::source_index),
            nullable("timestampSeconds", &FrameOrigin::timestamp_seconds),
            nullable("pts", &FrameOrigin::pts).by_position());

JSON_RECORD(OriginalImageIdentity, required("path", &OriginalImageIdentity::path),
            required("size", &OriginalImageIdentity::size),
            required("modified_nanos", &OriginalImageIdentity::modified_nanos));

JSON_RECORD(ImageSourceMapping,
            required("source_image_index", &ImageSourceMapping::source_image_index),
            required("source_name", &ImageSourceMapping::source_name),
            required("source_sha256", &ImageSourceMapping::source_sha256),
            required("orientation", &ImageSourceMapping::orientation),
            required("prepared_name", &ImageSourceMapping::prepared_name),
            optional("original", &ImageSourceMapping::original));

JSON_RECORD(FrameSizePlan, required("version", &FrameSizePlan::version),
            required("sourceSha256", &FrameSizePlan::source_sha256),
            required("sfmWidth", &FrameSizePlan::sfm_width),
            required("sfmHeight", &FrameSizePlan::sfm_height),
            required("faceSize", &FrameSizePlan::face_size),
            required("fieldOfViewDegrees", &FrameSizePlan::field_of_view_degrees),
            optional("imageSources", &FrameSizePlan::image_sources));

}  // namespace torvane::media
