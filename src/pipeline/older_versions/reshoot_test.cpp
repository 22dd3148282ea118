// Photos that join a finished project, today and as earlier versions have begun it.
#include "pipeline/older_versions/reshoot_work.h"
#include "pipeline/older_versions/test_earlier_project.h"
#include "pipeline/reshoot/frozen_frame.h"
#include "pipeline/stages/scripted_captures.h"
#include "pipeline/test_reshoot.h"

namespace torvane::pipeline {
namespace {

using project::ProjectPaths;
using testing::HasSubstr;

class EarlierReshoot : public ReshootTest {
 protected:
  const platform::TemporaryFolder folder;
};

TEST_F(EarlierReshoot, GoesOnAsOneOfTodayDoes) {
  const ProjectPaths first = projects.make({sample / "first"});
  generate(first);
  const auto before = all_files(first.root);
  const ProjectPaths grown = add_photos(projects, first, sample / "later");
  generate(grown);
  EXPECT_EQ(all_files(first.root), before);
  const PipelineStateFile state = *load_pipeline_state(grown);
  EXPECT_EQ(state.inputs->source_adoption.size(), 1);
  EXPECT_GT(state.reshoot->connection_proof->new_registered, 5);
  EXPECT_TRUE(*stands_in_same_frame(first.colmap_dir / "authoritative",
                                    grown.colmap_dir / "authoritative",
                                    state.inputs->sources.front().names));

  for (const char* layout : {"reshoot-features", "reshoot-reconstruction"}) {
    SCOPED_TRACE(layout);
    const ProjectPaths earlier = make_earlier_project(layout, grown, folder.path() / layout);
    generate(earlier);
    EXPECT_TRUE(platform::is_file(earlier.root / "final.ply"));
    EXPECT_GT(load_pipeline_state(earlier)->reshoot->connection_proof->new_registered, 5);
  }
}

TEST_F(EarlierReshoot, AddsToEarlierProjects) {
  const ProjectPaths first = projects.make({sample / "first"});
  generate(first);
  for (const char* layout : {"source-first", "source-imported"}) {
    SCOPED_TRACE(layout);
    const ProjectPaths earlier = make_earlier_project(layout, first, folder.path() / layout);
    const auto before = all_files(earlier.root);
    const ProjectPaths grown = add_photos(projects, earlier, sample / "later");
    generate(grown);
    EXPECT_GT(load_pipeline_state(grown)->reshoot->connection_proof->new_registered, 5);
    EXPECT_EQ(all_files(earlier.root), before);
  }
}

// With a COLMAP that notes what it is told.
class EarlierReshootWork : public ScriptedCaptures {
 protected:
  EarlierReshootWork() : finished(folder / "finished") {
    photos("later", 2, {64, 48});
    colmap_finds("b1_s0000_frame_");
    script(engines.brush, fmt::format(R"(cd {}
for word; do [ "$last" != --export-path ] || export=$word; last=$word; done
[ ! "$export" ] || cp model.ply $export/final.ply.tmp)",
                                      folder.native()));
    write_file(
        folder / "manifest.json",
        fmt::format(R"({{"brush":{{"runtimeBinarySha256":"{}","nativeColmapModelIds":[1]}}}})",
                    *sha256_file(engines.brush)));
    write_file(folder / "model.ply", reconstruction::TestModel().add({}).add({{"x", 2}}).text());
    grown = add_photos(projects, finished.paths, folder / "later");
    EXPECT_EQ(generate(grown), "");
    EXPECT_EQ(work(), kAll);
  }
  // The new photos under names that begin so, beside those of the finished project.
  void colmap_finds(const char* prefix) {
    auto scene = *read_colmap_sparse_model(finished.paths.colmap_dir / "authoritative",
                                           reconstruction::ModelForm::kBinary);
    for (uint32_t i = 0; i < 2; ++i)
      scene.images.push_back({.image_id = 3 + i,
                              .camera_id = 1,
                              .name = fmt::format("{}{:010}.jpg", prefix, i),
                              .observations = {{1, 2}}});
    reconstruction::write_database(scene, folder / "known.db");
    EXPECT_TRUE(write_colmap_model_binary(scene, folder / "model-1"));
    write("run", "0\n");
  }
  // Of all engines.
  Names work() {
    Names found = steps();
    std::erase(found, "--help");
    for (const char* first_option : {"--total-train-iters", "--sh-degree"})
      std::ranges::replace(found, first_option, "trainer");
    return found;
  }
  static void change_state(const ProjectPaths& paths,
                           const std::function<void(PipelineStateFile&)>& change) {
    PipelineStateFile changed = state(paths);
    change(changed);
    ASSERT_TRUE(save_pipeline_state(paths, changed));
  }

