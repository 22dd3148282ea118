#include "pipeline/stages/focal_preflight.h"

#include <gmock/gmock.h>

#include "engines/scripted_engines.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/stages/source_cameras.h"

namespace torvane::pipeline {
namespace {

using namespace media::fixtures;
using testing::ElementsAre;
using testing::HasSubstr;

class FocalPreflightTest : public engines::ScriptedEngines {
 protected:
  FocalPreflightTest() {
    known_colmap();
    for (const Path* path : {&paths.frames_dir, &paths.colmap_frames_dir})
      platform::create_folders(*path).value();
    photo("a.png", 4);
    photo("b.png", 4);
    SourceCheckpoint photos{.id = "photos"};
    photos.names = {"a.png", "b.png"};
    SourceCheckpoint video{.id = "video"};
    video.names = {"c.png"};
    video.video.emplace();
    state.inputs.emplace();
    state.inputs->camera_grouping_policy_version = 2;
    state.inputs->sources = {video, photos};
    state.features_complete = state.brush_complete = true;
    run.progress = [&](const process::StepProgress& step) { said.push_back(step.message); };
  }

  void photo(const std::string& name, int millimetres) {
    for (const Path* path : {&paths.frames_dir, &paths.colmap_frames_dir})
      platform::remove_file(*path / name).value();
    const std::string packet = xmp(fmt::format(
        "exif:FocalLength='{}' exif:FocalPlaneXResolution='2540/2' exif:PixelXDimension='40' "
        "exif:PixelYDimension='30' exif:FocalPlaneResolutionUnit='2'",
        millimetres));
    platform::write_new_file(paths.frames_dir / name,
                             png({.width = 40, .height = 30}, xmp_chunk(packet)))
        .value();
    platform::link_or_copy_new(paths.frames_dir / name, paths.colmap_frames_dir / name).value();
  }

  // The focal lengths that COLMAP is told, in pixels.
  Result<std::vector<double>> preflight() {
    steps.clear();
    const auto records =
        run_focal_preflight({.engines = engines,
                             .paths = paths,
                             .state = state,
                             .save = [&] { return step("save"); },
                             .archive_outdated_work = [&] { return step("archive"); }},
                            run);
    if (!records) return fail(records.error());
    std::vector<double> lengths;
    for (const auto& record : *records) lengths.push_back(record.checkpoint.camera_params[0]);
    return lengths;
  }
  Result<> step(std::string name) {
    if (name == failing) return fail("no space");
    steps.push_back(std::move(name));
    return {};
  }

  const project::ProjectPaths paths = project::build_project_paths({}, folder / "project");
  PipelineStateFile state;
  process::RunContext run;
  std::vector<std::string> said, steps;
  std::string failing;
};

TEST_F(FocalPreflightTest, AChangeMakesWhatWasMadeBeforeOutdated) {
  EXPECT_EQ(preflight(), std::vector{200.0});
  EXPECT_THAT(steps, ElementsAre("save", "archive", "save"));
  EXPECT_FALSE(state.features_complete || state.brush_complete);
  EXPECT_THAT(state.retry_cache_pending, ElementsAre("brush", "colmap"));
  EXPECT_EQ(said.back(),
            "[TemporaryPngFocal] enabled=true source=photos group=0 first=a.png focal=4 "
            "xres=2540/2 unit=2 camera_params=200,20,15,0");
  const auto& records = *state.inputs->temporary_png_focal_records;
  EXPECT_EQ(focal_camera_params(records, "photos", 0), "200,20,15,0");
  EXPECT_EQ(focal_camera_params(records, "photos", 1), std::nullopt);

  state.features_complete = true;
  EXPECT_EQ(preflight(), std::vector{200.0});
  EXPECT_TRUE(steps.empty());
  EXPECT_TRUE(state.features_complete);

  photo("a.png", 5);
  EXPECT_EQ(preflight(), std::vector{250.0});
  EXPECT_FALSE(state.features_complete);
}

TEST_F(FocalPreflightTest, AnInterruptedChangeIsCompletedAsItWasBegun) {
  failing = "archive";
  EXPECT_FALSE(preflight());
  EXPECT_FALSE(state.inputs->temporary_png_focal_records);
  photo("a.png", 5);
  failing = "";
  EXPECT_EQ(preflight(), std::vector{200.0});
  EXPECT_THAT(steps, ElementsAre("archive", "save"));
  EXPECT_FALSE(state.inputs->temporary_png_focal_pending_records);
}

TEST_F(FocalPreflightTest, OtherBuildsOfColmapNeedNoHelp) {
  write_colmap_file("BUILD-INFO.json", "{}");
  EXPECT_EQ(preflight(), std::vector<double>());
  EXPECT_TRUE(steps.empty());
  EXPECT_TRUE(state.features_complete);
  run.cancel.cancel();
  EXPECT_TRUE(preflight().error().is_cancelled());
}

TEST_F(FocalPreflightTest, SourcesAreGroupedByWhatTheyAre) {
  const auto groups = [&](const SourceCheckpoint& source) {
    const auto cameras = find_source_cameras(*state.inputs, source, paths, {});
    EXPECT_TRUE(cameras) << cameras.error().text();
    return cameras->groups.size();
  };
  SourceCheckpoint photos = state.inputs->sources[1];
  EXPECT_EQ(groups(photos), 1u);
  state.inputs->camera_grouping_policy_version.reset();
  EXPECT_EQ(groups(photos), 2u);
  photos.projection = VideoProjection::kEquirectangular;
  EXPECT_EQ(groups(photos), 1u);
  photos.id = kSourceProjectId;
  EXPECT_EQ(groups(photos), 0u);
  // The user says that they are of the finished project's camera, which then has to be there.
  photos = state.inputs->sources[1];
  state.inputs->request.value =
      MaterialInputs{{{.id = "photos", .camera_relation = CameraRelation::kSame}}};
  EXPECT_EQ(groups(photos), 2u) << "no project is added to";
  state.inputs->sources.insert(state.inputs->sources.begin(),
                               {.id = std::string(kSourceProjectId)});
  EXPECT_FALSE(find_source_cameras(*state.inputs, photos, paths, {}));
}

}  // namespace
}  // namespace torvane::pipeline
