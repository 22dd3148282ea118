// The frames are taken by FFmpeg from a small video; COLMAP finds what the test says.
#include "pipeline/bridge/joint_bridge.h"

#include <fstream>

#include "base/failure_name.h"
#include "json/file.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/bridge/workspace.h"
#include "pipeline/dispatch.h"
#include "pipeline/run/test_finished_project.h"
#include "pipeline/run/test_project.h"
#include "pipeline/state/run_documents.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/test_database.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using Names = std::vector<std::string>;

Names frames(const std::vector<int>& numbers) {
  Names names;
  for (const int number : numbers)
    names.push_back(fmt::format("b0_s0000_frame_{:010}.jpg", number));
  return names;
}
const Names kFirst = frames({0, 5, 10, 15, 20, 25, 30, 35, 40, 45, 50, 55});
const Names kAdded = frames({24, 29});
const Names kWeak = frames({0, 5, 10, 15, 35, 40, 45, 50, 55});
// More of the first frames, but not those that were there.
const Names kOther = frames({10, 15, 20, 24, 25, 29, 30, 35, 40, 45, 50, 55});
const Names kAll = frames({0, 5, 10, 15, 20, 24, 25, 29, 30, 35, 40, 45, 50, 55});

// All pictures show the same point.
reconstruction::ColmapSparseModel model_of(const Names& names, const Names& known) {
  reconstruction::ColmapSparseModel model;
  model.cameras = {{.camera_id = 1,
                    .model_id = reconstruction::ColmapCameraModel::kSimpleRadial,
                    .width = 480,
                    .height = 270,
                    .params = {350, 240, 135, 0}}};
  model.points = {{.point3d_id = 1}};
  for (const std::string& name : names) {
    const auto id = static_cast<uint32_t>(std::ranges::find(known, name) - known.begin() + 1);
    model.images.push_back(
        {.image_id = id, .camera_id = 1, .name = name, .observations = {{1, 1, 1}}});
    model.points[0].track.push_back({id, 0});
  }
  return model;
}

class JointBridge : public reconstruction::ScriptedColmap {
 protected:
  JointBridge() {
    // Images keep their ids when others join them.
    Names known = kFirst;
    known.insert(known.end(), kAdded.begin(), kAdded.end());
    colmap_knows("first.db", kFirst, known);
    colmap_knows("more.db", known, known);
    const Names fewer(kWeak.begin() + 1, kWeak.end());
    EXPECT_TRUE(write_colmap_model_binary(model_of(fewer, known), folder / "model-0"));
    EXPECT_TRUE(write_colmap_model_binary(model_of(kWeak, known), folder / "model-1"));
    EXPECT_TRUE(write_colmap_model_binary(model_of(kAll, known), folder / "model-2"));
    EXPECT_TRUE(write_colmap_model_binary(model_of(kOther, known), folder / "model-3"));
    colmap_does("");
    mixed.ffmpeg = projects.engines.ffmpeg;
    mixed.ffprobe = projects.engines.ffprobe;
  }

  void colmap_knows(const char* file, const Names& names, const Names& known) {
    write_database(model_of(names, known), folder / file);
    reconstruction::change_database(
        folder / file, "ALTER TABLE cameras ADD COLUMN prior_focal_length INTEGER DEFAULT 0");
  }

