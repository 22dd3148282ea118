#include "pipeline/reshoot/base_project/confirmation.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/base_project/capture_probe.h"
#include "pipeline/reshoot/base_project/same_camera.h"

namespace torvane::pipeline {
namespace {

namespace fixtures = media::fixtures;
using testing::HasSubstr;

class Confirmation : public testing::Test {
 protected:
  Confirmation() {
    setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1);
    project.emplace(folder);
    request.base_project_id = project->paths.id;
    const auto inspection = inspect_base_project(project->paths.id, {});
    EXPECT_TRUE(inspection) << inspection.error().text();
    request.options.source_identity = inspection->source_identity;
    project->write(folder / "new/1.jpg", fixtures::jpeg({48, 32}));
    project->write(folder / "new/2.jpg", fixtures::jpeg({48, 36}));
  }
  std::string refusal(const GenerationInputs& inputs) {
    const std::string before = project->files();
    if (const auto* captures = std::get_if<CaptureInputs>(&inputs.value))
      request.options.input_identity = compute_input_identity(captures->items[0].source).value();
    const auto confirmed = confirm_reshoot({}, request, inputs, run);
    EXPECT_EQ(project->files(), before);
    if (confirmed) return "";
    return confirmed.error().text() + ' ' + join(confirmed.error().facts().names, " ");
  }
  void write_panoramas() const {
    const auto metadata = fixtures::xmp_segment(fixtures::xmp(fixtures::full_panorama(64, 32)));
    for (const char* name : {"1.jpg", "2.jpg"})
      project->write(folder / "panoramas" / name, fixtures::jpeg({64, 32}, metadata));
  }
  GenerationInputs photos(const char* name) const {
    GenerationInputs inputs = single_input(folder / name);
    auto& capture = std::get<CaptureInputs>(inputs.value).items[0];
    capture.camera_relation = CameraRelation::kSame;
    return inputs;
  }

  const platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
  std::optional<TestSource> project;
  ReshootRequest request;
  process::RunContext run;
};

TEST_F(Confirmation, NewPhotosCanBeAdded) { EXPECT_EQ(refusal(photos("new")), ""); }

TEST_F(Confirmation, ACaptureIsShownBeforeItIsAdded) {
  ReshootProbeRequest shown{.base_project_id = project->paths.id,
                            .path = folder / "new",
                            .input_type = ReshootInputType::kImages};
  const auto probe = analyze_reshoot_materials({}, shown, run);
  ASSERT_FALSE(probe) << "of two shapes";
  project->write(folder / "new/2.jpg", fixtures::jpeg({32, 48}));
  const auto fitting = analyze_reshoot_materials({}, shown, run);
  ASSERT_TRUE(fitting) << fitting.error().text();
  EXPECT_TRUE(fitting->compatible);
  EXPECT_EQ(fitting->estimated_frames, 2u);
  EXPECT_GT(fitting->estimate.estimated_ms, 0u);
  write_panoramas();
  shown.path = folder / "panoramas";
  EXPECT_FALSE(analyze_reshoot_materials({}, shown, run)->compatible);
}

TEST_F(Confirmation, AVideoIsShownInTheSizeInWhichItsFramesAreTaken) {
  const Path ffprobe = folder / "ffprobe";
  project->write(ffprobe, R"(#!/bin/sh
echo '{"streams":[{"width":3840,"height":2160,"avg_frame_rate":"25/1"}],"format":{"duration":"4"}}')");
  std::filesystem::permissions(ffprobe, std::filesystem::perms::owner_all);
  project->write(folder / "walk.mp4", "a video");
  const auto probe = analyze_reshoot_materials(
      {.ffprobe = ffprobe}, {.base_project_id = project->paths.id, .path = folder / "walk.mp4"},
      run);
  ASSERT_TRUE(probe) << probe.error().text();
  EXPECT_EQ(probe->prepared_width, 1920u);
  EXPECT_EQ(probe->prepared_height, 1080u);
}

TEST_F(Confirmation, TheFirstWayTakesCapturesOfTheSameCameraAlone) {
  const auto seen = check_reshoot_eligibility(project->paths.id, {});
  ASSERT_TRUE(seen) << seen.error().text();
  EXPECT_EQ(seen->source_identity, "");
  EXPECT_FALSE(seen->warm_available);
  EXPECT_EQ(seen->source_image_count, 2u);

  const Path ffprobe = folder / "ffprobe";
  const auto probe = [&](int width, int height, int rotation) {
    project->write(ffprobe, fmt::format(R"(#!/bin/sh
echo '{{"streams":[{{"width":{},"height":{},"avg_frame_rate":"25/1","side_data_list":[{{"rotation":{}}}]}}],"format":{{"duration":"4"}}}}')",
                                        width, height, rotation));
    std::filesystem::permissions(ffprobe, std::filesystem::perms::owner_all);
    project->write(folder / "walk.mp4", fmt::format("{} {} {}", width, height, rotation));
    return check_reshoot_resolution(
        {.ffprobe = ffprobe}, {.base_project_id = project->paths.id, .path = folder / "walk.mp4"},
        run);
  };
  const struct {
    int width, height, rotation;
    std::string size;
    bool fits;
  } cases[] = {{640, 480, 0, "64×48", true},   {64, 48, 0, "64×48", true},
               {480, 640, -90, "64×48", true}, {480, 640, 0, "48×64", false},
               {32, 24, 0, "32×24", false},    {640, 360, 0, "64×36", false}};
  for (const auto& [width, height, rotation, size, fits] : cases) {
    const auto found = probe(width, height, rotation);
    ASSERT_TRUE(found) << found.error().text();
    EXPECT_EQ(fmt::format("{}×{}", found->prepared_width, found->prepared_height), size);
    EXPECT_EQ(found->compatible, fits) << size;
    EXPECT_EQ(found->incompatibility_reason.value_or(""),
              fits ? "" : "补拍画面必须与原项目保持相同分辨率：需要 64×48，当前为 " + size);
  }
}

