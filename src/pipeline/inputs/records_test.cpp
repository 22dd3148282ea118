#include "json/record_cases.h"
#include "pipeline/inputs/capture_analysis.h"
#include "pipeline/inputs/generation_inputs.h"

namespace torvane::pipeline {
namespace {

using json::check_record;

TEST(InputRecords, GenerationInputs) {
  check_record<GenerationInputs>({
      {R"({"items": [{"id": "a", "source": {"path": "/a.mp4", "kind": "video", "x": 1}}],
           "mode": "materials"})",
       R"({"mode": "materials", "items": [{
           "id": "a", "source": {"kind": "video", "path": "/a.mp4"}, "identity": null,
           "projection": "auto", "imageMatchingStrategy": "exhaustive", "cameraRelation": null,
           "confirmedSmallImages": false, "confirmedImageOrder": false,
           "frameRemovalFps": null}]})"},
      {R"({"mode": "colmap", "input": {"model": "/m", "images": "/i"}})",
       R"({"mode": "colmap",
           "input": {"model": "/m", "images": "/i", "database": null, "identity": null}})"},
      {R"({"mode": "colmap", "items": []})", "unknown field `items`"},
      {R"({"mode": "video"})", "unknown variant `video`, expected one of `materials`, `colmap`"},
      {R"({"mode": 0, "items": []})", "invalid type"},
      {R"({"items": []})", "missing field `mode`"},
  });
  check_record<CaptureInput>({
      {R"(["a", {"kind": 1, "path": "/a"}, null, "equirectangular", "sequential", "unsure", true,
           true, 2])",
       R"({"id": "a", "source": {"kind": "imageFolder", "path": "/a"}, "identity": null,
           "projection": "equirectangular", "imageMatchingStrategy": "sequential",
           "cameraRelation": "unsure", "confirmedSmallImages": true, "confirmedImageOrder": true,
           "frameRemovalFps": 2.0})"},
      {R"({"source": {"kind": "images", "path": "/a"}})", "missing field `paths`"},
      {R"({"source": {"kind": 3, "path": "/a"}})", "invalid value"},
      {R"({"path": "/a"})", "unknown field `path`"},
      {R"({"projection": null})", "invalid type"},
  });
}

TEST(InputRecords, CaptureAnalyses) {
  constexpr std::string_view photos = R"({
    "id": "a", "identity": "b", "legacyIdentity": null, "video": null,
    "imageSequence": {"imageCount": 2, "width": 4, "height": 3, "hasAlpha": false,
      "requiresLargeSequenceConfirmation": false},
    "dimensions": [[4, 3]],
    "projectionDetection": {"sourceIdentity": "b", "unsupported": false, "confirmedErp": false,
      "requiresChoice": false, "supportedErp": false, "reason": "", "previewJpeg": []},
    "plan": null})";
  check_record<CaptureAnalysis>({{photos, photos}});
  check_record<InputAnalysis>({{R"({"inputType": "images"})",
                                R"({"inputType": "images", "video": null, "imageSequence": null,
                                    "projectionDetection": null})"},
                               {R"({"video": null})", "missing field `inputType`"}});
}

}  // namespace
}  // namespace torvane::pipeline
