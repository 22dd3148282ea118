#include "tasks/requests/request_parameters.h"

#include "json/json.h"

namespace torvane::tasks {
namespace {

std::string normal(std::string_view request) {
  RequestParameters parameters;
  if (!request.empty()) parameters = *json::read<json::Value>(request);
  const auto result = normalize_request_generation_policy(parameters);
  return result ? *json::compact_text(*result) : result.error().text();
}

std::string policy(bool retry, std::string_view ratio = "null", std::string_view fps = "null") {
  return fmt::format(R"("generationPolicy":{{"autoRetryEnabled":{},"frameSamplingFps":{},)"
                     R"("frameSamplingRatio":{},"version":7}})",
                     retry, fps, ratio);
}

TEST(RequestParameters, HaveOneForm) {
  EXPECT_EQ(normal(""), "{" + policy(true) + "}");
  EXPECT_EQ(normal(R"({"a":1,"generationPolicy":null,"reshootOptions":{"allowFallback":false}})"),
            R"({"a":1,)" + policy(false) + R"(,"reshootOptions":{"allowFallback":false}})");
  EXPECT_EQ(normal(R"({"reshootOptions":{"allowFallback":"false"}})"),
            R"({"reshootOptions":{"allowFallback":true},)" + policy(true) + "}");
  EXPECT_EQ(normal(R"({"reshootOptions":{},"generationPolicy":{"autoRetryEnabled":false}})"),
            R"({"reshootOptions":{"allowFallback":false},)" + policy(false) + "}");
  EXPECT_EQ(normal(R"({"reshootOptions":null})"), "{" + policy(true) + "}");
  EXPECT_EQ(normal(R"({"generationPolicy":{"version":1,"frameSamplingRatio":0.001}})"),
            "{" + policy(true, "0.001") + "}");

  EXPECT_EQ(normal("[]"), "INVALID_ARGUMENT: Invalid generation parameters");
  EXPECT_EQ(normal(R"({"generationPolicy":{"version":8}})"),
            "INVALID_ARGUMENT: Invalid generation policy");
  EXPECT_THAT(normal(R"({"generationPolicy":{"fps":8}})"),
              testing::StartsWith("INVALID_DATA: unknown field `fps`"));
}

TEST(RequestParameters, TakeAndLoseMembers) {
  RequestParameters request;
  EXPECT_TRUE(set_request_camera_grouping_version(request, std::nullopt));
  EXPECT_FALSE(request);
  EXPECT_TRUE(set_request_camera_grouping_version(request, 2));
  EXPECT_TRUE(set_request_image_preparation_version(request, 1));
  EXPECT_EQ(*json::compact_text(*request),
            R"({"cameraGroupingPolicyVersion":2,"ordinaryImagePreparationVersion":1})");
  EXPECT_EQ(*strip_policy_versions(request), json::Value(json::Object()));
  EXPECT_TRUE(set_request_image_preparation_version(request, std::nullopt));
  EXPECT_EQ(*json::compact_text(*request), R"({"cameraGroupingPolicyVersion":2})");

  request = json::Value("text");
  EXPECT_EQ(set_request_camera_grouping_version(request, 2).error().text(),
            "INVALID_DATA: Invalid saved generation parameters");
  EXPECT_EQ(*request, json::Value("text"));
}

}  // namespace
}  // namespace torvane::tasks
