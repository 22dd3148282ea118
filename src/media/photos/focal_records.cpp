#include "media/photos/focal_records.h"

#include "json/record.h"

namespace torvane::media {

JSON_RECORD(FocalCheckpoint, required("version", &FocalCheckpoint::version),
            required("imageName", &FocalCheckpoint::image_name),
            required("sha256", &FocalCheckpoint::sha256),
            required("width", &FocalCheckpoint::width),
            required("height", &FocalCheckpoint::height),
            required("cameraParams", &FocalCheckpoint::camera_params));

JSON_RECORD(FocalRecord, required("sourceId", &FocalRecord::source_id),
            required("groupIndex", &FocalRecord::group_index),
            required("checkpoint", &FocalRecord::checkpoint),
            required("rawFocalLength", &FocalRecord::raw_focal_length),
            required("rawXResolution", &FocalRecord::raw_x_resolution),
            required("unit", &FocalRecord::unit));

}  // namespace torvane::media
