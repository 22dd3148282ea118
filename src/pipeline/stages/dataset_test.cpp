#include "json/json.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/artifacts/stage_manifests.h"
#include "pipeline/artifacts/training_dataset.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/stages.h"
#include "pipeline/training/test_run.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class DatasetStage : public TrainingRun {
 protected:
  std::string prepare() {
    const auto prepared = prepare_training_dataset(run);
    return prepared ? "" : prepared.error().detail();
  }
  std::string description() { return platform::read_file(description_file).value_or(""); }
  size_t descriptions_aside() {
    return std::ranges::count_if(*platform::list_folder(run.dataset()), [](const auto& name) {
      return name.starts_with("inputs-dataset.previous-");
    });
  }
  const Path description_file = run.dataset() / "inputs-dataset.json";
};

TEST_F(DatasetStage, TakesPicturesAsTheyAre) {
  trainer_knows("1");
  ASSERT_EQ(prepare(), "");
  EXPECT_EQ(calls("colmap"), 0U);
  const auto same_file = [&](const char* name) {
    return platform::file_status(run.paths.frames_dir / name)
        ->same_file(*platform::file_status(run.dataset() / "images" / name));
  };
  EXPECT_TRUE(same_file("left.png") && same_file("right.png"));
  EXPECT_EQ(run.inputs().reference_image, "left.png");
  EXPECT_THAT(
      *run.state.brush_training.dataset_identity,
      testing::MatchesRegex(R"(\["content-bound-dataset-v1",3,"[0-9a-f]{64}",)"
                            R"("[0-9a-f]{64}",\["left\.png","right\.png"\],"fast",1,true\])"));
  EXPECT_THAT(description(), HasSubstr(fmt::format(R"(,
  {{
    "path": "{}",
    "has_erp": false,
    "max_edge": 64,
    "reference": "left.png",
    "derivation_version": 3
  }}
])",
                                                   run.dataset().native())));

  // Nothing is done twice, and what was settled for the training stays.
  const auto before = *platform::file_status(description_file);
  run.state.brush_training.resolved.emplace();
  run.state.brush_complete = true;
  ASSERT_EQ(prepare(), "");
  EXPECT_TRUE(platform::file_status(description_file)->is_untouched_since(before));
  EXPECT_TRUE(run.state.brush_complete && run.state.brush_training.resolved);

  // Another picture under the same name makes another dataset, for another training: the run may be
  // killed before that begins, and the next must not take the model that is there for its own.
  const Path trained = run.paths.brush_dir / "collection-training-0/final.ply.tmp";
  replace(trained, "ply");
  write_picture("right.png", {64, 48}, 200);
  ASSERT_EQ(prepare(), "");
  EXPECT_FALSE(platform::path_exists(trained));
  EXPECT_EQ(descriptions_aside(), 1U);
  EXPECT_TRUE(same_file("right.png"));
  EXPECT_FALSE(run.state.brush_complete || run.state.brush_training.resolved);

  // Settings that this configuration still gives serve the new one, too.
  const auto settings = presets::brush_profile_preset(BrushTrainingProfile::kFast, 8192, 64);
  run.state.planner_enabled = true;
  run.state.brush_training.resolved = settings;
  const auto other = run.state.brush_training.dataset_identity;
  write_picture("right.png", {64, 48}, 100);
  ASSERT_EQ(prepare(), "");
  EXPECT_EQ(run.state.brush_training.resolved, settings);
  EXPECT_NE(run.state.brush_training.dataset_identity, other);

  write_picture("right.png", {63, 48});
  EXPECT_EQ(prepare(), "Native training image/camera dimensions mismatch");
  EXPECT_FALSE(platform::path_exists(description_file) ||
               platform::path_exists(run.dataset() / "sparse/0"));
}

