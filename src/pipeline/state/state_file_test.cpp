#include "pipeline/state/state_file.h"

#include "base/failure_name.h"
#include "json/record_cases.h"

namespace torvane::pipeline {
namespace {

constexpr std::string_view kSmallest = R"({
  "stage": "created", "preset": "fast", "featuresComplete": false, "matchingComplete": false,
  "reconstructionComplete": false, "brushComplete": false})";

constexpr std::string_view kSmallestWritten =
    R"({"artifactManifests":{"version":0,"entries":{}},"imageMatchingStrategy":"exhaustive",)"
    R"("videoProjection":"perspective","configuration":null,"stage":"created","preset":"fast",)"
    R"("video":null,"inputType":"video","imageSequence":null,"frames":null,)"
    R"("plannerEnabled":false,"bridgeBackfill":{"status":"notEvaluated","plan":null,)"
    R"("initialModel":null,"selectedModel":null,"finalRegisteredImages":null,)"
    R"("finalPoints3d":null,"durationMs":null},"brushTraining":{"oomRetryUsed":false,)"
    R"("oomRetryStarted":false},"featuresComplete":false,"matchingComplete":false,)"
    R"("reconstructionComplete":false,"brushComplete":false,"reshoot":null})";

// Every member that a project's state can have, in the written order. The records below `inputs`
// and `reshoot` are full too, so that nothing of them can get lost.
constexpr std::string_view kFull = R"({
  "gpuSelection": {"localDeviceId": "gpu-1", "deviceKind": "discreteGpu",
    "selectionConfidence": "ordered"},
  "resolvedHardware": {
    "selection": {"localDeviceId": "gpu-1", "deviceKind": "discreteGpu",
      "selectionConfidence": "ordered"},
    "deviceName": "X", "deviceVendor": "NVIDIA", "brushDevice": "0", "brushTotalMemoryMb": 8192,
    "colmapBackend": "gpu", "colmapGpuIndex": 0, "baBackend": "ceres", "deviceSummary": "X",
    "selectionConfidence": "ordered"},
  "ordinaryImagePreparationVersion": 1, "cameraGroupingPolicyVersion": 2, "baPolicyVersion": 0,
  "creation": {
    "intent": {
      "ordinaryImagePreparationVersion": 1, "cameraGroupingPolicyVersion": 2,
      "baPolicyVersion": 1, "brushExecutionOptions": {"version": 1, "alpha": "masked"},
      "intentId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
      "projectId": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f",
      "taskId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
      "creatingRunId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
      "projectPath": "/p/project-1", "requestIdentity": "{}"},
    "ready": true},
  "validatedOutput": {"finalPly": "/p/final.ply", "fileSize": 1, "splatCount": 2,
    "inputImages": 3, "registeredImages": 3, "registeredRatio": 1.0, "points3d": 4},
  "artifactManifests": {"version": 2, "entries": {"features": {
    "attemptId": "run", "upstreamIdentity": "a", "expectedCount": 1, "semanticIdentity": "b",
    "artifactIdentity": "c", "files": [{"relativePath": "work/database.db",
      "fileType": "regularFile", "fileSize": 1, "modifiedNanos": 1740835353250000000,
      "sha256": "d"}]}}},
  "inputs": {
    "version": 1, "cameraGroupingPolicyVersion": 2, "ordinaryImagePreparationVersion": 1,
    "request": {"mode": "materials", "items": [{
      "id": "a", "source": {"kind": "images", "paths": ["/a.jpg", "/家/b.jpg"]}, "identity": "i",
      "projection": "perspective", "imageMatchingStrategy": "sequential",
      "cameraRelation": "same", "confirmedSmallImages": true, "confirmedImageOrder": true,
      "frameRemovalFps": 2.5}]},
    "executionPlan": {
      "version": 1, "sourceHasErp": true,
      "sourceModel": {"relativePath": "work/sparse", "sha256": "a", "coordinateFrameId": "b",
        "hasErp": true, "fixedImages": [1], "fixedCameras": [2]},
      "reconstruction": {"kind": "incremental", "seed_model": {
        "relativePath": "work/sparse", "sha256": "a", "coordinateFrameId": "b", "hasErp": false,
        "fixedImages": [], "fixedCameras": []}},
      "trainingSeed": {"kind": "gaussianSnapshot", "relative_path": "a.ply", "sha256": "c",
        "coordinate_frame_id": "source-colmap"},
      "matching": "reshootCrossSource",
      "bridge": {"enabled": true, "newVideoSourcesOnly": true, "maxJointRounds": 2},
      "success": {"requireAnyNewSource": true, "allowPartialNewSources": true},
      "fallback": {"allowAlgorithmFallback": true, "reconstructionFallbacksUsed": 1,
        "trainingFallbacksUsed": 1}},
    "sources": [{
      "id": "a", "identity": "i", "ordinaryImagePreparationVersion": 1, "cameraIds": [1],
      "cameraAssignment": {"version": 1, "reusedCameraId": 4}, "projection": "perspective",
      "names": ["1.jpg"], "originals": ["/a.jpg"],
      "video": {"duration": 10.0, "width": 1920, "height": 1080, "fps": 29.97,
        "totalFrames": 300, "codec": "h264", "rotation": -90, "pixelFormat": "yuv420p",
        "hasAlpha": true},
      "imageSequence": {"imageCount": 1, "width": 4, "height": 3, "hasAlpha": true,
        "requiresLargeSequenceConfirmation": true},
      "dimensions": [[1920, 1080]], "workingDimensions": [960, 540],
      "frames": {"retentionRatio": 0.1, "samplingFps": 3.0, "estimatedFrames": 9,
        "extractedFrames": 8, "imageFormat": "png", "maskCount": 8, "hasAlpha": true,
        "colmapInputVersion": 1, "initialExtractedFrames": 8,
        "selectedFrames": [{"sourceFrameIndex": 5, "timestampSeconds": 1.0}],
        "candidateFrames": [{"sourceFrameIndex": 6, "timestampSeconds": 1.2}],
        "bridgeSourceFrames": 90, "rescueMaxFrames": 12, "minimumFrameOverrideApplied": true},
      "panoramaRecords": [{"preparedName": "a.jpg", "batchId": "b", "sourceName": "a.mp4",
        "sourceSha256": "c", "orientation": 1, "sourceIndex": 3, "timestampSeconds": 0.5,
        "pts": -12}],
      "adopted": 1, "bridgeFrames": [{"sourceFrameIndex": 7, "timestampSeconds": 1.4}]}],
    "recoverySources": [{
      "id": "b", "identity": "i", "cameraIds": [], "cameraAssignment": null,
      "projection": "equirectangular", "names": [], "originals": [], "video": null,
      "imageSequence": null, "dimensions": [], "frames": null, "panoramaRecords": [],
      "adopted": 0, "bridgeFrames": []}],
    "prepared": true, "bridgeUsed": true,
    "telemetry": {
      "gpuVendor": "nvidia", "sourceId": "a", "sourceIdentity": "i",
      "framePlan": {"sourceWidth": 1920, "sourceHeight": 1080, "sourceItemCount": 300,
        "configuredTargetFps": 3.0, "configuredCandidateFps": 6.0, "effectiveTargetFps": 2.9,
        "effectiveCandidateFps": null, "initialSelectedCount": 9, "candidateCount": 18,
        "minimumFrameOverrideApplied": true, "minimumFrameTargetUnreachable": true},
      "initialReconstruction": {"inputImages": 9, "registeredImages": 8, "points3d": 700,
        "backend": "gpu", "allowTwoViewTracks": true},
      "bridge": {"status": "completed", "triggerRatio": 0.9, "availableBudget": 3,
        "requestedFrames": 2, "addedFrames": 1, "internalBridgeCount": 1,
        "edgeExtensionCount": 1, "durationMs": 5, "initialInputImages": 9,
        "initialRegisteredImages": 8, "initialPoints3d": 700, "finalInputImages": 10,
        "finalRegisteredImages": 10, "finalPoints3d": 800, "adopted": true}},
    "expandedMatching": true, "importedReconstruction": true, "reshootEligible": true,
    "unused": ["c"],
    "sourceAdoption": [{"sourceId": "a", "plannedFrames": 9, "preparedFrames": 9,
      "registeredFrames": 8, "adopted": false, "omittedReason": "r"}],
    "gpsAssistance": {"detectedSourceIds": ["a"], "status": "complete"},
    "referenceImage": "1.jpg", "initShDegree": 3,
    "temporaryPngFocalRecords": [{"sourceId": "a", "groupIndex": 0,
      "checkpoint": {"version": 1, "imageName": "a.png", "sha256": "b", "width": 4000,
        "height": 3000, "cameraParams": [3000.5, 2000.0, 1500.0, 0.0]},
      "rawFocalLength": "24/1", "rawXResolution": "3", "unit": 2}],
    "temporaryPngFocalPendingRecords": []},
  "generationPolicy": {"version": 7, "autoRetryEnabled": false, "frameSamplingRatio": null,
    "frameSamplingFps": 2.0},
  "retryCachePending": ["a"], "databaseRecoveryPending": "b", "actualTransparency": false,
  "gps": {
    "version": 1, "status": "complete", "fingerprint": "f",
    "transform": {"rotation": [[1.0, 0.0, 0.0], [0.0, 1.0, 0.0], [0.0, 0.0, 1.0]], "scale": 2.0,
      "translation": [0.1, -0.0, 1e-7]},
    "outputIdentity": "o", "inputIdentity": "i", "manifestIdentity": "m",
    "referenceValid": true, "databaseRecoveryVisualOnly": true},
  "imageMatchingStrategy": "sequential",
  "temporaryPngFocal": {"version": 1, "imageName": "a.png", "sha256": "b", "width": 4000,
    "height": 3000, "cameraParams": []},
  "videoProjection": "equirectangular",
  "panorama": {"version": 1, "sourceSha256": "a", "sfmWidth": 4096, "sfmHeight": 2048,
    "faceSize": 1024, "fieldOfViewDegrees": 92.0,
    "imageSources": [{"source_image_index": 0, "source_name": "a.jpg", "source_sha256": "b",
      "orientation": 6, "prepared_name": "1.jpg",
      "original": {"path": "/home/a.jpg", "size": 9, "modified_nanos": "1740835353250000000"}}]},
  "configuration": {"schemaVersion": 1, "_comment": ["z", null], "a": 1e300},
  "stage": "trainingSplats", "preset": "high",
  "video": {"duration": 10.0, "width": 1920, "height": 1080, "fps": 29.97, "totalFrames": 300,
    "codec": "h264", "rotation": 0, "pixelFormat": "", "hasAlpha": false},
  "inputType": "images",
  "imageSequence": {"imageCount": 1, "width": 4, "height": 3, "hasAlpha": false,
    "requiresLargeSequenceConfirmation": false},
  "frames": {"retentionRatio": 0.1, "samplingFps": 3.0, "estimatedFrames": 9,
    "extractedFrames": null, "imageFormat": null, "maskCount": null, "hasAlpha": false,
    "initialExtractedFrames": 0, "selectedFrames": [], "candidateFrames": [],
    "rescueMaxFrames": 0, "minimumFrameOverrideApplied": false},
  "plannerEnabled": true, "resolutionPolicyVersion": 0,
  "resolutionPlan": {"policyVersion": 1, "workingWidth": 1920, "workingHeight": 1080,
    "sfmMaxImageSize": 1920, "brushInitialMaxResolution": 1600,
    "brushInitialProfile": "highStandard"},
  "bridgeBackfill": {
    "status": "completed",
    "plan": {"initialRegisteredImages": 8, "initialInputImages": 9,
      "initialRegistrationRatio": 0.8888888888888888, "availableBudget": 3,
      "selectedFrameIndices": [6], "internalGapCount": 1, "internalBridgeCount": 1,
      "edgeExtensionCount": 0,
      "selectionTrace": [{"gapStartFrameIndex": 5, "gapEndFrameIndex": 7,
        "selectedFrameIndex": 6, "edgeExtension": false}]},
    "initialModel": "a", "selectedModel": "b", "finalRegisteredImages": 10,
    "finalPoints3d": 800, "durationMs": 5},
  "brushTraining": {"executionOptions": {"version": 1, "alpha": "transparent"},
    "datasetIdentity": "d", "oomRetryUsed": true, "oomRetryStarted": false,
    "oomRetrySourceCount": 18446744073709551615},
  "featuresComplete": true, "matchingComplete": true, "reconstructionComplete": true,
  "brushComplete": true,
  "reshoot": {
    "connectionProof": {"version": 1, "sourceIdentity": "a", "reconstructionIdentity": "b",
      "oldRegistered": 8, "newRegistered": 2, "candidateSha256": "c"},
    "recipe": {
      "version": 2, "normalParametersVersion": 1,
      "cameraAssignment": {"version": 1, "reusedCameraId": null},
      "options": {"condition": "appearance", "cameraRelation": "different",
        "allowFallback": true, "sourceIdentity": "a", "inputIdentity": "b",
        "projection": "perspective", "imageMatchingStrategy": "sequential"},
      "initial": {"reconstruction": "incremental", "training": "warm"},
      "actual": {"reconstruction": "full", "training": "cold"}, "batchId": "r",
      "reconstructionFallbacks": 1, "trainingFallbacks": 1, "expandedMatching": true,
      "sourceNames": ["a"], "newNames": ["b"],
      "warmParameters": {"growthStart": 1, "shDegree": 3, "lrMean": 4e-5, "lrMeanEnd": 4e-7,
        "lrCoeffsDc": 0.002, "lrOpac": 0.012, "lrScale": 0.007, "lrRotation": 0.002,
        "meanNoiseWeight": 50.1},
      "initSha256": "d", "initGeoreference": "e", "storedInputIdentity": "f",
      "panoramaFrames": [{"preparedName": "a.jpg", "batchId": "b", "sourceName": "a.mp4",
        "sourceSha256": "c", "orientation": null, "sourceIndex": 3, "timestampSeconds": null,
        "pts": null}]},
    "sourceSnapshotComplete": true, "supplementalFramesComplete": true,
    "supplementalFeaturesComplete": true, "incrementalMatchingComplete": true,
    "incrementalReconstructionComplete": true, "sourceImageCount": 8, "reshootFrameCount": 2,
    "maskCount": 2, "hasAlpha": true, "colmapInputVersion": 1, "registeredReshootCount": 2,
    "snapshotV3Identity": "g", "snapshotV3Ready": true}})";

