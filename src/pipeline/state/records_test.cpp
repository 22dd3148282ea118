#include "json/record_cases.h"
#include "pipeline/state/state_file.h"

namespace torvane::pipeline {
namespace {

using json::check_record;

TEST(StateRecords, ArtifactManifests) {
  constexpr std::string_view set = R"({"version": 2, "entries": {"features": {
    "attemptId": "", "upstreamIdentity": "a", "expectedCount": 1, "semanticIdentity": null,
    "artifactIdentity": "", "files": [{"relativePath": "work/database.db",
      "fileType": "regularFile", "fileSize": 1,
      "modifiedNanos": 1740835353250000000, "sha256": "b"}]}}})";
  check_record<ArtifactManifestSet>({
      {set, set},
      {R"({"version": 2})", R"({"version": 2, "entries": {}})"},
  });
  check_record<ArtifactManifest>({
      {R"({"upstreamIdentity": "a", "expectedCount": 1,
           "files": [{"relativePath": "a", "fileSize": 0}]})",
       R"({"attemptId": "", "upstreamIdentity": "a", "expectedCount": 1, "semanticIdentity": null,
           "artifactIdentity": "",
           "files": [{"relativePath": "a", "fileType": "regularFile", "fileSize": 0}]})"},
      {R"({"upstreamIdentity": "a", "expectedCount": 1})", "missing field `files`"},
      {R"({"files": [{"fileType": "regular"}]})", "unknown variant `regular`"},
  });
}

TEST(StateRecords, BridgeBackfill) {
  constexpr std::string_view fresh = R"({
    "status": "notEvaluated", "plan": null, "initialModel": null, "selectedModel": null,
    "finalRegisteredImages": null, "finalPoints3d": null, "durationMs": null})";
  check_record<BridgeBackfillCheckpoint>({
      {"{}", fresh},
      {"[]", fresh},
      {R"({"status": "notApplicable"})", "unknown variant `notApplicable`"},
      {R"({"plan": {"initialRegisteredImages": 1, "initialInputImages": 2,
           "initialRegistrationRatio": 1}})",
       "missing field `availableBudget`"},
  });
  check_record<CollectionTelemetry>({
      {"{}", "{}"},
      {"[]", "{}"},
      {R"({"bridge": null, "sourceId": "s"})", R"({"sourceId": "s"})"},
      {R"({"gpuVendor": "Nvidia"})", "unknown variant `Nvidia`"},
      {R"({"initialReconstruction": {"backend": "GPU"}})", "unknown variant `GPU`"},
      {R"({"bridge": ["running", 1, 2, 3, 4, 5, 6, null, 8, 9, 10, 11, 12, 13]})",
       "invalid length 14"},
  });
}

TEST(StateRecords, ExecutionPlans) {
  check_record<ExecutionPlan>({
      {R"({"version": 1, "sourceModel": null, "reconstruction": {"kind": "full", "model": 1},
           "trainingSeed": {"kind": "sparsePoints"}, "matching": "normal",
           "bridge": [true, false, 255], "success": [true, false], "fallback": [true, 0, 1]})",
       R"({"version": 1, "sourceHasErp": false, "reconstruction": {"kind": "full"},
           "trainingSeed": {"kind": "sparsePoints"}, "matching": "normal",
           "bridge": {"enabled": true, "newVideoSourcesOnly": false, "maxJointRounds": 255},
           "success": {"requireAnyNewSource": true, "allowPartialNewSources": false},
           "fallback": {"allowAlgorithmFallback": true, "reconstructionFallbacksUsed": 0,
             "trainingFallbacksUsed": 1}})"},
      {R"({"reconstruction": {"kind": "incremental"}})", "missing field `seed_model`"},
      {R"({"bridge": {"maxJointRounds": 256}})", "integer out of range"},
      {R"({"matching": "Normal"})", "unknown variant `Normal`"},
      {R"({"version": 1})", "missing field `reconstruction`"},
  });
}

