#include "pipeline/state/gps_manifest.h"

#include "base/sha256.h"
#include "json/json.h"
#include "json/record.h"
#include "platform/files.h"

namespace torvane::pipeline {

JSON_RECORD(GpsRecord, required("name", &GpsRecord::name), required("fix", &GpsRecord::fix),
            required("source", &GpsRecord::source),
            required("sourceIdentity", &GpsRecord::source_identity));

JSON_RECORD(GpsManifest, required("version", &GpsManifest::version),
            required("records", &GpsManifest::records), required("origin", &GpsManifest::origin));

Path gps_manifest_path(const Path& work_dir) { return work_dir / "gps/manifest.json"; }
Path gps_model_path(const Path& colmap_dir) { return colmap_dir / "gps-v1/model"; }

Result<std::string> gps_records_fingerprint(const std::vector<GpsRecord>& records) {
  return sha256_text(fmt::format("[1,{}]", TRY(json::compact_text(records))));
}

Result<std::string> gps_manifest_identity(const GpsManifest& manifest) {
  return sha256_text(TRY(json::compact_text(manifest)));
}

Result<std::string> gps_source_identity(const Path& path) {
  const auto status = TRY(platform::file_status(path));
  return gps_source_identity({.path = path,
                              .size = status.size,
                              .modified_nanos = status.modified.time_since_epoch().count()});
}

std::string gps_source_identity(const CapturedFile& photo) {
  Sha256 identity;
  identity.add(photo.path.native());
  identity.add_number<uint64_t>(photo.size);
  identity.add_number<unsigned __int128>(photo.modified_nanos);
  return identity.hex();
}

Result<std::string> gps_input_identity(const std::string& model_hash,
                                       const std::optional<media::GpsFix>& origin) {
  return sha256_text(
      fmt::format("[{},{}]", TRY(json::compact_text(model_hash)), TRY(json::compact_text(origin))));
}

Result<bool> belongs_to(const GpsManifest& manifest, const GpsCheckpoint& checkpoint) {
  return manifest.version == 1 &&
         TRY(gps_records_fingerprint(manifest.records)) == checkpoint.fingerprint &&
         TRY(gps_manifest_identity(manifest)) == checkpoint.manifest_identity;
}

}  // namespace torvane::pipeline