  const Names kAll = {"feature_extractor", "matches_importer", "mapper", "trainer"};
  const TestSource finished;
  ProjectPaths grown;
};

TEST_F(EarlierReshootWork, IsUsedAgainAsFarAsItIsWhole) {
  using Project = const ProjectPaths&;
  const auto remove = [](const char* what) {
    return [=](Project p) { ASSERT_TRUE(platform::remove_tree(p.work_dir / what)); };
  };
  const auto damage = [](const char* what) {
    return [=](Project p) { write_file(p.work_dir / what, "damaged"); };
  };
  const auto nothing = [](Project) {};
  constexpr std::string_view kNoPicture = "a picture is gone",
                             kDamagedPicture = "a picture is damaged",
                             kOtherProject = "the project had other pictures",
                             kNoName = "a name leads out of its folder";
  const char* new_picture = "frames/reshoot_b1_0000000001.jpg";
  const struct {
    std::string layout;
    std::string_view name;
    std::function<void(Project)> change;
    Names steps;
  } cases[] = {
      {"reshoot-new", "", nothing, kAll},
      {"reshoot-frames", "", nothing, kAll},
      {"reshoot-frames", "no mask", remove("masks/reshoot_b1_0000000001.jpg.png"), kAll},
      {"reshoot-features", "", nothing, {"matches_importer", "mapper", "trainer"}},
      {"reshoot-matches", "", nothing, {"mapper", "trainer"}},
      {"reshoot-reconstruction", "", nothing, {"trainer"}},
      {"reshoot-training", "", nothing, {}},
      {"reshoot-matches",
       "settings of another trainer",
       [](Project p) {
         change_state(p, [](auto& it) {
           it.reshoot->recipe->normal_parameters_version.reset();
           it.reshoot->recipe->warm_parameters.emplace();
           it.generation_policy.reset();
         });
       },
       {"mapper", "trainer"}},
      {"reshoot-first-reconstruction", "", nothing, {"trainer"}},
      {"reshoot-reconstruction", "no sparse model", remove("colmap/sparse"), {"mapper", "trainer"}},
      {"reshoot-reconstruction",
       "half a model",
       damage("colmap/sparse/images.bin"),
       {"mapper", "trainer"}},
      {"reshoot-reconstruction", "no database", remove("colmap/database.db"), kAll},
      {"reshoot-reconstruction", "no database any more", damage("colmap/database.db"), kAll},
      {"reshoot-reconstruction",
       "changes that nobody knows",
       damage("colmap/database.db-journal"),
       {"trainer"}},
      {"reshoot-reconstruction", kNoPicture, remove(new_picture), kAll},
      {"reshoot-reconstruction", kDamagedPicture,
       [=](Project p) { write_file(p.work_dir / new_picture, "not a picture any more"); }, kAll},
      {"reshoot-frames", kNoName,
       [](Project p) {
         change_state(p, [](auto& it) {
           std::string& name = it.reshoot->recipe->new_names.back();
           name = "../frames/" + name;
         });
       },
       kAll},
      {"reshoot-reconstruction", kOtherProject,
       [](Project p) {
         change_state(p, [](auto& it) { it.reshoot->recipe->source_names.pop_back(); });
       },
       kAll},
      {"reshoot-reconstruction",
       "no copy of the project",
       remove("colmap/base-model"),
       {"trainer"}},
      {"reshoot-training",
       "half a trained model",
       damage("brush/attempt-0-0/final.ply.tmp"),
       {"trainer"}},
      {"reshoot-training", "no trained model", remove("brush/attempt-0-0"), {"trainer"}},
  };
  const std::string before = finished.files();
  for (const auto& [layout, name, change, expected] : cases) {
    SCOPED_TRACE(fmt::format("{}: {}", layout, name));
    const ProjectPaths earlier = make_earlier_project(layout, grown, folder / "earlier");
    change(earlier);
    const bool prepared = layout != "reshoot-new" && name != kNoPicture &&
                          name != kDamagedPicture && name != kOtherProject && name != kNoName;
    colmap_finds(prepared ? "reshoot_b1_" : "b1_s0000_frame_");
    EXPECT_EQ(generate(earlier), "");
    EXPECT_EQ(work(), expected);
    EXPECT_EQ(platform::read_file(earlier.root / "final.ply").value_or(""),
              *platform::read_file(folder / "model.ply"));
    // Which can then be added to in its turn.
    EXPECT_TRUE(project::upsert_indexed_project(earlier.id, earlier.root));
    const auto source = validate_base_project(earlier.id, {});
    EXPECT_TRUE(source) << source.error().text();
  }
  EXPECT_EQ(finished.files(), before);
}

TEST_F(EarlierReshootWork, OfTheFirstVersionsNeedsSettingsThatAreKnown) {
  const ProjectPaths earlier =
      make_earlier_project("reshoot-first-reconstruction", grown, folder / "earlier");
  const auto result = dispatch_generation_run(
      {.paths = earlier, .engines = engines, .configuration_inferred = true}, run);
  ASSERT_FALSE(result);
  EXPECT_THAT(result.error().text(), HasSubstr("旧任务的历史参数"));
  EXPECT_EQ(work(), Names());
}

TEST_F(EarlierReshootWork, IsNotLostWhenTheRunIsStoppedWhileItTakesItOver) {
  const ProjectPaths earlier =
      make_earlier_project("reshoot-reconstruction", grown, folder / "earlier");
  process::RunContext stopped;
  stopped.progress = [&](const process::StepProgress& step) {
    if (step.message == "正在准备补拍画面") stopped.cancel.cancel();
  };
  EXPECT_FALSE(dispatch_generation_run({.paths = earlier, .engines = engines}, stopped));
  EXPECT_FALSE(state(earlier).inputs);
  colmap_finds("reshoot_b1_");
  EXPECT_EQ(generate(earlier), "");
  EXPECT_EQ(work(), Names{"trainer"});
  EXPECT_FALSE(platform::path_exists(earlier.colmap_dir / "earlier-base-model"));
}

TEST_F(EarlierReshootWork, PublishesATrainedModelWhateverElseIsGone) {
  const ProjectPaths earlier = make_earlier_project("reshoot-training", grown, folder / "earlier");
  ASSERT_TRUE(platform::remove_tree(earlier.frames_dir));
  ASSERT_TRUE(platform::remove_file(earlier.colmap_dir / "database.db"));
  EXPECT_EQ(generate(earlier), "");
  EXPECT_EQ(work(), Names());
}

TEST_F(EarlierReshootWork, SaysThatFewPhotosHaveJoined) {
  const ProjectPaths earlier = make_earlier_project("reshoot-training", grown, folder / "earlier");
  change_state(earlier, [](PipelineStateFile& it) { it.reshoot->registered_reshoot_count = 0; });
  const auto result = dispatch_generation_run({.paths = earlier, .engines = engines}, run);
  ASSERT_TRUE(result) << result.error().text();
  EXPECT_THAT(result->warning.value_or(""), HasSubstr("补拍画面成功加入 0/2，"));
}

// They could never be cut into flat ones.
TEST_F(EarlierReshootWork, PanoramasThatNothingDescribesAreMadeAnew) {
  const ProjectPaths earlier = make_earlier_project("reshoot-frames", grown, folder / "earlier");
  pipeline::Run later{
      .context = run, .engines = engines, .paths = earlier, .project = {}, .state = state(earlier)};
  EXPECT_EQ(inspect_reshoot_work(later)->pictures.size(), 2u);
  later.state.reshoot->recipe->options.projection = VideoProjection::kEquirectangular;
  EXPECT_THAT(inspect_reshoot_work(later)->pictures, testing::IsEmpty());
}

TEST_F(EarlierReshootWork, SaysWhyItCantGoOn) {
  const auto state = [](const std::function<void(PipelineStateFile&)>& change) {
    return [=](const ProjectPaths& paths) { change_state(paths, change); };
  };
  const auto recipe = [&](const std::function<void(ReshootRecipe&)>& change) {
    return state([=](PipelineStateFile& it) { change(*it.reshoot->recipe); });
  };
  const std::string no_history = "旧任务的历史参数或初始化数据不完整，无法安全继续";
  const struct {
    std::function<void(const ProjectPaths&)> change;
    std::string sentence;
  } cases[] = {
      {recipe([](ReshootRecipe& it) { it.version = 1; }), "Unsupported reshoot recipe"},
      {recipe([](ReshootRecipe& it) { it.normal_parameters_version = 2; }),
       "Unsupported reshoot recipe"},
      {recipe([](ReshootRecipe& it) { it.stored_input_identity = "of other photos"; }),
       "INPUT_CHANGED: 素材文件已发生变化"},
      {[](const ProjectPaths& paths) {
         auto changed = *project::read_verified_metadata(paths.root, paths.id);
         changed.reshoot.reset();
         ASSERT_TRUE(project::save_project_metadata(paths, changed));
       },
       no_history},
      {[&](const ProjectPaths&) {
         finished.change_state([](PipelineStateFile& it) { it.planner_enabled ^= true; });
       },
       "原项目已发生变化"},
      {[&](const ProjectPaths&) { ASSERT_TRUE(platform::remove_tree(finished.paths.root)); },
       "原项目已被删除或移动"},
  };
  for (const auto& [change, sentence] : cases) {
    const ProjectPaths earlier = make_earlier_project("reshoot-matches", grown, folder / "earlier");
    change(earlier);
    EXPECT_THAT(generate(earlier), HasSubstr(sentence));
    EXPECT_EQ(work(), Names());
    EXPECT_FALSE(ScriptedCaptures::state(earlier).inputs);
    EXPECT_TRUE(platform::is_file(earlier.colmap_dir / "database.db"));
  }
}

}  // namespace
}  // namespace torvane::pipeline
