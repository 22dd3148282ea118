#include "activity/event.h"
#include "activity/registered_log.h"
#include "json/record_cases.h"

namespace torvane::activity {
namespace {

using json::check_record;

TEST(ActivityRecords, Events) {
  constexpr std::string_view full = R"({
    "operation": {"sourceId": "s", "id": 3, "attempt": 1},
    "taskId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
    "runId": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f", "revision": 2, "sequence": 9,
    "timestamp": "2024-05-01T08:00:00.250100Z", "kind": "runtime", "level": "warning",
    "stage": "trainingSplats", "substage": "train", "engine": "brush", "progress": 0.1,
    "stageProgress": 12.5, "indeterminate": true, "message": "正在训练", "current": 5,
    "total": 10, "unit": "steps", "elapsedMs": 18446744073709551615,
    "acceleration": {"backend": "cpu", "detectionState": "unavailable",
      "reasonCode": "noNvidiaGpu", "reason": "r", "device": null,
      "requirements": {"minimumDriverVersion": "580.00", "minimumComputeCapability": "7.5"},
      "detectedNvidiaDeviceCount": 0},
    "runtime": {"processId": 7, "phase": "training", "updatedAt": "2024-05-01T08:00:00Z",
      "lastOutputAgeMs": 3,
      "training": {"iteration": 5, "total": 30000, "startIter": 0, "lod": 1,
        "stepsPerSecond": 60.0, "remainingSeconds": null, "splatCount": 9, "psnr": null,
        "ssim": 0.9},
      "device": "d", "backend": "Vulkan", "config": {"a": "1", "b": "2"}, "resources": null}})";
  check_record<PipelineEvent>({
      {R"({"sequence": 1, "timestamp": "2024-05-01T08:00:00+08:00", "kind": "stage",
           "level": "info", "stage": "matching", "progress": 60, "indeterminate": false,
           "message": "a", "elapsedMs": 0})",
       R"({"taskId": null, "runId": null, "revision": 0, "sequence": 1,
           "timestamp": "2024-05-01T00:00:00Z", "kind": "stage", "level": "info",
           "stage": "matching", "engine": null, "progress": 60.0, "stageProgress": null,
           "indeterminate": false, "message": "a", "current": null, "total": null, "unit": null,
           "elapsedMs": 0, "acceleration": null})"},
      {full, full},
      {"{}", "missing field `sequence`"},
      {R"({"operation": {"id": 1}})", "missing field `attempt`"},
      {R"({"operation": {"id": 1, "attempt": 4294967296}})", "integer out of range"},
      {R"({"level": "Info"})", "unknown variant `Info`, expected one of `info`, `warning`, `err"},
      {R"({"engine": "Brush"})", "unknown variant `Brush`, expected one of `system`, `ffmpeg`, "},
  });
}

TEST(ActivityRecords, AnEventCanAlwaysBeWrittenAndReadAgain) {
  const auto text = json::compact_text(PipelineEvent{.progress = NAN, .stage_progress = NAN});
  ASSERT_TRUE(text);
  EXPECT_TRUE(json::read<PipelineEvent>(*text));
}

TEST(ActivityRecords, RuntimeSnapshots) {
  check_record<RuntimeSnapshot>({
      {R"({"processId": 0, "phase": "", "updatedAt": "2024-05-01T00:00:00Z",
           "lastOutputAgeMs": 0, "config": {}, "x": []})",
       R"({"processId": 0, "phase": "", "updatedAt": "2024-05-01T00:00:00Z",
           "lastOutputAgeMs": 0, "training": null, "device": null, "backend": null, "config": {},
           "resources": null})"},
      {R"([0, "", "2024-05-01T00:00:00Z", 0])", "invalid length 4"},
      {R"({"config": null})", "invalid type"},
      {R"({"training": {"startIter": 1}})", "missing field `lod`"},
  });
}

TEST(ActivityRecords, RegisteredLogs) {
  constexpr std::string_view journal = R"({
    "source": "activity", "path": "/p/logs/activity.jsonl", "root": "/p/logs",
    "file_id": "1:0:2", "start": 0, "end": 9, "activity": true, "activity_complete": true})";
  check_record<RegisteredLog>({
      {journal, journal},
      {R"({"source": "a", "path": "/a", "root": "/", "file_id": "", "start": 5,
           "activity": false})",
       R"({"source": "a", "path": "/a", "root": "/", "file_id": "", "start": 5, "end": null})"},
      {R"({"source": "a", "path": "/a", "root": "/", "file_id": ""})", "missing field `start`"},
  });
}

}  // namespace
}  // namespace torvane::activity
