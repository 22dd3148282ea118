#include "pipeline/gps/gps_manifest.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(GpsRecord, required("name", &GpsRecord::name), required("fix", &GpsRecord::fix),
            required("source", &GpsRecord::source),
            required("sourceIdentity", &GpsRecord::source_identity));

JSON_RECORD(GpsManifest, required("version", &GpsManifest::version),
            required("records", &GpsManifest::records), required("origin", &GpsManifest::origin));

}  // namespace torvane::pipeline
