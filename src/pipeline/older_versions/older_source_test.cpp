// Projects of earlier versions that captures are added to.
#include "pipeline/older_versions/base_project/older_project.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "pipeline/reshoot/base_project/own_capture.h"
#include "pipeline/reshoot/snapshot/source_context.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapSparseModel;

// With a single point it is the weaker one.
void write_model(const Path& folder, int points = 2) {
  ColmapSparseModel scene = reconstruction::small_scene();
  if (points == 1) {
    scene.points.pop_back();
    for (auto& image : scene.images)
      for (auto& seen : image.observations)
        if (seen.point3d_id == 8) seen.point3d_id = reconstruction::ColmapObservation::kNoPoint;
  }
  ASSERT_TRUE(write_colmap_model_binary(scene, folder));
}

// Also of those that a bridge has added, and where the state doesn't list them.
TEST(OlderProject, FramesOfPanoramasAreKnownByTheirNames) {
  const platform::TemporaryFolder folder;
  const auto paths = project::build_project_paths(Uuid(), folder.path());
  for (const char* frame : {"frame_0000000002.jpg", "frame_0000000005.jpg"})
    TestSource::write(paths.frames_dir / frame, "-");
  TestSource::write(paths.work_dir / "panorama-frame-times.json",
                    "[[0,0,0],[2,2048,0.25],[5,5120,0.5]]");
  PipelineStateFile state;
  state.panorama.emplace();
  const auto inputs = describe_older_inputs(paths, {}, state);
  ASSERT_TRUE(inputs) << inputs.error().text();
  const auto& records = inputs->sources[0].panorama_records;
  ASSERT_EQ(records.size(), 2u);
  EXPECT_EQ(std::tie(records[1].source_index, *records[1].timestamp_seconds, *records[1].pts),
            std::tuple(5, 0.5, 5120));
}

TEST(OlderProject, TheModelIsChosenThatWasRecordedElseTheStrongest) {
  const std::string unsafe = "项目记录的 COLMAP 候选模型标识不安全，已拒绝访问";
  const std::string none = "原项目缺少可复用的 COLMAP 稀疏重建模型（已检查 sparse 与 candidates）";
  const auto planned = [](std::string_view id) {
    return fmt::format(R"({{"planner": {{"bestReconstructionId": "{}"}}}})", id);
  };
  const struct {
    const char* name;
    std::map<const char*, int> points;  // of each model
    std::string state, planner;         // documents
    std::optional<uint64_t> expected_points;
    std::string chosen;
  } cases[] = {
      {"the first of equals", {{"sparse/0", 2}, {"sparse/1", 2}}, "", "", {}, "sparse/0"},
      {"the strongest", {{"sparse/0", 1}, {"candidates/b/0", 2}}, "", "", {}, "candidates/b/0"},
      {"recorded", {{"sparse", 2}, {"candidates/a", 1}}, planned("a"), "", {}, "candidates/a"},
      {"recorded twice",
       {{"candidates/a", 1}, {"candidates/b", 2}},
       planned("a"),
       planned("b"),
       {},
       "candidates/a"},
      {"recorded by the planner alone",
       {{"candidates/a", 1}, {"candidates/b", 2}},
       "damaged",
       R"({"bestReconstructionId": "a"})",
       {},
       "candidates/a"},
      {"a record of none",
       {{"candidates/a", 1}, {"sparse", 2}},
       R"({"planner": {"bestReconstructionId": null}, "bestReconstructionId": "a"})",
       "",
       {},
       "sparse"},
      {"recorded and gone", {{"sparse", 2}, {"candidates/a", 1}}, planned("c"), "", {}, "sparse"},
      {"as it was published", {{"sparse/0", 2}, {"sparse/1", 1}}, "", "", 1, "sparse/1"},
      {"published from another", {{"sparse/0", 2}, {"sparse/1", 1}}, "", "", 9, "sparse/0"},
      {"a way out", {{"sparse", 2}}, planned(".."), "", {}, unsafe},
      {"a path", {{"sparse", 2}}, planned("a/b"), "", {}, unsafe},
      {"none at all", {}, "", "", {}, none},
  };
  for (const auto& [name, points, state, planner, expected_points, chosen] : cases) {
    SCOPED_TRACE(name);
    const platform::TemporaryFolder folder;
    const auto paths = project::build_project_paths(Uuid(), folder.path());
    for (const char* image : {"1.jpg", "2.jpg"}) TestSource::write(paths.frames_dir / image, "-");
    for (const auto& [path, count] : points) write_model(paths.colmap_dir / path, count);
    if (!state.empty()) TestSource::write(paths.state_file, state);
    if (!planner.empty()) TestSource::write(paths.root / "logs/planner.json", planner);
    std::optional<project::ProjectOutput> expected;
    if (expected_points)
      expected = project::ProjectOutput{.registered_images = 2, .points3d = *expected_points};

    const auto best = choose_best_source_reconstruction(paths, paths.frames_dir, expected);
    EXPECT_EQ(best ? best->model.model.lexically_relative(paths.colmap_dir).native()
                   : best.error().detail(),
              chosen);
  }
}

