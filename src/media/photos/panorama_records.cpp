#include "media/photos/panorama_records.h"

#include "json/record.h"

namespace torvane::media {

JSON_RECORD(PanoramaFrameRecord, required("preparedName", &PanoramaFrameRecord::prepared_name),
            required("batchId", &PanoramaFrameRecord::batch_id),
            required("sourceName", &PanoramaFrameRecord::source_name),
            required("sourceSha256", &PanoramaFrameRecord::source_sha256),
            nullable("orientation", &PanoramaFrameRecord::orientation),
            required("sourceIndex", &PanoramaFrameRecord::source_index),
            nullable("timestampSeconds", &PanoramaFrameRecord::timestamp_seconds),
            nullable("pts", &PanoramaFrameRecord::pts).by_position());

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

JSON_RECORD(PanoramaCheckpoint, required("version", &PanoramaCheckpoint::version),
            required("sourceSha256", &PanoramaCheckpoint::source_sha256),
            required("sfmWidth", &PanoramaCheckpoint::sfm_width),
            required("sfmHeight", &PanoramaCheckpoint::sfm_height),
            required("faceSize", &PanoramaCheckpoint::face_size),
            required("fieldOfViewDegrees", &PanoramaCheckpoint::field_of_view_degrees),
            optional("imageSources", &PanoramaCheckpoint::image_sources));

}  // namespace torvane::media
