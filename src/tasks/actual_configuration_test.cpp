#include "tasks/actual_configuration.h"

#include <gtest/gtest.h>

#include "json/json.h"

namespace torvane::tasks {
namespace {

TEST(ActualConfiguration, TellsWhatTheRunUsed) {
  struct Case {
    const char* state;
    const char* member;
    const char* value;
  };
  const Case cases[] = {
      {R"({"preset": "fast"})", "/quality", R"("fast")"},
      {"{}", "/quality", "null"},
      {"{}", "/frame_plan",
       R"({"sampling_fps":null,"estimated_frames":null,"extracted_frames":null,"mask_count":null})"},
      {R"({"frames": {"extractedFrames": 5}})", "/backfill/actual_frames", "5"},

      {R"({"brushTraining": {"oomRetryStarted": true}})", "/automatically_retried", "false"},
      {R"({"generationPolicy": {}, "brushTraining": {"oomRetryStarted": true}})",
       "/automatically_retried", "true"},
      {R"({"generationPolicy": {}, "reshoot": {"recipe": {"trainingFallbacks": 0}}})",
       "/automatically_retried", "false"},
      {R"({"generationPolicy": {}, "reshoot": {"recipe": {"trainingFallbacks": 2}}})",
       "/automatically_retried", "true"},

      {R"({"inputs": {"recoverySources": [], "sources": [1, {"id": "a", "originals": ["/a"],
           "bridgeFrames": [1, 2], "frames": {"selectedFrames": [], "maskCount": 1}}]}})",
       "/inputs", R"({"sources":[1,{"id":"a","frames":{"maskCount":1},"bridgeFrameCount":2}]})"},

      {R"({"inputs": {"sources": [{"adopted": 1, "projection": "perspective"},
                                  {"adopted": 0, "projection": "equirectangular"}]}})",
       "/input_projection", R"("perspective")"},
      {R"({"inputs": {"sources": [{"adopted": 1, "projection": "perspective"},
                                  {"adopted": 2, "projection": "equirectangular"}]}})",
       "/input_projection", "null"},
      {R"({"panorama": {}, "videoProjection": "perspective"})", "/input_projection",
       R"("equirectangular")"},
      {R"({"videoProjection": "auto"})", "/input_projection", "null"},

      {R"({"inputType": "video", "imageMatchingStrategy": "exhaustive"})",
       "/image_matching_strategy", R"("sequential")"},
      {R"({"inputType": "images"})", "/image_matching_strategy", R"("exhaustive")"},
  };
  for (const Case& c : cases) {
    const json::Value summary = summarize_state(*json::read<json::Value>(c.state));
    ASSERT_TRUE(summary.at(c.member)) << c.member;
    EXPECT_EQ(json::compact_text(*summary.at(c.member)), c.value) << c.state;
  }
}

}  // namespace
}  // namespace torvane::tasks