  // In the attempt's folder it begins with `instead`.
  void colmap_does(std::string_view instead) {
    answers(Names(40, fmt::format(R"(
more=; case $* in *joint-bridge*) more=1;; esac
if [ $more ]; then {1} :; fi
case $1 in
  feature_extractor) [ $more ] && cp {0}/more.db $3 || cp {0}/first.db $3;;
  mapper) mkdir -p $output; [ $more ] && cp -r {0}/model-2 $output/0 || cp -r {0}/model-1 $output/0;;
esac)",
                                  folder.native(), instead)));
  }

  // There is no trainer, so every run ends there at the latest.
  void generate(const project::ProjectPaths& project) {
    (void)dispatch_generation_run({.paths = project, .engines = mixed}, run);
  }
  static PipelineStateFile state(const project::ProjectPaths& project) {
    return load_pipeline_state(project).value();
  }
  static Names registered(const project::ProjectPaths& project) {
    Names names;
    const auto images = reconstruction::read_colmap_images(project.colmap_dir / "authoritative");
    for (const auto& image : images.value()) names.push_back(image.name);
    return names;
  }
  void expect_first_model(const project::ProjectPaths& project) const {
    using reconstruction::hash_sparse_model_files;
    EXPECT_EQ(hash_sparse_model_files(project.colmap_dir / "authoritative").value(),
              hash_sparse_model_files(folder / "model-1").value());
    EXPECT_EQ(platform::read_file(project.colmap_dir / "database.db").value(),
              platform::read_file(folder / "first.db").value());
    EXPECT_EQ(state(project).inputs->sources[0].names, kFirst);
    EXPECT_EQ(state(project).bridge_backfill.status, BridgeBackfillStatus::kFailedRolledBack);
  }
  // How often COLMAP has worked on the reconstruction since the last question, also or only in the
  // attempt's folder.
  size_t steps(std::string_view folder = "") {
    return std::ranges::count_if(command_lines(), [&](const std::string& line) {
      return line.contains(folder) && !line.starts_with("bundle_adjuster") &&
             !line.starts_with("image_undistorter");
    });
  }
  size_t steps_of_attempt() { return steps("joint-bridge"); }

  const TestProjects projects;
  const Path video = projects.engines.root.parent_path() / "sample/small/walk.mp4";
  engines::EnginePaths mixed = engines;
};

TEST_F(JointBridge, AVideoThatFellApartGetsFramesBetween) {
  const auto project = projects.make({video});
  Names told;
  run.progress = [&](const process::StepProgress& step) {
    if (step.message.contains("Bridge Backfill")) told.push_back(step.message);
  };
  generate(project);
  EXPECT_THAT(
      told,
      ElementsAre("Bridge Backfill 最长未注册区 15..35，选择中点候选帧 24",
                  "Bridge Backfill 已触发：初始注册=9/12（75.0%），剩余预算=2，补帧=2，内部桥接=2，"
                  "边缘延伸=0",
                  testing::StartsWith("Bridge Backfill 完成：注册 9（75.0%）→ 14（100.0%），"
                                      "三维点 1 → 1，耗时 00:00:0")));
  EXPECT_EQ(steps_of_attempt(), 3u);
  EXPECT_EQ(registered(project), kAll);
  const PipelineStateFile after = state(project);
  const PreparedCapture& source = after.inputs->sources[0];
  EXPECT_EQ(source.names, kAll);
  EXPECT_EQ(after.bridge_backfill.status, BridgeBackfillStatus::kCompleted);
  EXPECT_EQ(after.inputs->telemetry->bridge->initial_registered_images, kWeak.size());
  EXPECT_EQ(after.inputs->telemetry->bridge->final_registered_images, kAll.size());
  for (const std::string& name : kAdded)
    EXPECT_TRUE(platform::is_file(project.frames_dir / name) &&
                platform::is_file(project.colmap_frames_dir / name));
  const std::string pairs =
      *platform::read_file(bridge_workspace(project).colmap_dir / "bridge-pairs.txt");
  EXPECT_EQ(lines(pairs).size(), 2 * 13u);  // with up to ten before it and ten after

  generate(project);
  EXPECT_EQ(steps(), 0u);
}

TEST_F(JointBridge, LostTimesOfFramesAreReadAgain) {
  const auto project = projects.make({video});
  run.progress = [&](const process::StepProgress& step) {
    if (step.stage == PipelineStage::kReconstructing)
      (void)platform::remove_tree(project.work_dir / "inputs");
  };
  generate(project);
  EXPECT_EQ(registered(project), kAll);
}

