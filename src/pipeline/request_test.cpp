#include "pipeline/request.h"

#include <gmock/gmock.h>

#include "engines/graphics_cards/gpu_selection.h"
#include "engines/scripted_engines.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/base_project/new_project.h"
#include "platform/random.h"
#include "project/catalog.h"
#include "project/project_documents.h"

namespace torvane::pipeline {
namespace {

class Requests : public engines::ScriptedEngines {
 protected:
  Requests() {
    ready_engines();
    EXPECT_TRUE(platform::write_new_file(folder / "garden.mp4", ""));
    request.inputs = single_input(folder / "garden.mp4");
    request.engines = engines;
    request.intent = {.camera_grouping_policy_version = 2,
                      .intent_id = Uuid{{1}},
                      .project_id = Uuid{{2}},
                      .task_id = Uuid{{1}},
                      .project_path = folder / "projects/garden"};
    request.project_bound = [&](const project::ProjectMetadata& project) -> Result<> {
      bound.push_back(project.name);
      return {};
    };
  }

  GenerationRequest request;
  std::vector<std::string> bound;
  process::RunContext run;
};

TEST_F(Requests, BecomeProjects) {
  request.policy.auto_retry_enabled = false;
  const auto paths = prepare_generation_request(request, run);
  ASSERT_TRUE(paths) << paths.error().text();
  EXPECT_THAT(bound, testing::ElementsAre("garden"));
  EXPECT_EQ(project::find_index_entry(request.intent.project_id)->path, paths->root);

  const PipelineStateFile state = *load_pipeline_state(*paths);
  EXPECT_TRUE(state.creation->ready);
  auto& capture = std::get<CaptureInputs>(request.inputs.value).items[0];
  capture.identity = *compute_input_identity(capture.source);
  EXPECT_EQ(state.inputs->request, request.inputs);
  EXPECT_EQ(state.inputs->camera_grouping_policy_version, 2u);
  EXPECT_EQ(state.generation_policy, request.policy);
  EXPECT_EQ(state.resolution_policy_version, 1u);
  EXPECT_TRUE(state.configuration);
  EXPECT_FALSE(state.gps) << "videos have their own";

  // The run was killed before its task knew of the project.
  EXPECT_EQ(prepare_generation_request(request, run)->root, paths->root);
  EXPECT_EQ(platform::list_folder(folder / "projects")->size(), 1u);
}

TEST_F(Requests, AnotherCardCanBeChosenForTheNextRun) {
  const auto paths = *prepare_generation_request(request, run);
  const auto card = engines::detect_gpu_adapters(engines, true, {})->devices.at(0);
  const auto selection = engines::gpu_selection_for_device(card);
  ASSERT_TRUE(prepare_next_run(paths, engines, selection, run));
  EXPECT_EQ(load_pipeline_state(paths)->resolved_hardware->device_name, card.name);
  // The project comes from another computer.
  ASSERT_TRUE(prepare_next_run(paths, engines, process::GpuSelection{"gpu-elsewhere"}, run));
  EXPECT_EQ(load_pipeline_state(paths)->gpu_selection, selection);
  // Where nobody chooses again, nobody is asked again.
  trainer("brush-cli 1.0.0", kTrainerHelp,
          R"(AdapterInfo { name: "Card A", device_type: DiscreteGpu, number: 7 },
             AdapterInfo { name: "Card B", device_type: DiscreteGpu, number: 0 })");
  ASSERT_TRUE(prepare_next_run(paths, engines, {}, run));
  EXPECT_EQ(load_pipeline_state(paths)->gpu_selection, selection);
}

// An agent may read captures in some folders only, and has to be told of one that is missed.
TEST_F(Requests, GoOnWithoutCapturesThatAreTakenIn) {
  const auto paths = *prepare_generation_request(request, run);
  run.authorized_roots = {folder};
  ASSERT_TRUE(platform::remove_file(folder / "garden.mp4"));
  EXPECT_EQ(prepare_next_run(paths, engines, {}, run).error().file(), folder / "garden.mp4");

  PipelineStateFile state = *load_pipeline_state(paths);
  const auto& capture = std::get<CaptureInputs>(state.inputs->request.value).items[0];
  state.inputs->sources = {{.id = capture.id, .identity = *capture.identity, .names = {"a.jpg"}}};
  ASSERT_TRUE(save_pipeline_state(paths, state));
  for (const Path& pictures : {paths.frames_dir, paths.colmap_frames_dir}) {
    EXPECT_FALSE(prepare_next_run(paths, engines, {}, run));
    ASSERT_TRUE(platform::create_folders(pictures));
    ASSERT_TRUE(platform::write_new_file(pictures / "a.jpg", ""));
  }
  EXPECT_TRUE(prepare_next_run(paths, engines, {}, run));
}

TEST_F(Requests, SeveralCapturesAreOneProject) {
  auto& items = std::get<CaptureInputs>(request.inputs.value).items;
  ASSERT_TRUE(platform::write_new_file(folder / "pond.mp4", ""));
  items.push_back({.id = "second", .source = {VideoFile{folder / "pond.mp4"}}});
  ASSERT_TRUE(prepare_generation_request(request, run));
  EXPECT_THAT(bound, testing::ElementsAre("garden"));
}

TEST_F(Requests, PhotosPickedByHandAreCalledAsTheirFolder) {
  ASSERT_TRUE(platform::create_folders(folder / "shed"));
  const Path photo = folder / "shed/0.jpg";
  ASSERT_TRUE(platform::write_new_file(photo, media::fixtures::jpeg({40, 30})));
  const CaptureFiles picked{ImageFiles{{photo}}};
  EXPECT_EQ(name_of_capture(picked), "shed");
  ASSERT_TRUE(
      platform::write_new_file(folder / "shed/.torvane-session.json", R"({"title":"Teapot"})"));
  EXPECT_EQ(name_of_capture(picked), "Teapot");
  EXPECT_EQ(name_of_capture({VideoFile{folder / "shed/a.mp4"}}), "Teapot");
}

TEST_F(Requests, PhotosMayBeUprightAndLevel) {
  ASSERT_TRUE(platform::create_folders(folder / "photos"));
  ASSERT_TRUE(platform::write_new_file(folder / "photos/0.jpg", media::fixtures::jpeg({40, 30})));
  ASSERT_TRUE(platform::write_new_file(folder / "photos/1.jpg", media::fixtures::jpeg({30, 40})));
  request.inputs = single_input(folder / "photos");
  const auto paths = prepare_generation_request(request, run);
  EXPECT_TRUE(paths) << paths.error().text();
}

TEST_F(Requests, AddToAFinishedProjectInAProjectOfTheirOwn) {
  const TestSource garden(folder);
  const std::string before = garden.files();
  const auto inspection = *inspect_base_project(garden.paths.id, {});
  garden.write(folder / "new/1.jpg", media::fixtures::jpeg({48, 32}));
  garden.write(folder / "new/2.jpg", media::fixtures::jpeg({48, 36}));
  request.inputs = single_input(folder / "new");
  request.intent.project_path = folder / "projects/more";
  request.reshoot = ReshootRequest{garden.paths.id,
                                   {.condition = ModelCondition::kGood,
                                    .camera_relation = CameraRelation::kSame,
                                    .allow_fallback = false,
                                    .source_identity = inspection.source_identity,
                                    .input_identity = "of earlier photos"}};
  EXPECT_THAT(prepare_generation_request(request, run).error().text(),
              testing::HasSubstr("INPUT_CHANGED: 素材文件已发生变化"));
  EXPECT_FALSE(platform::path_exists(request.intent.project_path));
  request.reshoot->options.input_identity =
      *compute_input_identity(CaptureFiles{ImageFolder{folder / "new"}});
  const auto paths = prepare_generation_request(request, run);
  ASSERT_TRUE(paths) << paths.error().text();
  EXPECT_THAT(bound, testing::ElementsAre("garden_补拍"));
  const auto project = *project::read_verified_metadata(paths->root, paths->id);
  ASSERT_TRUE(project.reshoot);
  EXPECT_EQ(project.reshoot->base_project_id, garden.paths.id);
  EXPECT_EQ(project.reshoot->source_final_ply, garden.paths.root / "final.ply");
  EXPECT_EQ(project.reshoot->source_image_count, 2u);

  const PipelineStateFile state = *load_pipeline_state(*paths);
  ASSERT_TRUE(state.reshoot && state.reshoot->recipe);
  EXPECT_FALSE(state.reshoot->source_snapshot_complete);
  const ReshootRecipe& recipe = *state.reshoot->recipe;
  EXPECT_EQ(recipe.batch_id, "02000000000000000000000000000000");
  EXPECT_EQ(recipe.options.source_identity, inspection.source_identity);
  EXPECT_TRUE(recipe.options.allow_fallback) << "the policy says whether the run may";
  const auto& capture = std::get<CaptureInputs>(state.inputs->request.value).items[0];
  EXPECT_EQ(capture.camera_relation, CameraRelation::kSame);
  EXPECT_EQ(recipe.stored_input_identity, fmt::format("[\"{}\"]", *capture.identity));

  const auto plan = [&](ModelCondition condition, bool warm) {
    const auto first = first_reshoot_state({.source = {}, .inspection = {.warm_available = warm}},
                                           {.condition = condition}, request.inputs, {});
    EXPECT_EQ(first->recipe->initial, first->recipe->actual);
    return std::pair(first->recipe->actual.reconstruction, first->recipe->actual.training);
  };
  using enum ReconstructionMode;
  using enum TrainingMode;
  EXPECT_EQ(plan(ModelCondition::kGood, true), std::pair(kIncremental, kWarm));
  EXPECT_EQ(plan(ModelCondition::kGood, false), std::pair(kIncremental, kCold));
  EXPECT_EQ(plan(ModelCondition::kAppearance, true), std::pair(kIncremental, kCold));
  EXPECT_EQ(plan(ModelCondition::kUnsure, true), std::pair(kIncremental, kCold));
  EXPECT_EQ(plan(ModelCondition::kGeometry, true), std::pair(kFull, kCold));

  // The project has changed since the user agreed to it.
  std::filesystem::last_write_time(garden.paths.root / "final.ply", {});
  request.intent.project_path = folder / "projects/other";
  EXPECT_THAT(prepare_generation_request(request, run).error().text(),
              testing::HasSubstr("INPUT_CHANGED"));
  EXPECT_FALSE(platform::path_exists(request.intent.project_path));
}

TEST_F(Requests, LeaveNothingOnAMachineThatCannotGenerate) {
  std::filesystem::remove(engines.brush);
  EXPECT_EQ(prepare_generation_request(request, run).error().kind(), Error::Kind::kEngineMissing);
  EXPECT_FALSE(platform::path_exists(folder / "projects"));
}

TEST_F(Requests, EndWhereTheTaskIsGone) {
  request.project_bound = [](const auto&) -> Result<> { return fail("stale"); };
  EXPECT_EQ(prepare_generation_request(request, run).error().detail(), "stale");
  request.intent.task_id = Uuid{{3}};
  EXPECT_EQ(prepare_generation_request(request, run).error().detail(),
            "Project creation binding mismatch");
}

}  // namespace
}  // namespace torvane::pipeline