TEST(PipelineStateFile, Table) {
  json::check_record<PipelineStateFile>({
      {kSmallest, kSmallestWritten},
      {kFull, kFull},
      {"{}", "missing field `stage`"},
      {R"({"stage": "created", "preset": "fast"})", "missing field `featuresComplete`"},
      {R"({"stage": "created", "stage": "created"})", "duplicate field `stage`"},
      {R"({"stage": "training"})",
       "unknown variant `training`, expected one of `created`, `probingVideo`, `planningFrames`, "
       "`extractingFrames`, `extractingFeatures`, `matching`, `reconstructing`, "
       "`validatingReconstruction`, `trainingSplats`, `exporting`, `completed`, `failed`, "
       "`cancelled`"},
      {R"({"baPolicyVersion": -1})", "invalid type"},
      {R"({"baPolicyVersion": 4294967296})", "integer out of range"},
      {R"({"baPolicyVersion": 2.5})", "invalid type"},
      {R"({"plannerEnabled": null})", "invalid type"},
      {R"({"retryCachePending": null})", "invalid type"},
      {R"({"artifactManifests": null})", "invalid type"},
  });
  EXPECT_EQ(json::read_and_written<PipelineStateFile>(kSmallest), kSmallestWritten);
}

// The members by position: `reshoot` alone may be left off.
TEST(PipelineStateFile, ArrayForm) {
  const auto document = *json::read<json::Value>(kFull);
  std::string members;
  for (const auto& [key, value] : *document.object())
    members += (members.empty() ? "" : ",") + *json::compact_text(value);
  EXPECT_EQ(json::read_and_written<PipelineStateFile>("[" + members + "]"),
            json::read_and_written<json::Value>(kFull));

  const std::string without_reshoot = members.substr(0, members.find(R"(,{"connectionProof")"));
  EXPECT_TRUE(json::read<PipelineStateFile>("[" + without_reshoot + "]"));
  EXPECT_FALSE(json::read<PipelineStateFile>(
      "[" + without_reshoot.substr(0, without_reshoot.rfind(',')) + "]"));
  EXPECT_FALSE(json::read<PipelineStateFile>("[" + members + ",null]"));
}

