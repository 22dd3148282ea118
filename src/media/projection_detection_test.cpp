#include "media/projection_detection.h"

#include "json/record_cases.h"

namespace torvane::media {
namespace {

TEST(ProjectionDetection, KeepsItsPreviewAsBytes) {
  const std::string text =
      R"({"sourceIdentity":"","unsupported":false,"confirmedErp":false,"requiresChoice":true,"supportedErp":true,"reason":"","previewJpeg":[255,216]})";
  std::string too_large = text;
  too_large.replace(too_large.find("255"), 3, "256");
  json::check_record<ProjectionDetection>({{text, text}, {too_large, "integer out of range"}});
}

TEST(ProjectionChoice, IsSettledByMetadataAndUser) {
  using enum VideoProjection;
  const ProjectionDetection photos{}, proven{.confirmed_erp = true, .supported_erp = true},
      only_shape{.requires_choice = true, .supported_erp = true},
      two_sizes{.requires_choice = true}, other_file{.needs_mp4 = true, .reason = "MP4"};
  constexpr const char* kUnsupported =
      "不支持此图片集的全景格式。请使用同尺寸、已拼接、单目、完整 360°×180° 的 2:1 ERP 图片。";

  const struct {
    VideoProjection choice;
    const ProjectionDetection& detection;
    std::variant<VideoProjection, std::string> expected;
  } cases[] = {
      {kAuto, photos, kPerspective},
      {kAuto, proven, kEquirectangular},
      {kAuto, only_shape, "CONFIRMATION_REQUIRED"},
      {kPerspective, photos, kPerspective},
      {kPerspective, only_shape, kPerspective},
      {kPerspective, proven, "INPUT_CHANGED"},
      {kEquirectangular, only_shape, kEquirectangular},
      {kEquirectangular, proven, kEquirectangular},
      {kEquirectangular, two_sizes, kUnsupported},
      {kEquirectangular, photos, kUnsupported},
      {kEquirectangular, other_file, "MP4"},
      {kAuto, other_file, kPerspective},
  };
  for (const auto& [choice, detection, expected] : cases) {
    const auto result = resolve_input_projection_choice(choice, detection);
    const auto got = result ? decltype(expected)(*result) : result.error().detail();
    EXPECT_EQ(got, expected) << name_of(choice) << " " << *json::compact_text(detection);
  }
}

}  // namespace
}  // namespace torvane::media
