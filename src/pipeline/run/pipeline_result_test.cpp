#include "pipeline/run/pipeline_result.h"

#include "json/record_cases.h"

namespace torvane::pipeline {
namespace {

using json::check_record;

TEST(PipelineResults, AreRecords) {
  constexpr std::string_view result = R"({
    "projectId": "a", "projectPath": "/p", "finalPly": "/p/final.ply", "fileSize": 1,
    "splatCount": 18446744073709551615, "inputImages": 0, "registeredImages": 0,
    "registeredRatio": 1.0, "points3d": 3, "durationMs": 4,
    "completedAt": "2024-05-01T10:00:00Z", "warning": null, "logsDirectory": "/p/logs"})";
  check_record<PipelineResult>(
      {{result, result},
       {R"(["a", "/p", "/p/final.ply", 1, 2, 0, 0, 0, 3, 4, "2024-05-01T10:00:00Z", null])",
        "invalid length 12"}});
  // A result that was written can always be read.
  const auto value = *json::to_value(PipelineResult{.registered_ratio = NAN});
  EXPECT_EQ(json::from_value<PipelineResult>(value)->registered_ratio, 0);
}

}  // namespace
}  // namespace torvane::pipeline