TEST_F(JointBridge, LostFramesAreTakenAgainAsTheyWere) {
  const auto project = projects.make({video});
  generate(project);
  const Path lost = project.frames_dir / kAdded[0];
  const std::string frame = *platform::read_file(lost);
  ASSERT_TRUE(platform::remove_file(lost));

  // An attempt that fails leaves nothing that would fill the disk.
  const Path ffmpeg = std::exchange(mixed.ffmpeg, engines.ffmpeg);
  script(mixed.ffmpeg, "exit 1");
  generate(project);
  EXPECT_FALSE(platform::path_exists(lost));
  EXPECT_FALSE(platform::path_exists(project.work_dir / "prepared-recovery"));

  mixed.ffmpeg = ffmpeg;
  generate(project);
  EXPECT_EQ(platform::read_file(lost), frame);
  EXPECT_EQ(state(project).inputs->sources[0].names, kAll);

  // An earlier version gave frames other colours. So has every frame that joins them.
  PipelineStateFile earlier = state(project);
  ASSERT_TRUE(earlier.inputs->sources[0].true_colours);
  earlier.inputs->sources[0].true_colours = false;
  ASSERT_TRUE(save_pipeline_state(project, earlier));
  ASSERT_TRUE(platform::remove_file(lost));
  generate(project);
  ASSERT_TRUE(platform::is_file(lost));
  EXPECT_NE(platform::read_file(lost), frame);
  EXPECT_FALSE(state(project).inputs->sources[0].true_colours);
}

TEST_F(JointBridge, TheFirstModelStaysWhateverFails) {
  const auto finds = [&](const char* model) {
    return fmt::format("[ $1 = mapper ] && {{ mkdir -p $output; cp -r {} $output/0; exit; }};",
                       (folder / model).native());
  };
  // Nothing can be put where a folder stands.
  const std::string blocks_takeover = fmt::format(
      "[ $1 = mapper ] && mkdir -p $output/../../../colmap_frames/{}/x;", kAdded.back());
  const std::pair<std::string, const char*> kCases[] = {
      {"exit 1;", "COLMAP feature_extractor"},
      {finds("model-0"), "Bridge registration regressed"},
      {finds("model-1"), "Bridge registration did not improve"},
      {finds("model-3"), "Bridge registration regressed"},
      {blocks_takeover, "directory"},
  };
  for (const auto& [instead, reason] : kCases) {
    SCOPED_TRACE(reason);
    const auto project = projects.make({video});
    colmap_does(instead);
    std::string told;
    run.progress = [&](const process::StepProgress& step) {
      if (step.message.starts_with("Bridge Backfill 未采用")) told = step.message;
    };
    generate(project);
    EXPECT_THAT(told, HasSubstr(reason));
    EXPECT_GT(steps_of_attempt(), 0u);
    EXPECT_FALSE(platform::path_exists(bridge_workspace(project).work_dir));
    expect_first_model(project);
    generate(project);
    EXPECT_EQ(steps_of_attempt(), 0u);
  }
}

TEST_F(JointBridge, AVideoThatHasChangedGivesNoMoreFrames) {
  const Path changing = folder / "changing.mp4";
  ASSERT_TRUE(platform::copy_new(video, changing));
  const auto project = projects.make({changing});
  std::string told;
  run.progress = [&](const process::StepProgress& step) {
    if (step.stage == PipelineStage::kReconstructing)
      std::ofstream(changing, std::ios::app) << "another end";
    if (step.message.starts_with("Bridge Backfill 未采用")) told = step.message;
  };
  generate(project);
  EXPECT_THAT(told, HasSubstr("INPUT_CHANGED"));
  EXPECT_EQ(steps_of_attempt(), 0u);
  expect_first_model(project);
}

