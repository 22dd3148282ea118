#include "pipeline/older_versions/saved_training.h"

#include "engines/scripted_engines.h"
#include "pipeline/older_versions/saved_dataset.h"
#include "pipeline/older_versions/test_earlier_project.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/gps_manifest.h"
#include "pipeline/training/initial_model.h"
#include "project/document.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::TestModel;
using testing::HasSubstr;

class SavedTraining : public engines::ScriptedEngines {
 protected:
  SavedTraining() {
    script(engines.brush, fmt::format(R"(cd {}
for word; do [ "$last" != --export-path ] || export=$word; last=$word; done
cp earlier/state.json begun.json; [ ! "$export" ] || cp model.ply $export/final.ply.tmp)",
                                      folder.native()));
    TestSource::write(
        folder / "manifest.json",
        fmt::format(R"({{"brush":{{"runtimeBinarySha256":"{}","nativeColmapModelIds":[1]}}}})",
                    *sha256_file(engines.brush)));
    TestSource::write(folder / "model.ply", TestModel().add({}).add({{"x", 2}}).text());
    finished.change_state([&](PipelineStateFile& state) {
      state.inputs->sources[0].frames = state.frames;
      pipeline::Run run = make_run(finished.paths, state);
      EXPECT_TRUE(prepare_training_dataset(run));
      state = run.state;
      state.brush_training.resolved = {.preset = {.total_steps = 77, .max_splats = 900}};
    });
    paths = make_earlier_project("saved-training", finished.paths, folder / "earlier");
  }

  pipeline::Run make_run(const project::ProjectPaths& project, PipelineStateFile state) {
    return {.context = context,
            .engines = engines,
            .paths = project,
            .project = json::read_file<project::ProjectMetadata>(project.project_file).value(),
            .state = std::move(state)};
  }
  Result<bool> finish() {
    pipeline::Run run = make_run(paths, load_pipeline_state(paths).value());
    const auto done = finish_saved_training(run, paths.colmap_dir / "sparse/0");
    EXPECT_EQ(run.result.has_value(), done == true);
    return done;
  }
  void change_state(const std::function<void(PipelineStateFile&)>& change) const {
    PipelineStateFile state = load_pipeline_state(paths).value();
    change(state);
    EXPECT_TRUE(save_pipeline_state(paths, state));
  }
  std::string final_model() const {
    return platform::read_file(paths.root / "final.ply").value_or("");
  }
  // The training then begins anew, with another dataset.
  void expect_no_use() {
    const auto done = finish();
    ASSERT_TRUE(done) << done.error().text();
    EXPECT_FALSE(*done);
    EXPECT_EQ(calls("brush_app"), 0U);
    EXPECT_EQ(final_model(), "");
  }
  // Two captures, the second of which has joined the project of the first.
  void add_captures(TrainingMode training) {
    change_state([&](PipelineStateFile& state) {
      state.reshoot = ReshootState{.recipe = ReshootRecipe{.normal_parameters_version = 1,
                                                           .actual = {.training = training},
                                                           .source_names = {"frame_000001.jpg"},
                                                           .new_names = {"frame_000002.jpg"},
                                                           .init_sha256 = sha256_text(splats)}};
    });
  }

  process::RunContext context;
  const TestSource finished{folder};
  project::ProjectPaths paths;
  const std::string splats = TestModel().add({{"x", 1}}).text();
  Path dataset = folder / "earlier/work/brush/dataset";
};

TEST_F(SavedTraining, EndsInTheModel) {
  const auto done = finish();
  ASSERT_TRUE(done) << done.error().text();
  EXPECT_TRUE(*done);
  EXPECT_EQ(final_model(), *platform::read_file(folder / "model.ply"));
  const std::string trained = *platform::read_file(folder / "calls");
  EXPECT_THAT(trained,
              testing::AllOf(HasSubstr(" " + dataset.native() + "\n"),
                             HasSubstr("--total-train-iters 77 "), HasSubstr("--max-splats 900")));
  EXPECT_EQ(calls("brush_app"), 1U);
  EXPECT_EQ(load_pipeline_state(paths)->stage, PipelineStage::kCompleted);
  EXPECT_FALSE(*finish()) << "that is done";

  // Killed before the model was published.
  ASSERT_TRUE(platform::remove_file(paths.root / "final.ply"));
  ASSERT_TRUE(platform::remove_file(paths.root / "work/publish-transaction.json"));
  TestSource::write(paths.state_file, *platform::read_file(folder / "begun.json"));
  ASSERT_TRUE(finish());
  EXPECT_EQ(calls("brush_app"), 0U);
  EXPECT_EQ(final_model(), *platform::read_file(folder / "model.ply"));
}