// The first versions knew the pictures by place and time, in the order of their names.
TEST_F(DatasetStage, OfTheFirstVersionsIsUsedAgain) {
  trainer_knows("1");
  std::swap(model.images[0], model.images[1]);
  write_model();
  ASSERT_EQ(prepare(), "");
  const Path& frames = run.paths.frames_dir;
  const auto pictures =
      compute_input_identity({ImageFiles{{frames / "left.png", frames / "right.png"}}});
  auto saved = *load_dataset_description(run.dataset());
  saved.identity = *json::compact_text(json::Value(
      json::Array{*reconstruction::hash_sparse_model_files(*current_sparse_model(run), {}),
                  *pictures, json::Array{"left.png", "right.png"}, "fast", 1}));
  saved.dataset.derivation_version = 0;
  ASSERT_TRUE(save_dataset_description(saved));
  const std::string before = description();
  ASSERT_EQ(prepare(), "");
  EXPECT_EQ(description(), before);
}

// Other phones than that of the first photo may have taken the second.
TEST_F(DatasetStage, HasTheColoursThatPhotosMean) {
  namespace fixtures = media::fixtures;
  trainer_knows("1");
  const Path photo = run.paths.frames_dir / "right.png";
  const std::string row(size_t{64} * 3, '\0'), profile = fixtures::colour_profile(true);
  std::string red = row;
  for (size_t i = 0; i < red.size(); i += 3) red[i] = '\xFF';
  const std::string bytes = fixtures::png({64, 48}, 8, 2, red, fixtures::profile_chunk(profile));
  replace(photo, bytes);
  ASSERT_EQ(prepare(), "");
  const media::Picture seen = *media::read_png(run.dataset() / "images/right.png");
  EXPECT_THAT(std::span(seen.samples).first(3), ElementsAre(0, 255, 0));
  EXPECT_EQ(*platform::read_file(photo), bytes);
  EXPECT_TRUE(platform::file_status(run.paths.frames_dir / "left.png")
                  ->same_file(*platform::file_status(run.dataset() / "images/left.png")));
}

TEST_F(DatasetStage, HasPhotosBesideTheFacesOfPanoramas) {
  trainer_knows("1");
  model.cameras.push_back(
      {2, reconstruction::ColmapCameraModel::kEquirectangular, 64, 32, {64, 32}});
  model.images[0].camera_id = 2;
  write_model();
  write_picture("left.png", {64, 32});
  run.inputs().sources[0].panorama_records = {{.prepared_name = "left.png", .source_index = 3}};
  ASSERT_EQ(prepare(), "");
  const auto dataset = load_training_dataset(run.dataset(), {});
  ASSERT_TRUE(dataset) << dataset.error().text();
  std::vector<std::string> taken;  // picture, camera's id and width
  for (const auto& image : dataset->model.images) {
    const auto camera = std::ranges::find(dataset->model.cameras, image.camera_id,
                                          &reconstruction::ColmapCameraRecord::camera_id);
    taken.push_back(fmt::format("{} {} {}", image.name, image.camera_id, camera->width));
  }
  const std::string faces = "frame_0000000000/";
  EXPECT_THAT(taken,
              ElementsAre("right.png 1 64", faces + "front.png 2 16", faces + "back.png 2 16",
                          faces + "left.png 2 16", faces + "right.png 2 16", faces + "up.png 2 16",
                          faces + "down.png 2 16"));
  EXPECT_EQ(run.inputs().reference_image, "right.png");
  EXPECT_EQ(dataset->model.points.size(), model.points.size());
}