TEST(PipelineStateFile, OfALaterVersionIsKnown) {
  EXPECT_TRUE(check_versions({}));
  const std::function<void(PipelineStateFile&)> changes[] = {
      [](auto& it) { it.ordinary_image_preparation_version = 2; },
      [](auto& it) { it.camera_grouping_policy_version = 3; },
      [](auto& it) { it.ba_policy_version = 2; },
      [](auto& it) { it.generation_policy.emplace().version = 8; },
      [](auto& it) { it.brush_training.execution_options.emplace().version = 2; },
      [](auto& it) { it.reshoot.emplace().recipe.emplace().version = 3; },
      [](auto& it) { it.reshoot.emplace().recipe.emplace().normal_parameters_version = 2; }};
  for (const auto& change : changes) {
    PipelineStateFile later;
    change(later);
    const auto checked = check_versions(later);
    EXPECT_TRUE(!checked && is_named(checked.error(), FailureName::kOtherVersion))
        << &change - changes;
  }
}

TEST(PipelineStateFile, WhatWasSavedIsSavedAgainAsTheSameBytes) {
  for (std::string_view document : {kSmallest, kFull}) {
    const std::string text = *json::pretty_text(*json::read<PipelineStateFile>(document));
    EXPECT_EQ(*json::pretty_text(*json::read<PipelineStateFile>(text)), text);
  }
  const std::string text = *json::pretty_text(PipelineStateFile{});
  EXPECT_THAT(text, testing::StartsWith("{\n  \"artifactManifests\": {\n    \"version\": 0,\n"
                                        "    \"entries\": {}\n  },\n"));
  EXPECT_THAT(text, testing::EndsWith("\n  \"reshoot\": null\n}"));
}

}  // namespace
}  // namespace torvane::pipeline
