#include "engines/brush_execution.h"

#include "json/record_cases.h"

namespace torvane::engines {
namespace {

using json::check_record;

const std::string kResolved =
    R"({"profile":"highEmergency","detectedTotalMemoryMb":null,"configuredMaxSplats":null,)"
    R"("preset":{"totalSteps":4294967296,"maxResolution":1600,"refineEvery":200}})";

TEST(BrushExecution, Options) {
  check_record<BrushExecutionOptions>({
      {R"({"alpha":"masked","version":2})", R"({"version":2,"alpha":"masked"})"},
      {R"({"alpha":"transparent"})", "missing field `version`"},
      {"[1]", "invalid length 1"},
  });
}

TEST(BrushExecution, Checkpoints) {
  const std::string full =
      R"({"executionOptions":{"version":1,"alpha":"runtimeDefault"},"legacyDatasetIdentity":"a",)"
      R"("legacyInitializationSha256":"b","datasetIdentity":"c","fineSplatBudget":{"version":2,)"
      R"("coefficient":0.4,"registeredImages":1,"effectivePixels":2,"sparsePoints":3,)"
      R"("trackedPoints":4,"observations":5,"meanTrackLength":1.25,"requestedMaxSplats":6,)"
      R"("quality":"balanced","trainingMaxResolution":1600},"initialResolved":)" +
      kResolved + R"(,"resolved":)" + kResolved +
      R"(,"oomRetryUsed":true,"oomRetryStarted":true,"oomRetrySourceCount":0})";
  const std::string empty = R"({"oomRetryUsed":false,"oomRetryStarted":false})";
  check_record<BrushTrainingCheckpoint>({
      {full, full},
      {"{}", empty},
      {"[]", empty},
      {R"({"executionOptions":null})", empty},
      {R"({"oomRetryUsed":null})", "invalid type"},
      {"[null,null,null,null,null,null,null,false,false,null,null]", "invalid length"},
  });
}

TEST(BrushExecution, Snapshots) {
  const std::string started =
      R"({"operation":null,"processId":7,"startedAt":"2024-05-01T08:00:00Z","endedAt":null,)"
      R"("exitCode":null,"backend":null,"device":null,"config":{},"configuration":null})";
  const std::string full =
      R"({"operation":{"id":1,"attempt":0},"processId":7,"startedAt":"2024-05-01T08:00:00.500Z",)"
      R"("endedAt":"2024-05-01T08:00:01Z","exitCode":-1,"backend":"Vulkan","device":{"name":"X",)"
      R"("totalMemoryMb":8192,"driverVersion":"580.1"},"config":{"max_splats":"5","seed":"1"},)"
      R"("configuration":)" +
      kResolved + R"(,"deviceAmbiguous":true})";
  check_record<BrushExecutionSnapshot>({
      {R"({"processId":7,"startedAt":"2024-05-01T10:00:00+02:00","config":{}})", started},
      {R"([null,7,"2024-05-01T08:00:00Z",null,null,null,null,{}])", started},
      {full, full},
      {R"({"processId":7,"startedAt":"2024-05-01T10:00:00Z"})", "missing field `config`"},
      {R"({"processId":7,"startedAt":"yesterday","config":{}})", "invalid RFC 3339"},
  });
}

}  // namespace
}  // namespace torvane::engines
