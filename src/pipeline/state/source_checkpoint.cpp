#include "pipeline/state/source_checkpoint.h"

#include "json/record.h"
#include "pipeline/inputs/generation_inputs.h"

namespace torvane::pipeline {

JSON_RECORD(CameraAssignment, required("version", &CameraAssignment::version),
            nullable("reusedCameraId", &CameraAssignment::reused_camera_id).by_position());

JSON_RECORD(SourceCheckpoint, required("id", &SourceCheckpoint::id),
            required("identity", &SourceCheckpoint::identity),
            optional("ordinaryImagePreparationVersion",
                     &SourceCheckpoint::ordinary_image_preparation_version),
            defaulted("cameraIds", &SourceCheckpoint::camera_ids),
            nullable("cameraAssignment", &SourceCheckpoint::camera_assignment),
            required("projection", &SourceCheckpoint::projection),
            required("names", &SourceCheckpoint::names),
            required("originals", &SourceCheckpoint::originals),
            nullable("video", &SourceCheckpoint::video),
            nullable("imageSequence", &SourceCheckpoint::image_sequence),
            defaulted("dimensions", &SourceCheckpoint::dimensions),
            optional("workingDimensions", &SourceCheckpoint::working_dimensions),
            nullable("frames", &SourceCheckpoint::frames).by_position(),
            defaulted("panoramaRecords", &SourceCheckpoint::panorama_records),
            defaulted("adopted", &SourceCheckpoint::adopted),
            defaulted("bridgeFrames", &SourceCheckpoint::bridge_frames),
            sparse("otherFormats", &SourceCheckpoint::other_formats),
            sparse("trueColours", &SourceCheckpoint::true_colours));

JSON_RECORD(SourceAdoption, required("sourceId", &SourceAdoption::source_id),
            required("plannedFrames", &SourceAdoption::planned_frames),
            required("preparedFrames", &SourceAdoption::prepared_frames),
            required("registeredFrames", &SourceAdoption::registered_frames),
            required("adopted", &SourceAdoption::adopted),
            optional("omittedReason", &SourceAdoption::omitted_reason));

uint64_t count_pictures(const std::vector<SourceCheckpoint>& sources) {
  uint64_t pictures = 0;
  for (const SourceCheckpoint& source : sources) pictures += source.names.size();
  return pictures;
}

std::vector<std::string> picture_names(const std::vector<SourceCheckpoint>& sources) {
  std::vector<std::string> names;
  for (const SourceCheckpoint& source : sources)
    std::ranges::copy(source.names, std::back_inserter(names));
  return names;
}

const SourceCheckpoint* find_source_project(const std::vector<SourceCheckpoint>& sources) {
  const auto project = std::ranges::find(sources, kSourceProjectId, &SourceCheckpoint::id);
  return project == sources.end() ? nullptr : &*project;
}

std::vector<SourceAdoption> build_source_adoption(const std::vector<SourceCheckpoint>& sources) {
  std::vector<SourceAdoption> result;
  for (const SourceCheckpoint& source : sources) {
    if (source.id == kSourceProjectId) continue;
    SourceAdoption adoption = {.source_id = source.id,
                               .planned_frames = source.names.size(),
                               .prepared_frames = source.names.size(),
                               .registered_frames = source.adopted,
                               .adopted = source.adopted > 0};
    if (!adoption.adopted) adoption.omitted_reason = "not_connected_to_selected_model";
    result.push_back(std::move(adoption));
  }
  return result;
}

}  // namespace torvane::pipeline