TEST_F(JointBridge, AVideoThatIsAwayIsAskedForOnce) {
  const Path card = folder / "card.mp4", elsewhere = folder / "elsewhere.mp4";
  for (const bool comes_back : {true, false}) {
    SCOPED_TRACE(comes_back);
    ASSERT_TRUE(platform::remove_file(card));
    ASSERT_TRUE(platform::copy_new(video, card));
    const auto project = projects.make({card});
    run.progress = [&](const process::StepProgress& step) {
      if (step.stage == PipelineStage::kReconstructing)
        (void)platform::rename_replacing(card, elsewhere);
    };
    const auto asked = dispatch_generation_run({.paths = project, .engines = mixed}, run);
    ASSERT_FALSE(asked);
    EXPECT_TRUE(is_named(asked.error(), FailureName::kMissingVideo)) << asked.error().text();
    EXPECT_EQ(asked.error().file(), card);
    EXPECT_FALSE(platform::path_exists(bridge_workspace(project).work_dir));

    EXPECT_TRUE(!comes_back || platform::copy_new(elsewhere, card));
    std::string warned;
    run.progress = [&](const process::StepProgress& step) {
      if (step.warning) warned += step.message + "\n";
    };
    generate(project);
    if (comes_back) {
      EXPECT_EQ(registered(project), kAll);
    } else {
      EXPECT_THAT(warned, HasSubstr("找不到 card.mp4，无法补充画面。"));
      expect_first_model(project);
    }
  }
}

TEST_F(JointBridge, AVideoWithANewDateIsStillTheSame) {
  const Path copied = folder / "copied.mp4";
  ASSERT_TRUE(platform::copy_new(video, copied));
  const auto project = projects.make({copied});
  run.progress = [&](const process::StepProgress& step) {
    if (step.stage == PipelineStage::kReconstructing)
      std::filesystem::last_write_time(copied, std::filesystem::file_time_type::clock::now());
  };
  generate(project);
  EXPECT_EQ(registered(project), kAll);
}

TEST_F(JointBridge, AVideoThatIsAddedToAFinishedProjectJoinsItsModel) {
  const Names garden = frames({0, 1, 2});
  const auto with_garden = [&](Names names) {
    for (std::string& name : names) name[1] = '1';
    names.insert(names.begin(), garden.begin(), garden.end());
    return names;
  };
  Names known = kFirst;
  known.insert(known.end(), kAdded.begin(), kAdded.end());
  known = with_garden(known);
  colmap_knows("garden.db", garden, known);
  colmap_knows("first.db", with_garden(kFirst), known);
  colmap_knows("more.db", known, known);
  for (const auto& [model, names] : {std::pair("garden", garden),
                                     {"model-1", with_garden(kWeak)},
                                     {"model-2", with_garden(kAll)}})
    ASSERT_TRUE(write_colmap_model_binary(model_of(names, known), folder / model));

  write("photo.jpg", media::fixtures::jpeg({480, 270}));
  for (const bool of_earlier_video : {false, true}) {
    const auto project = projects.make({video});
    add_to_finished_project(project,
                            {.names = garden,
                             .picture = folder / "photo.jpg",
                             .model = folder / "garden",
                             .database = folder / "garden.db",
                             .of_earlier_video = of_earlier_video},
                            true);

    std::string told;
    run.progress = [&](const process::StepProgress& step) { told += step.message + "\n"; };
    generate(project);
    const PipelineStateFile after = state(project);
    EXPECT_EQ(after.bridge_backfill.status, BridgeBackfillStatus::kCompleted) << told;
    EXPECT_EQ(registered(project), with_garden(kAll));
    EXPECT_EQ(after.reshoot->recipe->actual.reconstruction, ReconstructionMode::kIncremental);
    EXPECT_EQ(after.inputs->sources.back().true_colours, !of_earlier_video);
  }
}

TEST_F(JointBridge, AStoppedAttemptIsRepeatedAndACrashedOneOnce) {
  for (const bool crashes : {false, true}) {
    SCOPED_TRACE(crashes);
    const auto project = projects.make({video});
    for (int i = 0; i < 2; ++i) {
      PipelineStateFile meanwhile;
      process::RunContext stopped;
      stopped.events = [&](const process::ProcessEvent& event) {
        const auto* log = std::get_if<process::LogOpened>(&event);
        if (!log || log->path.filename() != "joint-bridge-matching.log") return;
        meanwhile = state(project);
        stopped.cancel.cancel();
      };
      const auto result = dispatch_generation_run({.paths = project, .engines = mixed}, stopped);
      EXPECT_TRUE(!result && result.error().is_cancelled());
      EXPECT_FALSE(platform::path_exists(bridge_workspace(project).work_dir));
      if (!crashes) continue;
      ASSERT_TRUE(platform::create_folders(bridge_workspace(project).work_dir));
      ASSERT_TRUE(save_pipeline_state(project, meanwhile));
    }
    command_lines();
    generate(project);
    EXPECT_EQ(steps_of_attempt(), crashes ? 0u : 3u);
    if (crashes) {
      expect_first_model(project);
    } else {
      EXPECT_EQ(registered(project), kAll);
    }
  }
}