TEST(OlderProject, LinksAndModelsOfMorePicturesAreNoCandidates) {
  const platform::TemporaryFolder folder;
  const auto paths = project::build_project_paths(Uuid(), folder.path());
  write_model(folder.path() / "elsewhere");
  ASSERT_TRUE(platform::create_folders(paths.colmap_dir / "sparse"));
  std::filesystem::create_directory_symlink(folder.path() / "elsewhere",
                                            paths.colmap_dir / "sparse/0");
  TestSource::write(paths.frames_dir / "1.jpg", "-");
  TestSource::write(paths.frames_dir / "2.jpg", "-");
  EXPECT_FALSE(choose_best_source_reconstruction(paths, paths.frames_dir, {}));

  write_model(paths.colmap_dir / "candidates/a");
  const auto best = choose_best_source_reconstruction(paths, paths.frames_dir, {});
  ASSERT_TRUE(best) << best.error().text();
  EXPECT_EQ(best->candidate_id, "a");
  EXPECT_EQ(best->model.ratio(), 1);
  ASSERT_TRUE(platform::remove_file(paths.frames_dir / "1.jpg"));
  EXPECT_FALSE(choose_best_source_reconstruction(paths, paths.frames_dir, {}))
      << "more pictures in the model than in the project";
}

class OlderSource : public testing::Test {
 protected:
  OlderSource() {
    setenv("XDG_DATA_HOME", (temporary.path() / "data").c_str(), 1);
    source.emplace(temporary.path());
    const Path& colmap = source->paths.colmap_dir;
    EXPECT_TRUE(platform::create_folders(colmap / "sparse"));
    EXPECT_TRUE(platform::move_new(colmap / "authoritative", colmap / "sparse/0"));
    source->change_state([](PipelineStateFile& state) {
      state.inputs.reset();
      state.input_type = ProjectInputType::kImages;
    });
  }
  Result<ValidatedBaseProject> validate() const {
    return validate_base_project(source->paths.id, {});
  }

  const platform::TemporaryFolder temporary;
  std::optional<TestSource> source;
};

TEST_F(OlderSource, CanBeAddedToAsItIs) {
  const std::string before = source->files();
  const auto valid = validate();
  ASSERT_TRUE(valid) << valid.error().text();
  EXPECT_EQ(valid->sparse_model, source->paths.colmap_dir / "sparse/0");
  EXPECT_EQ(valid->names.size(), 2u);
  const auto inspection = inspect_reshoot_source(*valid);
  ASSERT_TRUE(inspection) << inspection.error().text();
  EXPECT_EQ(inspection->source_image_count, 2u);

  const auto context = describe_base_project(valid->paths, valid->metadata, valid->state, "", {});
  ASSERT_TRUE(context) << context.error().text();
  EXPECT_EQ(context->names, valid->names);
  EXPECT_EQ(context->source_batches.at(0).ordinary_image_preparation_version, 1u);
  const auto again =
      reject_reused_source_material(*valid, CaptureFiles{ImageFolder{source->photos}}, {});
  EXPECT_FALSE(again);
  EXPECT_EQ(source->files(), before);
}

