#include "pipeline/state/prepared_capture.h"

#include "json/record.h"
#include "pipeline/inputs/generation_inputs.h"

namespace torvane::pipeline {

JSON_RECORD(CameraAssignment, required("version", &CameraAssignment::version),
            nullable("reusedCameraId", &CameraAssignment::reused_camera_id).by_position());

JSON_RECORD(PreparedCapture, required("id", &PreparedCapture::id),
            required("identity", &PreparedCapture::identity),
            optional("ordinaryImagePreparationVersion",
                     &PreparedCapture::ordinary_image_preparation_version),
            defaulted("cameraIds", &PreparedCapture::camera_ids),
            nullable("cameraAssignment", &PreparedCapture::camera_assignment),
            required("projection", &PreparedCapture::projection),
            required("names", &PreparedCapture::names),
            required("originals", &PreparedCapture::originals),
            nullable("video", &PreparedCapture::video),
            nullable("imageSequence", &PreparedCapture::image_sequence),
            defaulted("dimensions", &PreparedCapture::dimensions),
            optional("workingDimensions", &PreparedCapture::working_dimensions),
            nullable("frames", &PreparedCapture::frames).by_position(),
            defaulted("panoramaRecords", &PreparedCapture::panorama_records),
            defaulted("adopted", &PreparedCapture::adopted),
            defaulted("bridgeFrames", &PreparedCapture::bridge_frames),
            sparse("otherFormats", &PreparedCapture::other_formats),
            sparse("trueColours", &PreparedCapture::true_colours));

JSON_RECORD(CaptureAdoption, required("sourceId", &CaptureAdoption::source_id),
            required("plannedFrames", &CaptureAdoption::planned_frames),
            required("preparedFrames", &CaptureAdoption::prepared_frames),
            required("registeredFrames", &CaptureAdoption::registered_frames),
            required("adopted", &CaptureAdoption::adopted),
            optional("omittedReason", &CaptureAdoption::omitted_reason));

uint64_t count_pictures(const std::vector<PreparedCapture>& sources) {
  uint64_t pictures = 0;
  for (const PreparedCapture& source : sources) pictures += source.names.size();
  return pictures;
}

std::vector<std::string> picture_names(const std::vector<PreparedCapture>& sources) {
  std::vector<std::string> names;
  for (const PreparedCapture& source : sources)
    std::ranges::copy(source.names, std::back_inserter(names));
  return names;
}

const PreparedCapture* find_base_project(const std::vector<PreparedCapture>& sources) {
  const auto project = std::ranges::find(sources, kBaseProjectId, &PreparedCapture::id);
  return project == sources.end() ? nullptr : &*project;
}

std::vector<CaptureAdoption> build_source_adoption(const std::vector<PreparedCapture>& sources) {
  std::vector<CaptureAdoption> result;
  for (const PreparedCapture& source : sources) {
    if (source.id == kBaseProjectId) continue;
    CaptureAdoption adoption = {.source_id = source.id,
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
