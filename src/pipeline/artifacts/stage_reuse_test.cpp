#include "pipeline/artifacts/stage_reuse.h"

#include "media/pictures/png_codec.h"
#include "pipeline/artifacts/dataset_description.h"
#include "pipeline/artifacts/manifest_capture.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "reconstruction/colmap/test_database.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {
namespace {

using testing::Contains;
using testing::Key;
using testing::UnorderedElementsAre;

// A project whose training is finished and not yet published.
class StageReuse : public testing::Test {
 protected:
  StageReuse() {
    reconstruction::ColmapSparseModel scene = reconstruction::small_scene();
    scene.cameras[0].width = 64;
    scene.cameras[0].height = 48;
    scene.images[0].name = "a.png";
    scene.images[1].name = "b.png";
    const std::string picture = *media::encode_png(
        {.size = {64, 48}, .channels = 3, .samples = std::vector<uint8_t>(64 * 48 * 3, 9)});
    for (const char* name : {"a.png", "b.png"})
      for (const Path& folder :
           {paths.frames_dir, paths.colmap_frames_dir, paths.brush_dir / "dataset/images"})
        write(folder / name, picture);
    EXPECT_TRUE(platform::create_folders(paths.colmap_dir));
    reconstruction::write_database(scene, database_path(paths));
    for (const Path& folder : {authoritative, paths.brush_dir / "dataset/sparse/0"})
      EXPECT_TRUE(reconstruction::write_colmap_model_binary(scene, folder));
    EXPECT_TRUE(save_dataset_description(
        {.identity = "d",
         .dataset = {.path = paths.brush_dir / "dataset", .max_edge = 64, .reference = "a.png"}}));
    const std::string model = reconstruction::TestModel().add({}).text();
    write(training_folder(paths, state) / "final.ply.tmp", model);

    state.stage = PipelineStage::kTrainingSplats;
    state.inputs = InputCheckpoint{
        .sources = {{.id = "s", .identity = "i", .names = {"a.png", "b.png"}}}, .prepared = true};
    state.inputs->reference_image = "a.png";
    state.features_complete = state.matching_complete = true;
    state.reconstruction_complete = state.brush_complete = true;
    state.brush_training.dataset_identity = "d";
    state.artifact_manifests = {.version = 2, .entries = capture()};
  }
  static void write(const Path& file, std::string_view bytes) {
    EXPECT_TRUE(platform::create_folders(file.parent_path()));
    EXPECT_TRUE(platform::remove_file(file));
    EXPECT_TRUE(platform::write_new_file(file, bytes));
  }
  std::map<std::string, ArtifactManifest> capture() {
    auto manifests = manifest_capture.capture(paths, state, "run", {});
    EXPECT_TRUE(manifests) << manifests.error().text();
    return *std::move(manifests);
  }
  bool validate() {
    const auto changed = validate_generation_artifacts(paths, state, "next run", {});
    EXPECT_TRUE(changed) << changed.error().text();
    return *changed;
  }