TEST_F(SavedTraining, NeedsWhatBelongsTogether) {
  const Path model = dataset / "sparse/0", picture = dataset / "images/frame_000001.jpg";
  const auto change_model =
      [&](const std::function<void(reconstruction::ColmapSparseModel&)>& change) {
        return [=, this] {
          auto changed = *reconstruction::load_validated_sparse_model(model);
          change(changed);
          EXPECT_TRUE(reconstruction::write_colmap_model_binary(changed, model));
        };
      };
  const std::vector<std::pair<const char*, std::function<void()>>> damages = {
      {"another picture",
       [&] {
         TestSource::write(picture,
                           media::fixtures::jpeg({64, 48}, media::fixtures::exif_segment(
                                                               media::fixtures::orientation(1))));
       }},
      {"no room for all splats",
       [&] {
         change_state([](auto& state) { state.brush_training.resolved->preset.max_splats = 1; });
       }},
      {"another place of a picture",
       change_model([](auto& changed) { changed.images[1].translation[0] += 1e-5; })},
      {"another point", change_model([](auto& changed) { changed.points[0].position[2] += 1e-5; })},
      {"a picture too few", change_model([](auto& changed) {
         changed.images.pop_back();
         for (auto& point : changed.points)
           std::erase_if(point.track, [](const auto& seen) { return seen.image_id == 2; });
       })},
      {"no dataset", [&] { EXPECT_TRUE(platform::remove_tree(dataset)); }},
  };
  // Which pictures they were is known from the first attempt on.
  change_state([&](auto& state) {
    state.brush_training.legacy_dataset_identity =
        identify_saved_dataset(dataset, paths.colmap_dir / "sparse/0", {}).value();
  });
  const std::string begun = *platform::read_file(paths.state_file);
  std::filesystem::copy(dataset, folder / "whole", std::filesystem::copy_options::recursive);
  for (const auto& [name, damage] : damages) {
    SCOPED_TRACE(name);
    damage();
    expect_no_use();
    TestSource::write(paths.state_file, begun);
    ASSERT_TRUE(platform::remove_tree(dataset));
    std::filesystem::copy(folder / "whole", dataset, std::filesystem::copy_options::recursive);
  }

  TestSource::write(paths.colmap_dir / "sparse/0/points3D.bin", "half");
  expect_no_use();
  change_state([](auto& state) { state.brush_training.resolved.reset(); });
  EXPECT_FALSE(finish().value());
}

TEST_F(SavedTraining, BeginsWithTheSplatsThatItHad) {
  const Path used = dataset / "init.ply", kept = paths.work_dir / "legacy-training-init.ply";
  add_captures(TrainingMode::kWarm);
  const std::string begun = *platform::read_file(paths.state_file);
  expect_no_use();
  TestSource::write(used, TestModel().add({{"x", 3}}).text());
  expect_no_use();

  for (const Path& there : {used, kept}) {
    SCOPED_TRACE(there);
    TestSource::write(paths.state_file, begun);
    for (const Path& file : {used, kept}) ASSERT_TRUE(platform::remove_file(file));
    TestSource::write(there, splats);
    const auto done = finish();
    ASSERT_TRUE(done) << done.error().text();
    EXPECT_EQ(calls("brush_app --sh-degree"), 1U);
    EXPECT_EQ(*platform::read_file(used), splats);
    EXPECT_EQ(*platform::read_file(kept), splats);
    EXPECT_EQ(load_pipeline_state(paths)->brush_training.legacy_initialization_sha256,
              sha256_text(splats));
    ASSERT_TRUE(platform::remove_file(paths.root / "final.ply"));
    ASSERT_TRUE(platform::remove_file(paths.root / "work/publish-transaction.json"));
    ASSERT_TRUE(platform::remove_tree(paths.brush_dir / "collection-training-0"));
  }

  // Some versions had settings of their own for this.
  TestSource::write(paths.state_file, begun);
  change_state([](PipelineStateFile& state) {
    state.reshoot->recipe->warm_parameters = engines::WarmStartParameters{.lr_mean = 0.5};
  });
  ASSERT_TRUE(finish());
  EXPECT_THAT(*platform::read_file(folder / "calls"), HasSubstr("--sh-degree 0 --lr-mean 0.5 "));
}

// Positions have placed the project, and with it the splats of the one that it adds to.
TEST_F(SavedTraining, KnowsPlacedSplatsAgain) {
  const reconstruction::Similarity placement{.scale = 2, .translation = {5, 6, 7}};
  const Path source = folder / "source.ply", used = dataset / "init.ply";
  TestSource::write(source, splats);
  ASSERT_TRUE(write_placed_splats(source, placement, used, {}));
  const Path model = paths.colmap_dir / "sparse/0", placed = gps_model_path(paths.colmap_dir);
  ASSERT_TRUE(platform::create_folders(placed.parent_path()));
  std::filesystem::copy(model, placed);
  add_captures(TrainingMode::kWarm);
  change_state([&](PipelineStateFile& state) {
    state.gps = GpsCheckpoint{.status = "complete",
                              .transform = placement,
                              .output_identity = *reconstruction::hash_sparse_model_files(model)};
    state.reshoot->recipe->init_georeference = *json::compact_text(placement);
  });
  expect_no_use();  // which project it adds to is not known

  auto project = *json::read_file<project::ProjectMetadata>(paths.project_file);
  project.reshoot = project::ReshootProvenance{.source_final_ply = source};
  ASSERT_TRUE(project::save_json_document(paths.project_file, project));
  context.authorized_roots = {folder / "elsewhere"};
  EXPECT_THAT(finish().error().text(), HasSubstr("素材路径不在设置中授权的目录内"));
  context.authorized_roots.reset();
  const auto done = finish();
  ASSERT_TRUE(done) << done.error().text();
  EXPECT_EQ(calls("brush_app --sh-degree"), 1U);
  EXPECT_THAT(platform::list_folder(paths.work_dir).value(),
              testing::Not(testing::Contains(HasSubstr("init-check"))));
}

}  // namespace
}  // namespace torvane::pipeline
