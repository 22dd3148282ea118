#include "pipeline/stages/focal_lengths.h"

#include <gmock/gmock.h>

#include "engines/scripted_engines.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/stages/source_cameras.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"

namespace torvane::pipeline {
namespace {

using namespace media::fixtures;

class FocalLengths : public engines::ScriptedEngines {
 protected:
  FocalLengths() {
    known_colmap();
    for (const Path* path : {&paths.frames_dir, &paths.colmap_frames_dir})
      platform::create_folders(*path).value();
    photo("a.png", 4);
    photo("b.png", 4);
    PreparedCapture photos{.id = "photos"};
    photos.names = {"a.png", "b.png"};
    PreparedCapture video{.id = "video"};
    video.names = {"c.png"};
    video.video.emplace();
    state.inputs.emplace();
    state.inputs->camera_grouping_policy_version = 2;
    state.inputs->sources = {video, photos};
    make_features();
    context.progress = [&](const process::StepProgress& step) { said.push_back(step.message); };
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

  // Those that COLMAP is told, in pixels.
  std::vector<double> find() {
    const auto found = find_focal_lengths(run);
    EXPECT_TRUE(found) << found.error().text();
    std::vector<double> lengths;
    if (const auto& records = state.inputs->temporary_png_focal_records)
      for (const auto& record : *records) lengths.push_back(record.checkpoint.camera_params[0]);
    return lengths;
  }
  // What COLMAP has made of the photos.
  void make_features() {
    platform::create_folders(paths.colmap_dir).value();
    platform::remove_file(run.database()).value();
    platform::write_new_file(run.database(), "features").value();
    state.features_complete = state.brush_complete = true;
  }

  const project::ProjectPaths paths = project::build_project_paths({}, folder / "project");
  process::RunContext context;
  pipeline::Run run{
      .context = context, .engines = engines, .paths = paths, .project = {}, .state = {}};
  PipelineStateFile& state = run.state;
  std::vector<std::string> said;
};

TEST_F(FocalLengths, AChangeMakesWhatWasMadeBeforeOutdated) {
  EXPECT_EQ(find(), std::vector{200.0});
  EXPECT_FALSE(state.features_complete || state.brush_complete);
  EXPECT_FALSE(platform::path_exists(run.database()));
  EXPECT_EQ(said.back(),
            "[TemporaryPngFocal] enabled=true source=photos group=0 first=a.png focal=4 "
            "xres=2540/2 unit=2 camera_params=200,20,15,0");
  const auto records = *load_pipeline_state(paths)->inputs->temporary_png_focal_records;
  EXPECT_EQ(focal_camera_params(records, "photos", 0), "200,20,15,0");
  EXPECT_EQ(focal_camera_params(records, "photos", 1), std::nullopt);

  make_features();
  EXPECT_EQ(find(), std::vector{200.0});
  EXPECT_TRUE(state.features_complete);
  EXPECT_TRUE(platform::path_exists(run.database()));

  photo("a.png", 5);
  EXPECT_EQ(find(), std::vector{250.0});
  EXPECT_FALSE(state.features_complete);
}

TEST_F(FocalLengths, EachCameraHasItsOwn) {
  state.inputs->camera_grouping_policy_version.reset();  // each photo may be of another one
  photo("b.png", 5);
  EXPECT_EQ(find(), (std::vector{200.0, 250.0}));
  const auto& records = *state.inputs->temporary_png_focal_records;
  EXPECT_EQ(focal_camera_params(records, "photos", 0), "200,20,15,0");
  EXPECT_EQ(focal_camera_params(records, "photos", 1), "250,20,15,0");
}

TEST_F(FocalLengths, AnInterruptedChangeIsCompletedAsItWasBegun) {
  const Path archive = paths.work_dir / "cache-archive";
  platform::write_new_file(archive, "in the way").value();
  EXPECT_FALSE(find_focal_lengths(run));
  EXPECT_FALSE(state.inputs->temporary_png_focal_records);
  EXPECT_TRUE(platform::path_exists(run.database()));
  platform::remove_file(archive).value();
  state = load_pipeline_state(paths).value();
  photo("a.png", 5);
  EXPECT_EQ(find(), std::vector{200.0});
  EXPECT_FALSE(platform::path_exists(run.database()));
  EXPECT_FALSE(state.inputs->temporary_png_focal_pending_records);
}

TEST_F(FocalLengths, OtherBuildsOfColmapNeedNoHelp) {
  write_colmap_file("BUILD-INFO.json", "{}");
  EXPECT_EQ(find(), std::vector<double>());
  EXPECT_TRUE(state.features_complete);
  EXPECT_TRUE(platform::path_exists(run.database()));
  context.cancel.cancel();
  EXPECT_TRUE(find_focal_lengths(run).error().is_cancelled());
}

TEST_F(FocalLengths, SourcesAreGroupedByWhatTheyAre) {
  const auto groups = [&](const PreparedCapture& source) {
    const auto cameras = find_source_cameras(*state.inputs, source, paths, {});
    EXPECT_TRUE(cameras) << cameras.error().text();
    return cameras->groups.size();
  };
  PreparedCapture photos = state.inputs->sources[1];
  EXPECT_EQ(groups(photos), 1u);
  state.inputs->camera_grouping_policy_version.reset();
  EXPECT_EQ(groups(photos), 2u);
  photos.projection = VideoProjection::kEquirectangular;
  EXPECT_EQ(groups(photos), 1u);
  photos.id = kBaseProjectId;
  EXPECT_EQ(groups(photos), 0u);
  // The user says that they are of the finished project's camera, which then has to be there.
  photos = state.inputs->sources[1];
  state.inputs->request.value =
      CaptureInputs{{{.id = "photos", .camera_relation = CameraRelation::kSame}}};
  EXPECT_EQ(groups(photos), 2u) << "no project is added to";
  state.inputs->sources.insert(state.inputs->sources.begin(), {.id = std::string(kBaseProjectId)});
  EXPECT_FALSE(find_source_cameras(*state.inputs, photos, paths, {}));
}

}  // namespace
}  // namespace torvane::pipeline
