#include "pipeline/state/gps_checkpoint.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(GpsCheckpoint, required("version", &GpsCheckpoint::version),
            required("status", &GpsCheckpoint::status),
            required("fingerprint", &GpsCheckpoint::fingerprint),
            nullable("transform", &GpsCheckpoint::transform),
            nullable("outputIdentity", &GpsCheckpoint::output_identity).by_position(),
            nullable("inputIdentity", &GpsCheckpoint::input_identity),
            nullable("manifestIdentity", &GpsCheckpoint::manifest_identity),
            defaulted("referenceValid", &GpsCheckpoint::has_true_scale),
            sparse("databaseRecoveryVisualOnly", &GpsCheckpoint::database_recovery_visual_only));

JSON_RECORD(GpsAssistance, required("detectedSourceIds", &GpsAssistance::detected_source_ids),
            required("status", &GpsAssistance::status));

bool gps_checkpoint_usable(const std::optional<GpsCheckpoint>& checkpoint) {
  return checkpoint && (checkpoint->status == "complete" || checkpoint->status == "matching");
}

std::optional<reconstruction::Similarity> gps_placement(
    const std::optional<GpsCheckpoint>& checkpoint) {
  return checkpoint && checkpoint->status == "complete" ? checkpoint->transform : std::nullopt;
}

}  // namespace torvane::pipeline
