// Unfinished projects of one capture, from versions that kept only flags, go on.
#include "pipeline/dispatch.h"
#include "pipeline/older_versions/test_earlier_project.h"
#include "pipeline/run/test_project.h"
#include "project/project_documents.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::pipeline {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using Names = std::vector<std::string>;

class ClassicProjects : public reconstruction::ScriptedColmap {
 protected:
  ClassicProjects() {
    finished.change_state([](PipelineStateFile& state) {
      state.generation_policy = presets::GenerationPolicy();
      state.input_type = ProjectInputType::kImages;
      state.inputs->sources[0].frames = state.frames;
    });
    reconstruction::change_database(
        finished.paths.colmap_dir / "database.db",
        "ALTER TABLE cameras ADD COLUMN prior_focal_length; UPDATE cameras SET "
        "prior_focal_length=0; UPDATE two_view_geometries SET rows=100,data=zeroblob(800)");
    // What COLMAP finds, by the first letter of the pictures' names.
    keep_known('b', finished.paths, "authoritative");
    keep_known('f', make("reconstruction"), "sparse/0");
    answers(Names(40, fmt::format(R"(cd {}
folder=$(dirname $3)
case $1 in
  feature_extractor|exhaustive_matcher) cp known-$(ls $folder/../frames | head -c 1)/database.db $3;;
  mapper) mkdir -p $output/0; cp known-$(ls $folder/../frames | head -c 1)/*.bin $output/0;;
esac)",
                                  folder.native())));
    write("model.ply", reconstruction::TestModel().add({}).add({{"x", 2}}).text());
    script(engines.brush, fmt::format(R"(cd {}
for word; do [ "$last" != --export-path ] || export=$word; last=$word; done
cp model.ply $export/final.ply.tmp)",
                                      folder.native()));
    write("manifest.json",
          fmt::format(R"({{"brush":{{"runtimeBinarySha256":"{}","nativeColmapModelIds":[1]}}}})",
                      *sha256_file(engines.brush)));
  }

  void keep_known(char letter, const project::ProjectPaths& paths, const char* model) const {
    const Path known = folder / fmt::format("known-{}", letter);
    std::filesystem::copy(paths.colmap_dir / model, known);
    std::filesystem::copy(paths.colmap_dir / "database.db", known);
  }
  project::ProjectPaths make(const std::string& ended_after) const {
    return make_earlier_project("classic-" + ended_after, finished.paths, folder / "earlier");
  }

  // The engines that it took; a failure's text, when it failed.
  Names go_on(const project::ProjectPaths& paths) {
    command_lines();
    const auto result = dispatch_generation_run({.paths = paths, .engines = engines}, run);
    if (!result) return {result.error().text()};
    EXPECT_EQ(result->final_ply, paths.root / "final.ply");
    EXPECT_EQ(result->registered_images, 2u);
    Names steps;
    for (const std::string& line : command_lines())
      steps.push_back(line.starts_with("--") ? "trainer" : line.substr(0, line.find(' ')));
    steps.erase(std::ranges::unique(steps).begin(), steps.end());  // one for each camera
    return steps;
  }

  static std::string final_model(const project::ProjectPaths& paths) {
    return platform::read_file(paths.root / "final.ply").value_or("");
  }

  const TestSource finished{folder};
  const RunScopeGuard scope = presets::enter_config_scope(quick_config());
};

TEST_F(ClassicProjects, GoOnBehindTheirLastStage) {
  const std::string trained = final_model(finished.paths);
  const std::string model = *platform::read_file(folder / "model.ply");
  const std::vector<std::pair<const char*, Names>> cases = {
      {"new", {"feature_extractor", "exhaustive_matcher", "mapper", "trainer"}},
      {"frames", {"feature_extractor", "exhaustive_matcher", "mapper", "trainer"}},
      {"features", {"exhaustive_matcher", "mapper", "trainer"}},
      {"matches", {"mapper", "trainer"}},
      {"reconstruction", {"trainer"}},
      {"training", {}}};
  for (const auto& [last, steps] : cases) {
    SCOPED_TRACE(last);
    const auto paths = make(last);
    EXPECT_EQ(go_on(paths), steps);
    EXPECT_EQ(final_model(paths), steps.empty() ? trained : model);
    EXPECT_EQ(load_pipeline_state(paths)->inputs.has_value(), !steps.empty());
  }
}

TEST_F(ClassicProjects, LoseNothingWhereverTheyAreStopped) {
  const std::string trained = final_model(finished.paths);
  const auto paths = make("training");
  command_lines();
  for (int moment = 1;; ++moment) {
    process::RunContext stopped;
    int reports = 0;
    stopped.progress = [&](const process::StepProgress&) {
      if (++reports == moment) stopped.cancel.cancel();
    };
    const auto result = dispatch_generation_run({.paths = paths, .engines = engines}, stopped);
    if (result) break;
    ASSERT_TRUE(result.error().is_cancelled()) << result.error().text();
  }
  EXPECT_EQ(final_model(paths), trained);
  EXPECT_THAT(command_lines(), IsEmpty());
}

TEST_F(ClassicProjects, SayWhyTheyCannotGoOn) {
  const auto refusal = [&](const std::function<void(PipelineStateFile&)>& change) {
    const auto paths = make("features");
    PipelineStateFile changed = load_pipeline_state(paths).value();
    change(changed);
    EXPECT_TRUE(save_pipeline_state(paths, changed));
    const Names said = go_on(paths);
    EXPECT_TRUE(platform::path_exists(paths.frames_dir / "frame_000001.jpg"));
    EXPECT_FALSE(load_pipeline_state(paths)->inputs);
    return said.at(0);
  };
  EXPECT_THAT(refusal([](auto& changed) { changed.input_type = ProjectInputType::kVideo; }),
              HasSubstr("项目输入类型与检查点不一致"));
  EXPECT_THAT(refusal([](auto& changed) {
                changed.panorama = media::FrameSizePlan{.source_sha256 = "of another"};
              }),
              HasSubstr("INPUT_CHANGED"));
}

TEST_F(ClassicProjects, LeaveTheUsersFilesAlone) {
  const auto paths = make("reconstruction");
  const Path picture = paths.frames_dir / "mine.jpg";
  TestSource::write(picture, "of the user");
  EXPECT_EQ(go_on(paths), Names{"trainer"});
  EXPECT_EQ(*platform::read_file(picture), "of the user");
}

struct Damage {
  const char* name;
  std::function<void(const project::ProjectPaths&)> happen;
  Names steps;  // that it takes to get on
};

TEST_F(ClassicProjects, MakeAnewWhatIsDamaged) {
  const auto cut = [](const char* file) {
    return [=](const project::ProjectPaths& paths) {
      std::filesystem::resize_file(paths.work_dir / file,
                                   std::filesystem::file_size(paths.work_dir / file) / 2);
    };
  };
  const auto remove = [](const char* file) {
    return [=](const project::ProjectPaths& paths) {
      std::filesystem::remove_all(paths.work_dir / file);
    };
  };
  const Names all = {"feature_extractor", "exhaustive_matcher", "mapper", "trainer"};
  const std::vector<Damage> cases = {
      {"no wishes",
       [](const project::ProjectPaths& paths) {
         PipelineStateFile changed = load_pipeline_state(paths).value();
         changed.generation_policy.reset();
         changed.brush_complete = false;
         EXPECT_TRUE(save_pipeline_state(paths, changed));
       },
       {"trainer"}},
      {"no trained model", remove("brush/final.ply.tmp"), {"trainer"}},
      {"half a trained model", cut("brush/final.ply.tmp"), {"trainer"}},
      {"no sparse model", remove("colmap/sparse"), {"mapper", "trainer"}},
      {"half a sparse model", cut("colmap/sparse/0/points3D.bin"), {"mapper", "trainer"}},
      {"neither a sparse model nor matches",
       [&](const project::ProjectPaths& paths) {
         remove("colmap/sparse")(paths);
         reconstruction::change_database(paths.colmap_dir / "database.db",
                                         "DELETE FROM two_view_geometries");
       },
       {"exhaustive_matcher", "mapper", "trainer"}},
      {"no pictures for COLMAP", remove("colmap_frames"), {"trainer"}},
      {"no database", remove("colmap/database.db"), all},
      {"half a database", cut("colmap/database.db"), all},
      {"an empty database",
       [](const project::ProjectPaths& paths) {
         TestSource::write(paths.colmap_dir / "database.db", "");
       },
       all},
      {"a picture less", remove("frames/frame_000001.jpg"), all},
      {"half a picture", cut("colmap_frames/frame_000002.jpg"), all}};
  for (const auto& [name, happen, steps] : cases) {
    SCOPED_TRACE(name);
    // Without a model that is finished, which needs nothing else.
    const auto paths =
        make(name == std::string_view("half a trained model") ? "training" : "reconstruction");
    happen(paths);
    EXPECT_EQ(go_on(paths), steps);
    EXPECT_EQ(final_model(paths), *platform::read_file(folder / "model.ply"));
  }
}

TEST_F(ClassicProjects, PublishATrainedModelWhateverElseIsGone) {
  const std::string trained = final_model(finished.paths);
  for (const char* gone : {"frames", "colmap_frames", "colmap/database.db", "brush/dataset"}) {
    SCOPED_TRACE(gone);
    const auto paths = make("training");
    std::filesystem::remove_all(paths.work_dir / gone);
    EXPECT_EQ(go_on(paths), Names());
    EXPECT_EQ(final_model(paths), trained);
  }
  const auto paths = make("training");
  ASSERT_TRUE(project::update_project_metadata(paths.root, paths.id, [&](auto& project) {
    project.source_path = folder / "a drive that is away";
    return Result<>();
  }));
  EXPECT_EQ(go_on(paths), Names());
  EXPECT_EQ(final_model(paths), trained);
}

// Earlier versions took sparse models that COLMAP had made elsewhere.
TEST_F(ClassicProjects, TakeAReconstructionFromElsewhereAsItIs) {
  const Path own = folder / "own";
  for (int i = 0; i < 2; ++i)
    TestSource::write(own / fmt::format("images/b0_s0000_frame_{:010}.jpg", i),
                      media::fixtures::jpeg({64, 48}));
  std::filesystem::copy(authoritative_model(finished.paths), own / "sparse");
  std::filesystem::copy(database_path(finished.paths), own / "database.db");
  PipelineStateFile state;
  state.inputs = InputCheckpoint{
      .request = {ReconstructionInput{
          {.model = own / "sparse", .images = own / "images", .database = own / "database.db"}}},
      .imported_reconstruction = true};
  const auto project = create_project_folder(
      {.name = "garden", .folder_name = "own", .projects_root = folder / "projects"}, state);
  ASSERT_TRUE(project) << project.error().text();
  const Path& trainer = engines.brush;
  ASSERT_TRUE(platform::rename_replacing(trainer, folder / "trainer"));
  script(trainer, "exit 1");
  ASSERT_NE(go_on(project->paths), Names{"trainer"});

  // Once it is taken in, the user may put it away.
  ASSERT_TRUE(platform::rename_replacing(folder / "trainer", trainer));
  ASSERT_TRUE(platform::move_new(own, folder / "away"));
  EXPECT_EQ(go_on(project->paths), Names{"trainer"});
  EXPECT_EQ(final_model(project->paths), *platform::read_file(folder / "model.ply"));
}

// With the engines of this machine and a small capture.
TEST(ClassicGeneration, ATrueReconstructionIsKnownAgain) {
  const TestProjects projects;
  process::RunContext context;
  const Path video = projects.engines.root.parent_path() / "sample/small/walk.mp4";
  const auto finished = projects.make({video});
  ASSERT_TRUE(dispatch_generation_run({.paths = finished, .engines = projects.engines}, context));
  ASSERT_TRUE(project::update_project_metadata(finished.root, finished.id, [&](auto& project) {
    project.source_path = video;
    return Result<>();
  }));
  const auto paths = make_earlier_project("classic-reconstruction", finished,
                                          finished.root.parent_path() / "earlier");
  std::set<PipelineStage> stages;
  context.progress = [&](const process::StepProgress& step) {
    if (step.stage) stages.insert(*step.stage);
  };
  const auto result =
      dispatch_generation_run({.paths = paths, .engines = projects.engines}, context);
  ASSERT_TRUE(result) << result.error().text();
  EXPECT_EQ(result->final_ply, paths.root / "final.ply");
  EXPECT_FALSE(stages.contains(PipelineStage::kMatching));
}

}  // namespace
}  // namespace torvane::pipeline
