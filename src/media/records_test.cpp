#include "json/record_cases.h"
#include "media/frame_state.h"
#include "media/photos/focal_records.h"
#include "media/photos/panorama_records.h"

namespace torvane::media {
namespace {

using json::check_record;

TEST(MediaRecords, FrameStates) {
  constexpr std::string_view smallest = R"({
    "retentionRatio": 0.1, "samplingFps": 3.0, "estimatedFrames": 9, "extractedFrames": null,
    "imageFormat": null, "maskCount": null, "hasAlpha": false, "initialExtractedFrames": 0,
    "selectedFrames": [], "candidateFrames": [], "rescueMaxFrames": 0,
    "minimumFrameOverrideApplied": false})";
  constexpr std::string_view full = R"({
    "retentionRatio": 0.1, "samplingFps": 3.0, "estimatedFrames": 9, "extractedFrames": 8,
    "imageFormat": "png", "maskCount": 8, "hasAlpha": true, "colmapInputVersion": 0,
    "initialExtractedFrames": 8,
    "selectedFrames": [{"sourceFrameIndex": 5, "timestampSeconds": 1.0}],
    "candidateFrames": [{"sourceFrameIndex": 6, "timestampSeconds": 1.2}],
    "bridgeSourceFrames": 90, "rescueMaxFrames": 12, "minimumFrameOverrideApplied": true})";
  check_record<FrameState>({
      {R"({"retentionRatio": 0.1, "samplingFps": 3, "estimatedFrames": 9})", smallest},
      {"[0.1, 3, 9, null]", smallest},
      {"[0.1, 3, 9]", "invalid length 3"},
      {full, full},
  });
  // A document with such a number could not be read again.
  EXPECT_FALSE(json::compact_text(FrameState{.sampling_fps = INFINITY}));
}

TEST(MediaRecords, Panoramas) {
  constexpr std::string_view frame = R"({
    "preparedName": "a.jpg", "batchId": "b", "sourceName": "a.mp4", "sourceSha256": "c",
    "orientation": null, "sourceIndex": 3, "timestampSeconds": 0.5, "pts": -12})";
  check_record<FrameOrigin>({
      {frame, frame},
      {R"(["a", "b", "c", "d", 1, 2, null])", "invalid length 7"},
      {R"({"preparedName": "a", "batchId": "b", "sourceName": "c", "sourceIndex": 0})",
       "missing field `sourceSha256`"},
  });
  constexpr std::string_view photos = R"({
    "version": 1, "sourceSha256": "a", "sfmWidth": 4096, "sfmHeight": 2048, "faceSize": 1024,
    "fieldOfViewDegrees": 92.0,
    "imageSources": [{"source_image_index": 0, "source_name": "a.jpg", "source_sha256": "b",
      "orientation": 6, "prepared_name": "1.jpg",
      "original": {"path": "/home/a.jpg", "size": 9, "modified_nanos": "1740835353250000000"}}]})";
  check_record<FrameSizePlan>({
      {photos, photos},
      {R"([1, "a", 4, 2, 1, 92, null])",
       R"({"version": 1, "sourceSha256": "a", "sfmWidth": 4, "sfmHeight": 2, "faceSize": 1,
           "fieldOfViewDegrees": 92.0})"},
  });
  check_record<ImageSourceMapping>({
      {R"([0, "a", "b", 6, "c"])",
       R"({"source_image_index": 0, "source_name": "a", "source_sha256": "b", "orientation": 6,
           "prepared_name": "c"})"},
      {R"({"orientation": 256})", "integer out of range"},
      {R"({"original": {"modified_nanos": 1}})", "invalid type, expected a string"},
  });
}

TEST(MediaRecords, FocalLengths) {
  constexpr std::string_view record = R"({
    "sourceId": "s", "groupIndex": 0,
    "checkpoint": {"version": 1, "imageName": "a.png", "sha256": "b", "width": 4000,
      "height": 3000, "cameraParams": [3000.5, 2000.0, 1500.0, 0.0]},
    "rawFocalLength": "24/1", "rawXResolution": "3", "unit": 2})";
  check_record<FocalRecord>({
      {record, record},
      {R"({"groupIndex": -1})", "invalid type"},
      {R"({"sourceId": "s", "groupIndex": 0})", "missing field `checkpoint`"},
  });
}

}  // namespace
}  // namespace torvane::media