  const platform::TemporaryFolder temporary;
  const project::ProjectPaths paths = project::build_project_paths({}, temporary.path());
  const Path authoritative = paths.colmap_dir / "authoritative";
  PipelineStateFile state;
  ManifestCapture manifest_capture;
};

TEST_F(StageReuse, KeepsWhatIsStillThere) {
  EXPECT_THAT(
      state.artifact_manifests.entries,
      UnorderedElementsAre(Key("prepared"), Key("features"), Key("matching"), Key("reconstruction"),
                           Key("trainingDataset"), Key("brushCandidate")));
  EXPECT_FALSE(validate());
  // SQLite may arrange the database anew.
  reconstruction::change_database(database_path(paths), "VACUUM");
  EXPECT_FALSE(validate());

  EXPECT_EQ(*find_reusable_trainer_candidate(paths, state, {}), std::nullopt);
  state.validated_output = project::ProjectOutput{
      .file_size = platform::file_status(training_folder(paths, state) / "final.ply.tmp")->size,
      .splat_count = 1};
  EXPECT_EQ(*find_reusable_trainer_candidate(paths, state, {}),
            training_folder(paths, state) / "final.ply.tmp");
}

// Copying a project to another disk loses the times of its files, or rounds them.
TEST_F(StageReuse, TimesAloneProveNothing) {
  const auto touch_all = [&] {
    for (const auto& entry : std::filesystem::recursive_directory_iterator(temporary.path()))
      if (entry.is_regular_file())
        std::filesystem::last_write_time(entry, std::filesystem::file_time_type::clock::now());
  };
  const Path picture = paths.frames_dir / "a.png";
  const std::string bytes = *platform::read_file(picture);
  const PipelineStateFile finished = state;
  touch_all();
  EXPECT_FALSE(validate());
  // The next run keeps the new times.
  manifest_capture = {};
  state.artifact_manifests.entries = capture();
  EXPECT_FALSE(validate());

  // What earlier versions kept of pictures has no digest.
  state = finished;
  for (auto& [stage, manifest] : state.artifact_manifests.entries)
    for (ArtifactFile& file : manifest.files)
      if (file.relative_path.ends_with(".png")) file.sha256.reset();
  EXPECT_FALSE(validate());

  state = finished;
  std::string edited = bytes;
  edited.back() ^= 1;
  write(picture, edited);
  EXPECT_TRUE(validate());
  EXPECT_EQ(state.stage, PipelineStage::kCreated);
}

// Nobody who stops a run waits until thousands of pictures are read.
TEST_F(StageReuse, StoppedRunsReadNoMorePictures) {
  const auto digests = [&] {
    const auto& files = state.artifact_manifests.entries.at("prepared").files;
    return std::ranges::count_if(files, [](const ArtifactFile& file) { return !!file.sha256; });
  };
  state.artifact_manifests.entries.clear();
  const CancelToken stop;
  stop.cancel();
  const platform::FileDigests known;
  ASSERT_TRUE(known.of(paths.frames_dir / "a.png", {}));
  state.artifact_manifests.entries =
      *ManifestCapture().capture(paths, state, "stopped run", {}, known, stop);
  EXPECT_EQ(digests(), 1);
  EXPECT_FALSE(validate()) << "the work that was finished counts";
  state.artifact_manifests.entries = *ManifestCapture().capture(paths, state, "next run", {});
  EXPECT_EQ(digests(), 4);
}

TEST_F(StageReuse, AnAdditionRestsOnWhatItHasFrozen) {
  for (const char* name : {"cameras.bin", "images.bin", "points3D.bin"})
    write(base_model(paths) / name, *platform::read_file(authoritative / name));
  write(base_database(paths), *platform::read_file(database_path(paths)));
  state.reshoot.emplace().source_snapshot_complete = true;
  const std::map<std::string, ArtifactManifest> of_earlier_version =
      std::exchange(state.artifact_manifests.entries, capture());
  std::vector<std::string> files;
  for (const ArtifactFile& file : state.artifact_manifests.entries.at("prepared").files)
    if (!file.relative_path.ends_with(".png")) files.push_back(file.relative_path);
  EXPECT_THAT(files, UnorderedElementsAre("work/colmap/base-database.db",
                                          "work/colmap/base-model/cameras.bin",
                                          "work/colmap/base-model/images.bin",
                                          "work/colmap/base-model/points3D.bin"));
  EXPECT_FALSE(validate());
  const PipelineStateFile finished = state;
  write(base_database(paths), "another");
  EXPECT_TRUE(validate());
  EXPECT_EQ(state.stage, PipelineStage::kCreated);

  state = finished;
  state.artifact_manifests.entries = of_earlier_version;
  EXPECT_FALSE(validate());
}

TEST_F(StageReuse, AModelOutlivesItsDataset) {
  ASSERT_TRUE(platform::remove_tree(paths.brush_dir / "dataset"));
  for (int run = 0; run < 2; ++run) {
    EXPECT_FALSE(validate());
    EXPECT_TRUE(state.brush_complete);
    manifest_capture = {};
    state.artifact_manifests.entries = capture();
  }
}

TEST_F(StageReuse, PicturesMayGetOtherNamesWhileTheyAreLookedAt) {
  const Path picture = paths.frames_dir / state.inputs->sources[0].names[0];
  const Path other_name = temporary.path() / "another name";
  const std::jthread others([&](const std::stop_token& stop) {
    while (!stop.stop_requested()) {
      std::filesystem::create_hard_link(picture, other_name);
      std::filesystem::remove(other_name);
    }
  });
  for (int i = 0; i < 20; ++i) {
    manifest_capture = {};
    capture();
  }
}

TEST_F(StageReuse, DoesAgainWhatHasChanged) {
  using State = PipelineStateFile;
  const std::vector<bool State::*> stages = {&State::features_complete, &State::matching_complete,
                                             &State::reconstruction_complete,
                                             &State::brush_complete};
  const PipelineStateFile finished = state;
  const struct {
    const char* what;
    std::function<void()> damage;
    PipelineStage next;
    std::vector<bool> left;  // of the stages above
    const char* archived;
  } kDamages[] = {
      {"the trained model is gone",
       [&] { write(training_folder(paths, state) / "final.ply.tmp", "ply"); },
       PipelineStage::kTrainingSplats,
       {true, true, true, false},
       nullptr},
      {"nobody knows what the dataset was made from",
       [&] {
         write(training_folder(paths, state) / "final.ply.tmp", "ply");
         write(paths.brush_dir / "dataset" / kDatasetDescription, "[]");
       },
       PipelineStage::kTrainingSplats,
       {true, true, true, false},
       "brush"},
      {"the sparse model is damaged",
       [&] { write(authoritative / "cameras.bin", "x"); },
       PipelineStage::kReconstructing,
       {true, true, false, false},
       "brush"},
      {"a match was added",
       [&] {
         reconstruction::change_database(database_path(paths),
                                         "UPDATE matches SET data = zeroblob(8), rows = 1 WHERE 0;"
                                         "UPDATE two_view_geometries SET config = 3");
       },
       PipelineStage::kExtractingFeatures,
       {false, false, false, false},
       "colmap"},
      {"the database is cut off",
       [&] { write(database_path(paths), "SQLite format 3"); },
       PipelineStage::kExtractingFeatures,
       {false, false, false, false},
       "colmap"},
      {"a frame was touched",
       [&] { write(paths.frames_dir / "a.png", "x"); },
       PipelineStage::kCreated,
       {false, false, false, false},
       nullptr},
  };
  for (const auto& damage : kDamages) {
    SCOPED_TRACE(damage.what);
    state = finished;
    damage.damage();
    EXPECT_TRUE(validate());
    EXPECT_EQ(state.stage, damage.next);
    for (size_t i = 0; i < stages.size(); ++i) EXPECT_EQ(state.*stages[i], damage.left[i]) << i;
    if (damage.archived) {
      EXPECT_THAT(state.retry_cache_pending, Contains(damage.archived));
    }
  }
  EXPECT_EQ(state.inputs->recovery_sources.size(), 1u);

  // Records of an earlier version prove nothing.
  state = finished;
  state.artifact_manifests.version = 1;
  EXPECT_TRUE(validate());
  EXPECT_EQ(state.stage, PipelineStage::kCreated);
}

TEST_F(StageReuse, WaitsForNobodyElsesDatabase) {
  write(database_path(paths).native() + "-wal", "pending");
  const auto result = validate_generation_artifacts(paths, state, "next run", {});
  ASSERT_FALSE(result);
  EXPECT_EQ(result.error().io_kind(), IoKind::kWouldBlock);
}

}  // namespace
}  // namespace torvane::pipeline