// The run ended when some of the new files stood in their place and some did not.
TEST_F(JointBridge, ATakeoverIsFinishedWithoutAnyEngine) {
  const auto project = projects.make({video});
  generate(project);
  ASSERT_EQ(registered(project), kAll);
  PipelineStateFile before = state(project);
  before.inputs = json::read_file<BridgePublication>(bridge_publication_file(project))->checkpoint;
  PreparedCapture& source = before.inputs->sources[0];
  source.names = kFirst;
  source.panorama_records.resize(kFirst.size());
  source.frames->extracted_frames = kFirst.size();
  before.bridge_backfill.status = BridgeBackfillStatus::kRunning;
  const auto interrupt = [&] {
    ASSERT_TRUE(save_pipeline_state(project, before));
    ASSERT_TRUE(platform::remove_tree(project.colmap_dir / "authoritative"));
    ASSERT_TRUE(platform::remove_file(project.frames_dir / kAdded[1]));
    command_lines();
    generate(project);
  };
  interrupt();
  EXPECT_EQ(steps(), 0u);
  EXPECT_EQ(registered(project), kAll);
  EXPECT_EQ(state(project).inputs->sources[0].names, kAll);

  // What doesn't belong to the plan is not taken over. Then all is made anew.
  before.inputs->sources[0].bridge_frames[0].source_frame_index = 23;
  interrupt();
  EXPECT_EQ(steps_of_attempt(), 3u);
  EXPECT_EQ(registered(project), kAll);
}

TEST_F(JointBridge, TheEnginesOfThisMachineJoinAVideo) {
  const auto project = projects.make({video});
  process::RunContext first;
  first.progress = [&](const process::StepProgress& step) {
    if (step.stage == PipelineStage::kValidatingReconstruction) first.cancel.cancel();
  };
  (void)dispatch_generation_run({.paths = project, .engines = projects.engines}, first);
  reconstruction::lose_pictures(frames({20, 25, 30}), project.colmap_dir / "authoritative");
  pipeline::Run again{.context = run,
                      .engines = projects.engines,
                      .paths = project,
                      .project = {},
                      .state = state(project)};
  again.state.bridge_backfill = {};
  const auto done = publish_joint_bridge(again);
  ASSERT_TRUE(done) << done.error().text();
  EXPECT_EQ(state(project).bridge_backfill.status, BridgeBackfillStatus::kCompleted);
  EXPECT_THAT(registered(project), testing::IsSupersetOf(frames({20, 24, 25, 29, 30})));
}

TEST_F(JointBridge, OnlyModelsOfTheAttemptArePublished) {
  const project::ProjectPaths project = project::build_project_paths({}, folder / "project");
  const Path model = bridge_workspace(project).colmap_dir / "sparse";
  ASSERT_TRUE(platform::create_folders(model));
  const auto resolve = [&](const Path& path) {
    const auto found = resolve_bridge_model_path(project, {.checkpoint = {}, .model = path});
    return found ? found->native() : found.error().detail();
  };
  EXPECT_EQ(resolve("colmap/sparse"), model.native());
  EXPECT_EQ(resolve("/elsewhere/joint-bridge/colmap/sparse"), model.native());
  for (const char* path :
       {"colmap/../../x", "", "../x", "/elsewhere/colmap/sparse", "/joint-bridge"})
    EXPECT_EQ(resolve(path), "Invalid bridge publication path") << path;
}

}  // namespace
}  // namespace torvane::pipeline
