#include "json/record_cases.h"
#include "media/focal_records.h"
#include "media/frame_state.h"
#include "media/panorama_records.h"

namespace torvane::media {
namespace {

using json::check_record;

TEST(MediaRecords, FrameStates) {
  const std::string smallest =
      R"({"retentionRatio":0.1,"samplingFps":3.0,"estimatedFrames":9,"extractedFrames":null,)"
      R"("imageFormat":null,"maskCount":null,"hasAlpha":false,"initialExtractedFrames":0,)"
      R"("selectedFrames":[],"candidateFrames":[],"rescueMaxFrames":0,)"
      R"("minimumFrameOverrideApplied":false})";
  const std::string full =
      R"({"retentionRatio":0.1,"samplingFps":3.0,"estimatedFrames":9,"extractedFrames":8,)"
      R"("imageFormat":"png","maskCount":8,"hasAlpha":true,"colmapInputVersion":0,)"
      R"("initialExtractedFrames":8,"selectedFrames":[{"sourceFrameIndex":5,)"
      R"("timestampSeconds":1.0}],"candidateFrames":[{"sourceFrameIndex":6,)"
      R"("timestampSeconds":1.2}],"bridgeSourceFrames":90,"rescueMaxFrames":12,)"
      R"("minimumFrameOverrideApplied":true})";
  check_record<FrameState>({
      {R"({"retentionRatio":0.1,"samplingFps":3,"estimatedFrames":9})", smallest},
      {"[0.1,3,9,null]", smallest},
      {"[0.1,3,9]", "invalid length 3"},
      {full, full},
  });
  // A document with such a number could not be read again.
  EXPECT_FALSE(json::compact_text(FrameState{.sampling_fps = INFINITY}));
}

TEST(MediaRecords, Panoramas) {
  const std::string frame =
      R"({"preparedName":"a.jpg","batchId":"b","sourceName":"a.mp4","sourceSha256":"c",)"
      R"("orientation":null,"sourceIndex":3,"timestampSeconds":0.5,"pts":-12})";
  check_record<PanoramaFrameRecord>({
      {frame, frame},
      {R"(["a","b","c","d",1,2,null])", "invalid length 7"},
      {R"({"preparedName":"a","batchId":"b","sourceName":"c","sourceIndex":0})",
       "missing field `sourceSha256`"},
  });
  const std::string video =
      R"({"version":1,"sourceSha256":"a","sfmWidth":4096,"sfmHeight":2048,"faceSize":1024,)"
      R"("fieldOfViewDegrees":92.0)";
  const std::string photos =
      video +
      R"(,"imageSources":[{"source_image_index":0,"source_name":"a.jpg","source_sha256":"b",)"
      R"("orientation":6,"prepared_name":"1.jpg","original":{"path":"/home/a.jpg","size":9,)"
      R"("modified_nanos":"1740835353250000000"}}]})";
  check_record<PanoramaCheckpoint>(
      {{video + R"(,"imageSources":null})", video + "}"}, {photos, photos}});
  check_record<ImageSourceMapping>(
      {{R"([0,"a","b",6,"c"])",
        R"({"source_image_index":0,"source_name":"a","source_sha256":"b","orientation":6,)"
        R"("prepared_name":"c"})"},
       {R"([0,"a","b",256,"c"])", "integer out of range"},
       {R"([0,"a","b",1,"c",["/a",1,1740835353250000000]])", "invalid type, expected a string"}});
}

TEST(MediaRecords, FocalLengths) {
  const std::string record =
      R"({"sourceId":"s","groupIndex":0,"checkpoint":{"version":1,"imageName":"a.png",)"
      R"("sha256":"b","width":4000,"height":3000,"cameraParams":[3000.5,2000.0,1500.0,0.0]},)"
      R"("rawFocalLength":"24/1","rawXResolution":"3","unit":2})";
  check_record<FocalRecord>({{record, record},
                             {R"(["s",-1,[1,"a","b",1,1,[]],"","",2])", "invalid type"},
                             {R"({"sourceId":"s","groupIndex":0})", "missing field `checkpoint`"}});
}

}  // namespace
}  // namespace torvane::media