TEST_F(Confirmation, OldCapturesShowNothingNew) {
  const std::string sentence = "补拍时不能再次使用原素材，请选择新拍摄的视频或图片序列。";
  EXPECT_THAT(refusal(photos("photos")), HasSubstr(sentence));
  const GenerationInputs unanswered = single_input(project->paths.frames_dir);
  EXPECT_THAT(refusal(unanswered), HasSubstr("camera_relation"));
  EXPECT_EQ(confirm_reshoot({}, request, unanswered, run).error().file(),
            project->paths.frames_dir);
  request.options.camera_relation = CameraRelation::kDifferent;
  EXPECT_THAT(refusal(single_input(project->paths.frames_dir)), HasSubstr(sentence));

  // One of them under another name, while the user's own are gone.
  std::filesystem::copy_file(folder / "photos/2.jpg", folder / "new/3.jpg");
  std::filesystem::remove_all(folder / "photos");
  EXPECT_THAT(refusal(photos("new")), HasSubstr(sentence));
}

TEST_F(Confirmation, TheUserAgreesToOneStateOfTheProject) {
  request.options.source_identity.clear();
  EXPECT_THAT(refusal(photos("new")), HasSubstr("source_project"));
  request.options.source_identity = "of an earlier state";
  EXPECT_THAT(refusal(photos("new")), HasSubstr("INPUT_CHANGED: 原项目已发生变化"));
}

TEST_F(Confirmation, PanoramasAndOrdinaryPicturesStayApart) {
  write_panoramas();
  EXPECT_THAT(refusal(photos("panoramas")), HasSubstr("普通项目仅支持普通视频或图片补拍"));
  // Of several captures the one is named that doesn't fit.
  GenerationInputs both = photos("new");
  auto& captures = std::get<CaptureInputs>(both.value).items;
  captures.push_back(std::get<CaptureInputs>(photos("panoramas").value).items[0]);
  for (CaptureInput& capture : captures)
    capture.identity = compute_input_identity(capture.source).value();
  const auto refused = confirm_reshoot({}, request, both, run);
  ASSERT_FALSE(refused);
  EXPECT_EQ(refused.error().file(), folder / "panoramas");
  EXPECT_THAT(refusal({ReconstructionInput()}), HasSubstr("补拍暂不支持导入 COLMAP 重建结果"));

  constexpr auto kPanorama = VideoProjection::kEquirectangular;
  constexpr auto kOrdinary = VideoProjection::kPerspective;
  const media::ProjectionDetection proven{.confirmed_erp = true, .supported_erp = true};
  const media::ProjectionDetection shaped{.requires_choice = true, .supported_erp = true};
  EXPECT_FALSE(find_incompatibility(kPanorama, proven));
  EXPECT_FALSE(find_incompatibility(kPanorama, shaped, kPanorama));
  EXPECT_TRUE(find_incompatibility(kPanorama, shaped, kOrdinary));
  EXPECT_THAT(*find_incompatibility(kPanorama, {}), HasSubstr("全景项目仅支持完整全景视频"));
  EXPECT_TRUE(find_incompatibility(kOrdinary, proven));
  EXPECT_TRUE(find_incompatibility(kOrdinary, shaped, kPanorama));
  EXPECT_FALSE(find_incompatibility(kOrdinary, shaped, kOrdinary));
}

}  // namespace
}  // namespace torvane::pipeline
