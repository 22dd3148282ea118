#include "engines/brush/execution.h"

#include "json/record_cases.h"

namespace torvane::engines {
namespace {

using json::check_record;

TEST(BrushExecution, Options) {
  check_record<BrushExecutionOptions>({
      {R"({"alpha": "masked", "version": 2})", R"({"version": 2, "alpha": "masked"})"},
      {R"({"alpha": "transparent"})", "missing field `version`"},
      {"[1]", "invalid length 1"},
  });
}

TEST(BrushExecution, Checkpoints) {
  constexpr std::string_view full = R"({
    "executionOptions": {"version": 1, "alpha": "runtimeDefault"}, "legacyDatasetIdentity": "a",
    "legacyInitializationSha256": "b", "datasetIdentity": "c",
    "fineSplatBudget": {"version": 2, "coefficient": 0.4, "registeredImages": 1,
      "effectivePixels": 2, "sparsePoints": 3, "trackedPoints": 4, "observations": 5,
      "meanTrackLength": 1.25, "requestedMaxSplats": 6, "quality": "balanced",
      "trainingMaxResolution": 1600},
    "initialResolved": {"profile": "highLarge", "detectedTotalMemoryMb": 8192,
      "configuredMaxSplats": 5,
      "preset": {"totalSteps": 4294967296, "maxResolution": 1600, "refineEvery": 200}},
    "resolved": {"profile": "highEmergency", "detectedTotalMemoryMb": null,
      "configuredMaxSplats": null,
      "preset": {"totalSteps": 30000, "maxResolution": 1600, "refineEvery": 200}},
    "oomRetryUsed": true, "oomRetryStarted": true, "oomRetrySourceCount": 0, "splatsInMemory": 4})";
  constexpr std::string_view empty = R"({"oomRetryUsed": false, "oomRetryStarted": false})";
  check_record<BrushTrainingCheckpoint>({
      {full, full},
      {"{}", empty},
      {"[]", empty},
      {R"({"executionOptions": null})", empty},
      {R"({"oomRetryUsed": null})", "invalid type"},
      {"[null, null, null, null, null, null, null, false, false, null, null, null]",
       "invalid length"},
  });
}

TEST(BrushExecution, Snapshots) {
  constexpr std::string_view full = R"({
    "operation": {"id": 1, "attempt": 0}, "processId": 7,
    "startedAt": "2024-05-01T08:00:00.500Z", "endedAt": "2024-05-01T08:00:01Z", "exitCode": -1,
    "backend": "Vulkan",
    "device": {"name": "X", "totalMemoryMb": 8192, "driverVersion": "580.1"},
    "config": {"max_splats": "5", "seed": "1"},
    "configuration": {"profile": "fast", "detectedTotalMemoryMb": null,
      "configuredMaxSplats": null,
      "preset": {"totalSteps": 30000, "maxResolution": 1600, "refineEvery": 200}},
    "deviceAmbiguous": true})";
  constexpr std::string_view started = R"({
    "operation": null, "processId": 7, "startedAt": "2024-05-01T08:00:00Z", "endedAt": null,
    "exitCode": null, "backend": null, "device": null, "config": {}, "configuration": null})";
  check_record<BrushExecutionSnapshot>({
      {full, full},
      {R"({"processId": 7, "startedAt": "2024-05-01T10:00:00+02:00", "config": {}})", started},
      {R"([null, 7, "2024-05-01T08:00:00Z", null, null, null, null, {}])", started},
      {R"({"processId": 7, "startedAt": "2024-05-01T10:00:00Z"})", "missing field `config`"},
      {R"({"startedAt": "yesterday"})", "invalid RFC 3339"},
  });
}

}  // namespace
}  // namespace torvane::engines