TEST_F(OlderSource, MayHaveItsLastModelBesideTheFirst) {
  const Path& colmap = source->paths.colmap_dir;
  const struct {
    const char* model;
    std::function<void(PipelineStateFile&)> record;
  } cases[] = {
      {"sparse-bridge/0",
       [](PipelineStateFile& state) {
         state.bridge_backfill.selected_model = "work/colmap/sparse-bridge/0";
       }},
      {"sparse-full/0",
       [](PipelineStateFile& state) {
         state.reshoot.emplace().recipe.emplace().actual.reconstruction = ReconstructionMode::kFull;
       }},
  };
  for (const auto& [model, record] : cases) {
    std::filesystem::create_directory(colmap / Path(model).parent_path());
    std::filesystem::copy(colmap / "sparse/0", colmap / model);
    source->change_state(record);
    const auto valid = validate();
    ASSERT_TRUE(valid) << valid.error().text();
    EXPECT_EQ(valid->sparse_model, colmap / model);
  }
}

TEST_F(OlderSource, MayHaveLetColmapReadItsFrames) {
  const std::string mismatch = "COLMAP 数据不完整或与图片不匹配，无法直接训练。";
  const Path database = source->paths.colmap_dir / "database.db";
  const Path frame = source->paths.frames_dir / "b0_s0000_frame_0000000001.jpg";
  ASSERT_TRUE(platform::remove_tree(source->paths.colmap_frames_dir));
  source->change_state(
      [](PipelineStateFile& state) { state.ordinary_image_preparation_version.reset(); });
  EXPECT_EQ(validate().error().detail(), mismatch) << "one frame was taken with the phone upright";

  source->write(frame, media::fixtures::jpeg({64, 48}));
  const auto valid = validate();
  ASSERT_TRUE(valid) << valid.error().text();
  EXPECT_EQ(valid->colmap_frames, source->paths.frames_dir);
  const std::string identity = *compute_base_project_identity(*valid);

  // Another picture of the same size, at the same time.
  const auto time = std::filesystem::last_write_time(frame);
  std::string bytes = *platform::read_file(frame);
  ++bytes.end()[-3];
  source->write(frame, bytes);
  std::filesystem::last_write_time(frame, time);
  EXPECT_NE(*compute_base_project_identity(*validate()), identity);

  reconstruction::change_database(database, "DELETE FROM descriptors WHERE image_id=2");
  EXPECT_EQ(validate().error().detail(), mismatch);
}

TEST_F(OlderSource, EachDamageHasItsSentence) {
  const struct {
    std::function<void()> damage;
    std::string sentence;
  } cases[] = {
      {[&] { source->write(source->paths.frames_dir / "more.jpg", "-"); },
       "原项目的 COLMAP 专用图片不完整或与原始帧不一致，无法安全进行增量补拍"},
      {[&] { ASSERT_TRUE(platform::remove_file(source->paths.frames_dir / "more.jpg")); }, ""},
      {[&] {
         source->change_state(
             [](PipelineStateFile& state) { state.panorama = media::FrameSizePlan(); });
       },
       "Invalid source projection/camera mapping"},
      {[&] {
         source->change_state([](PipelineStateFile& state) {
           state.reshoot.emplace().recipe.emplace().actual.reconstruction =
               ReconstructionMode::kFull;
         });
       },
       "稀疏重建没有可用的注册图像或三维点"},
      {[&] { ASSERT_TRUE(platform::remove_tree(source->paths.colmap_frames_dir)); },
       "原项目使用旧版或未知的 COLMAP 图片处理语义"},
      {[&] {
         source->change_state(
             [](PipelineStateFile& state) { state.ordinary_image_preparation_version = 2; });
       },
       "Unsupported source image preparation policy"},
  };
  for (const auto& [damage, sentence] : cases) {
    damage();
    const auto valid = validate();
    EXPECT_EQ(valid.has_value(), sentence.empty());
    EXPECT_THAT(valid ? "" : valid.error().text(), testing::HasSubstr(sentence));
  }
}

}  // namespace
}  // namespace torvane::pipeline
