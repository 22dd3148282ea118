// Captures that are added to a finished project, with a scripted COLMAP.
#include "pipeline/reshoot/base_project/base_project.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/run/test_finished_project.h"
#include "pipeline/stages/scripted_captures.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class AddedPhotos : public ScriptedCaptures {
 protected:
  // A project that adds the photos of "house" to a finished one of "garden".
  project::ProjectPaths add_house_to_garden(bool fallback, const ReshootPlan& plan = {}) {
    const auto paths = projects.make({folder / "house"});
    colmap_knows(garden);
    mapper_makes(1, garden);
    add_to_finished_project(paths,
                            {.names = garden,
                             .picture = folder / "garden/0.jpg",
                             .model = folder / "model-1",
                             .database = folder / "known.db",
                             .mask = folder / "garden/0.jpg"},
                            fallback, plan);
    colmap_knows(both(garden, added));
    return paths;
  }
  // Whether each run of the mapper went on from the finished project's model.
  std::vector<bool> grew() {
    std::vector<bool> found;
    for (const std::string& line : command_lines())
      if (line.starts_with("mapper"))
        found.push_back(line.contains("/base-model") &&
                        line.contains("--Mapper.fix_existing_frames 1") &&
                        line.contains("--Mapper.constant_camera_list_path"));
    return found;
  }

  const Names added = {picture(0, 0, 1), picture(0, 1, 1)};
};

TEST_F(AddedPhotos, JoinTheFrozenModel) {
  const auto paths = add_house_to_garden(false);
  mapper_makes(1, both(garden, added));
  generate(paths);
  const Names once = {"feature_extractor", "matches_importer", "mapper"};
  EXPECT_EQ(steps(), once);
  EXPECT_EQ(registered(paths), both(garden, added));
  EXPECT_TRUE(platform::is_file(paths.work_dir / "masks" / (garden[0] + ".png")));
  EXPECT_EQ(platform::read_file(paths.colmap_dir / "source-1-group-0.txt"),
            added[0] + "\n" + added[1] + "\n");
  const std::string pairs = *platform::read_file(paths.colmap_dir / "input-pairs.txt");
  EXPECT_EQ(lines(pairs).size(), 3u * 2u + 1u);
  EXPECT_EQ(state(paths).reshoot->connection_proof->new_registered, 2u);
  const std::string snapshot = fmt::format("work/{}/", kReshootSnapshotFolder);
  for (const char* name : {"snapshot.json", "colmap/database.db", "colmap/sparse/images.bin"})
    EXPECT_EQ(std::ranges::count(state(paths).artifact_manifests.entries["prepared"].files,
                                 snapshot + name, &ArtifactFile::relative_path),
              1)
        << name;
  generate(paths);
  EXPECT_THAT(steps(), ElementsAre());

  // What COLMAP has made is lost: it begins again with the project's model.
  ASSERT_TRUE(platform::remove_tree(paths.colmap_dir));
  generate(paths);
  EXPECT_EQ(steps(), once);
  EXPECT_EQ(registered(paths), both(garden, added));
}

TEST_F(AddedPhotos, CantGoOnWithADamagedCopyOfTheProject) {
  for (const char* damaged : {"snapshot.json", "frames"}) {
    const auto paths = add_house_to_garden(false);
    mapper_makes(1, both(garden, added));
    generate(paths);
    const std::string base = *platform::read_file(base_database(paths));
    write_file(base_database(paths), "damaged");
    EXPECT_THAT(generate(paths), HasSubstr("请重新把新素材添加到原项目"));
    write_file(base_database(paths), base);
    ASSERT_TRUE(platform::remove_tree(paths.work_dir / kReshootSnapshotFolder / damaged));
    // Whether the run needs the copy for the database or for the pictures.
    EXPECT_THAT(generate(paths), HasSubstr("请重新把新素材添加到原项目")) << damaged;
    ASSERT_TRUE(platform::remove_tree(paths.colmap_dir));
    EXPECT_THAT(generate(paths), HasSubstr("请重新把新素材添加到原项目")) << damaged;
  }
}

TEST_F(AddedPhotos, OnlyJoinTheProjectThatTheUserHasSeen) {
  const TestSource source(folder / "finished");
  const auto paths = projects.make({folder / "house"});
  auto metadata = *project::read_verified_metadata(paths.root, paths.id);
  metadata.reshoot.emplace().base_project_id = source.paths.id;
  ASSERT_TRUE(project::save_project_metadata(paths, metadata));
  PipelineStateFile begun = state(paths);
  begun.reshoot.emplace().recipe.emplace().options.source_identity =
      compute_base_project_identity(*validate_base_project(source.paths.id, {})).value();
  ASSERT_TRUE(save_pipeline_state(paths, begun));

  source.change_state([](PipelineStateFile& changed) { changed.planner_enabled ^= true; });
  EXPECT_THAT(generate(paths), HasSubstr("原项目已发生变化"));
  ASSERT_TRUE(platform::remove_tree(source.paths.root));
  EXPECT_THAT(generate(paths), HasSubstr("原项目已被删除或移动"));
  EXPECT_FALSE(platform::path_exists(paths.work_dir / kReshootSnapshotFolder));
}

TEST_F(AddedPhotos, ThatDontJoinAreTriedInOtherWays) {
  for (const bool fallback : {false, true}) {
    const auto paths = add_house_to_garden(fallback);
    EXPECT_THAT(generate(paths), HasSubstr("补拍画面没有成功加入原项目"));
    std::vector<bool> expected = {true, true};
    if (fallback) expected.push_back(false);
    EXPECT_EQ(grew(), expected);
    EXPECT_EQ(state(paths).reshoot->recipe->actual.reconstruction,
              fallback ? ReconstructionMode::kFull : ReconstructionMode::kIncremental);
  }
}

TEST_F(AddedPhotos, CanMakeTheModelAnew) {
  const auto paths = add_house_to_garden(false, {ReconstructionMode::kFull, TrainingMode::kCold});
  mapper_makes(1, both(garden, added));
  generate(paths);
  const std::string commands = join(command_lines(), "\n");
  EXPECT_THAT(commands, HasSubstr("\nexhaustive_matcher "));
  EXPECT_THAT(commands, HasSubstr("\nmapper "));
  EXPECT_FALSE(commands.contains("base-model"));
  EXPECT_EQ(registered(paths), both(garden, added));
}

TEST_F(AddedPhotos, NeedOnePictureOfTheProjectInTheModel) {
  auto paths = add_house_to_garden(false, {ReconstructionMode::kFull, TrainingMode::kCold});
  mapper_makes(1, both({garden[2]}, added));
  generate(paths);
  EXPECT_EQ(registered(paths), both({garden[2]}, added));
  paths = add_house_to_garden(false, {ReconstructionMode::kFull, TrainingMode::kCold});
  mapper_makes(1, added);
  EXPECT_EQ(generate(paths), "补拍素材未能与原场景建立联系，已停止生成。");
}

TEST_F(AddedPhotos, NeverMoveTheModel) {
  const auto paths = add_house_to_garden(false);
  mapper_makes(1, both(garden, added));
  auto moved = *read_colmap_sparse_model(folder / "model-1", reconstruction::ModelForm::kBinary);
  moved.images[0].translation[0] += 0.001;
  ASSERT_TRUE(write_colmap_model_binary(moved, folder / "model-1"));
  EXPECT_EQ(generate(paths), "Reshoot reconstruction changed the frozen source coordinate frame");
}

}  // namespace
}  // namespace torvane::pipeline