TEST(StateRecords, GpsAndSources) {
  constexpr std::string_view fresh = R"({
    "version": 1, "status": "pending", "fingerprint": "", "transform": null,
    "outputIdentity": null, "inputIdentity": null, "manifestIdentity": null,
    "referenceValid": false})";
  EXPECT_EQ(*json::compact_text(GpsCheckpoint{}), json::read_and_written<json::Value>(fresh));
  check_record<GpsCheckpoint>({
      {R"([1, "pending", "", null, null])", fresh},
      {R"([1, "pending", "", null])", "invalid length 4"},
      {R"({"transform": {"rotation": [[1, 0, 0], [0, 1, 0]]}})", "invalid length 2"},
      {R"({"version": 1, "imageName": "a"})", "missing field `status`"},
  });
  check_record<PreparedCapture>({
      {R"({"id": "a", "identity": "b", "projection": "auto", "names": [], "originals": []})",
       R"({"id": "a", "identity": "b", "cameraIds": [], "cameraAssignment": null,
           "projection": "auto", "names": [], "originals": [], "video": null,
           "imageSequence": null, "dimensions": [], "frames": null, "panoramaRecords": [],
           "adopted": 0, "bridgeFrames": []})"},
      {R"(["a", "b", null, [], null, "auto", [], [], null, null, [], null])", "invalid length 12"},
      {R"({"dimensions": [[1920, 1080, 3]]})", "invalid length"},
  });
  check_record<CaptureAdoption>({
      {R"(["a", 1, 2, 3, true])",
       R"({"sourceId": "a", "plannedFrames": 1, "preparedFrames": 2, "registeredFrames": 3,
           "adopted": true})"},
  });
  check_record<InputCheckpoint>({
      {R"({"version": 1, "request": {"mode": "materials", "items": []}, "telemetry": {},
           "temporaryPngFocalRecords": []})",
       R"({"version": 1, "request": {"mode": "materials", "items": []}, "sources": [],
           "prepared": false, "bridgeUsed": false, "telemetry": {}, "expandedMatching": false,
           "importedReconstruction": false, "reshootEligible": false, "unused": [],
           "referenceImage": null, "initShDegree": null, "temporaryPngFocalRecords": []})"},
      {R"({"version": 1})", "missing field `request`"},
      {R"({"sources": null})", "invalid type"},
  });
}

TEST(StateRecords, Reshoots) {
  check_record<ReshootOptions>({
      {R"({"condition": "good", "cameraRelation": null, "allowFallback": true,
           "sourceIdentity": "a", "inputIdentity": "b", "projection": "auto"})",
       R"({"condition": "good", "allowFallback": true, "sourceIdentity": "a",
           "inputIdentity": "b", "projection": "auto", "imageMatchingStrategy": "exhaustive"})"},
      {R"({"allowFallbacks": true})", "unknown field `allowFallbacks`"},
  });
  check_record<ReshootState>({
      {R"([null, null, true, false, false, false, false])",
       R"({"sourceSnapshotComplete": true, "supplementalFramesComplete": false,
           "supplementalFeaturesComplete": false, "incrementalMatchingComplete": false,
           "incrementalReconstructionComplete": false, "sourceImageCount": 0,
           "reshootFrameCount": 0, "maskCount": 0, "hasAlpha": false,
           "registeredReshootCount": 0, "snapshotV3Ready": false})"},
      {R"({"recipe": {"version": 2}})", "missing field `options`"},
      {R"({"recipe": {"reconstructionFallbacks": 256}})", "integer out of range"},
      {R"({"connectionProof": [1, "a", "b", 2]})", "invalid length 4"},
  });
}

TEST(SourceAdoptions, TellWhichSourcesAreInTheModel) {
  const auto adoptions = build_source_adoption({{.id = std::string(kBaseProjectId)},
                                                {.id = "a", .names = {"1", "2"}, .adopted = 1},
                                                {.id = "b", .names = {"3"}}});
  ASSERT_EQ(adoptions.size(), 2u);
  EXPECT_EQ(adoptions[0], (CaptureAdoption{"a", 2, 2, 1, true, std::nullopt}));
  EXPECT_EQ(adoptions[1],
            (CaptureAdoption{"b", 1, 1, 0, false, "not_connected_to_selected_model"}));
}

}  // namespace
}  // namespace torvane::pipeline
