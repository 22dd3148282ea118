#include "activity/event.h"
#include "activity/registered_log.h"
#include "json/record_cases.h"

namespace torvane::activity {
namespace {

using json::check_record;

TEST(ActivityRecords, Events) {
  const std::string smallest =
      R"({"sequence":1,"timestamp":"2024-05-01T08:00:00+08:00","kind":"stage","level":"info",)"
      R"("stage":"matching","progress":60,"indeterminate":false,"message":"a","elapsedMs":0)";
  const std::string full =
      R"({"operation":{"sourceId":"s","id":3,"attempt":1},)"
      R"("taskId":"0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",)"
      R"("runId":"5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f","revision":2,"sequence":9,)"
      R"("timestamp":"2024-05-01T08:00:00.250100Z","kind":"runtime","level":"warning",)"
      R"("stage":"trainingSplats","substage":"train","engine":"brush","progress":0.1,)"
      R"("stageProgress":12.5,"indeterminate":true,"message":"正在训练","current":5,"total":10,)"
      R"("unit":"steps","elapsedMs":18446744073709551615,"acceleration":{"backend":"cpu",)"
      R"("detectionState":"unavailable","reasonCode":"noNvidiaGpu","reason":"r","device":null,)"
      R"("requirements":{"minimumDriverVersion":"580.00","minimumComputeCapability":"7.5"},)"
      R"("detectedNvidiaDeviceCount":0},"runtime":{"processId":7,"phase":"training",)"
      R"("updatedAt":"2024-05-01T08:00:00Z","lastOutputAgeMs":3,"training":{"iteration":5,)"
      R"("total":30000,"startIter":0,"lod":1,"stepsPerSecond":60.0,"remainingSeconds":null,)"
      R"("splatCount":9,"psnr":null,"ssim":0.9},"device":"d","backend":"Vulkan",)"
      R"("config":{"a":"1","b":"2"},"resources":null}})";
  check_record<PipelineEvent>({
      {smallest + "}",
       R"({"taskId":null,"runId":null,"revision":0,"sequence":1,)"
       R"("timestamp":"2024-05-01T00:00:00Z","kind":"stage","level":"info","stage":"matching",)"
       R"("engine":null,"progress":60.0,"stageProgress":null,"indeterminate":false,)"
       R"("message":"a","current":null,"total":null,"unit":null,"elapsedMs":0,)"
       R"("acceleration":null})"},
      {full, full},
      {smallest + R"(,"operation":{"id":1}})", "missing field `attempt`"},
      {smallest + R"(,"operation":{"id":1,"attempt":4294967296}})", "integer out of range"},
      {smallest + R"(,"level":"Info"})", "duplicate field `level`"},
      {smallest + R"(,"engine":"Brush"})", "unknown variant `Brush`, expected one of `system`"},
  });
}

TEST(ActivityRecords, AnEventCanAlwaysBeWrittenAndReadAgain) {
  const auto text = json::compact_text(PipelineEvent{.progress = NAN, .stage_progress = NAN});
  ASSERT_TRUE(text);
  EXPECT_TRUE(json::read<PipelineEvent>(*text));
}

TEST(ActivityRecords, RuntimeSnapshots) {
  const std::string smallest =
      R"({"processId":0,"phase":"","updatedAt":"2024-05-01T00:00:00Z","lastOutputAgeMs":0)";
  check_record<RuntimeSnapshot>({
      {smallest + R"(,"config":{},"x":[]})",
       smallest + R"(,"training":null,"device":null,"backend":null,"config":{},"resources":null})"},
      {smallest + "}", "missing field `config`"},
      {smallest + R"(,"config":null})", "invalid type"},
      {smallest + R"(,"config":{},"training":{"startIter":1}})", "missing field `lod`"},
  });
}

TEST(ActivityRecords, RegisteredLogs) {
  const std::string plain =
      R"({"source":"colmap","path":"/p/logs/colmap.log","root":"/p/logs","file_id":"1:0:2",)"
      R"("start":5,"end":null)";
  const std::string journal = plain + R"(,"activity":true,"activity_complete":true})";
  check_record<RegisteredLog>({
      {plain + R"(,"activity":false})", plain + "}"},
      {journal, journal},
      {R"({"source":"a","path":"/a","root":"/","file_id":""})", "missing field `start`"},
  });
}

}  // namespace
}  // namespace torvane::activity