TEST_F(DatasetStage, UndistortsForATrainerThatDoesNotKnowTheLens) {
  // The new camera looks 16 pixels further to the right.
  trainer_knows("0");
  reconstruction::ColmapSparseModel flat = model;
  flat.cameras[0].params = {500, 500, 304, 240};
  ASSERT_TRUE(write_colmap_model_binary(flat, folder / "flat"));
  script(engines.colmap, fmt::format("mkdir images && cp {}/* images && cp -r {} sparse",
                                     run.paths.frames_dir.native(), (folder / "flat").native()));
  ASSERT_EQ(prepare(), "");
  const auto path = [&](const char* name) { return (run.paths.work_dir / name).native(); };
  EXPECT_EQ(calls(fmt::format("colmap image_undistorter --image_path {} --input_path {} "
                              "--output_path {} --output_type COLMAP --copy_policy copy "
                              "--max_image_size -1 --max_scale 1",
                              path("frames"), path("ordinary-training-model"),
                              path("undistorted-training"))),
            1U);
  EXPECT_EQ(load_training_dataset(run.dataset(), {})->model.cameras, flat.cameras);

  // The left half was transparent.
  const media::Picture picture = *media::read_png(run.dataset() / "images/left.png");
  const auto alpha = [&](size_t column) { return picture.samples[column * 4 + 3]; };
  EXPECT_THAT((std::array{alpha(15), alpha(16), alpha(47), alpha(48)}),
              ElementsAre(0, 255, 255, 0));

  // Nothing is trained from points that the undistorter has lost.
  auto& observations = flat.images[0].observations;
  std::ranges::find_if(observations, &reconstruction::ColmapObservation::has_point)->x = NAN;
  ASSERT_TRUE(write_colmap_model_binary(flat, folder / "flat"));
  write_picture("right.png", {64, 48}, 150);
  EXPECT_EQ(prepare(), "COLMAP 数据不完整或与图片不匹配，无法直接训练。");

  // COLMAP may end well without having done all.
  script(engines.colmap, "mkdir images sparse");
  write_picture("right.png", {64, 48}, 200);
  EXPECT_NE(prepare(), "");
  EXPECT_FALSE(platform::path_exists(description_file));
}

TEST_F(DatasetStage, HasAManifestWhileItIsWhole) {
  trainer_knows("1");
  ASSERT_EQ(prepare(), "");
  const auto manifest = [&] {
    return build_training_dataset_manifest({run.paths, run.state, "1", "u", run.cancel()});
  };
  const auto first = manifest();
  ASSERT_TRUE(first) << first.error().text();
  EXPECT_EQ(first->expected_count, 2U);
  std::vector<std::string> files;
  for (const ArtifactFile& file : first->files) files.push_back(file.relative_path);
  const std::string dataset = "work/brush/dataset/";
  EXPECT_THAT(files,
              ElementsAre(dataset + "images/left.png", dataset + "images/right.png",
                          dataset + "inputs-dataset.json", dataset + "sparse/0/cameras.bin",
                          dataset + "sparse/0/images.bin", dataset + "sparse/0/points3D.bin"));
  EXPECT_EQ(*manifest(), *first);

  const std::string whole = description();
  const auto with = [&](std::string_view from, std::string_view to) {
    std::string changed = whole;
    replace(description_file, changed.replace(changed.find(from), from.size(), to));
    const auto built = manifest();
    return built ? "" : built.error().detail();
  };
  const std::string refused = "Generation artifact is missing, changed, or inconsistent";
  EXPECT_EQ(with("\"max_edge\": 64", "\"max_edge\": 1"), "");
  EXPECT_EQ(with("\"max_edge\": 64", "\"max_edge\": 0"), refused);
  EXPECT_NE(with("\"max_edge\": 64", "\"max_edge\": 1.5"), "");
  EXPECT_EQ(with("\"reference\": \"left", "\"reference\": \"other"), refused);
  EXPECT_EQ(with(run.dataset().native(), folder.native()), refused);
  EXPECT_EQ(with(whole, "[\"\", {}]"), "Missing training dataset identity");
  replace(description_file, whole);
  ASSERT_TRUE(platform::remove_file(run.dataset() / "images/left.png"));
  EXPECT_TRUE(manifest().error().is_not_found());
}

}  // namespace
}  // namespace torvane::pipeline
