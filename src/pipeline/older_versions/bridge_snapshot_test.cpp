#include "pipeline/older_versions/bridge_snapshot.h"

#include "engines/scripted_engines.h"
#include "json/json.h"
#include "pipeline/dispatch.h"
#include "pipeline/older_versions/test_earlier_project.h"
#include "pipeline/run/test_project.h"
#include "project/document.h"
#include "project/working_folders.h"
#include "reconstruction/colmap/database_fingerprint.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::pipeline {
namespace {

using testing::HasSubstr;
using Files = std::map<std::string, std::string>;  // their content by name

class EarlierBridge : public engines::ScriptedEngines {
 protected:
  // Two frames of a video, between which others lie.
  EarlierBridge() {
    finished.change_state([](PipelineStateFile& state) {
      PreparedCapture& video = state.inputs->sources[0];
      video.video = engines::VideoInfo{.total_frames = 9};
      video.frames = media::FrameState{.extracted_frames = 2,
                                       .initial_extracted_frames = 2,
                                       .selected_frames = {{0, 0}, {4, 0.4}},
                                       .rescue_max_frames = 4};
      for (size_t i = 0; i < 2; ++i)
        video.panorama_records.push_back({.prepared_name = video.names[i], .source_index = 4 * i});
    });
  }

  project::ProjectPaths make(const std::string& layout) {
    return make_earlier_project(layout, finished.paths, folder / layout);
  }
  Result<PipelineStateFile> undo(const project::ProjectPaths& paths) {
    pipeline::Run run{
        .context = context, .engines = {}, .paths = paths, .project = {}, .state = {}};
    run.state = load_pipeline_state(paths).value();
    TRY(undo_unfinished_bridge(run));
    return load_pipeline_state(paths);
  }
  static Files files(const project::ProjectPaths& paths) {
    Files found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(paths.root))
      if (entry.is_regular_file())
        found[entry.path().lexically_relative(paths.root)] = *platform::read_file(entry.path());
    return found;
  }
  // What the project is made of, without what only tells of the bridge. Of the database counts what
  // it holds: SQLite counts in the file how often it was written.
  static Files project_files(const project::ProjectPaths& paths) {
    Files found = files(paths);
    std::erase_if(found, [](const auto& file) {
      return file.first.starts_with("work/colmap/legacy-bridge-snapshot") ||
             file.first == "project.json" || file.first == "state.json";
    });
    found["work/colmap/database.db"] =
        reconstruction::fingerprint_colmap_database_stable(paths.colmap_dir / "database.db")
            .value()
            .matches_fingerprint;
    return found;
  }

  const TestSource finished{folder};
  process::RunContext context;
};

TEST_F(EarlierBridge, IsUndoneWhereverItEnded) {
  const auto paths = make("classic-reconstruction");
  const Files before = project_files(paths);
  const PipelineStateFile state = load_pipeline_state(paths).value();
  for (const char* step :
       {"planned", "frames", "noted", "features", "model", "failed", "half-undone"}) {
    SCOPED_TRACE(step);
    const auto bridged = make(fmt::format("bridge-{}", step));
    const Path record = bridged.colmap_dir / "legacy-bridge-snapshot/snapshot.json";
    const std::string running = *platform::read_file(bridged.state_file),
                      snapshot = *platform::read_file(record);
    // The second time as after a crash just before the state was saved.
    for (int time = 0; time < 2; ++time) {
      TestSource::write(bridged.state_file, running);
      TestSource::write(record, snapshot);
      auto undone = undo(bridged);
      ASSERT_TRUE(undone) << undone.error().text();
      EXPECT_EQ(project_files(bridged), before);
      const bool had_failed = step == std::string("failed") || step == std::string("half-undone");
      EXPECT_EQ(undone->bridge_backfill.status, had_failed ? BridgeBackfillStatus::kFailedRolledBack
                                                           : BridgeBackfillStatus::kNotEvaluated);
      undone->bridge_backfill = {};
      EXPECT_EQ(*json::compact_text(*undone), *json::compact_text(state));
    }
    // As after a crash at the very end.
    const Files after = files(bridged);
    TestSource::write(record, snapshot);
    ASSERT_TRUE(undo(bridged));
    EXPECT_EQ(files(bridged), after);
  }
}

TEST_F(EarlierBridge, DatabaseNeedsNotBeUsable) {
  const Files before = project_files(make("classic-reconstruction"));
  const auto paths = make("bridge-features");
  const std::string running = *platform::read_file(paths.state_file);
  const Path database = paths.colmap_dir / "database.db";
  for (const auto& damage : std::vector<std::function<void()>>{
           [&] { TestSource::write(database, "half a page"); },
           [&] { TestSource::write(database, std::string(5000, 'x')); },
           [&] {
             ASSERT_TRUE(platform::remove_file(database));
             TestSource::write(database.native() + "-wal", "changes of what is gone");
           }}) {
    damage();
    TestSource::write(paths.state_file, running);
    const auto undone = undo(paths);
    ASSERT_TRUE(undone) << undone.error().text();
    EXPECT_EQ(project_files(paths), before);
  }
}

TEST_F(EarlierBridge, IsForgottenWithAllItsWork) {
  const auto paths = make("bridge-model");
  ASSERT_TRUE(platform::remove_tree(paths.work_dir));
  ASSERT_TRUE(project::restore_working_folders(paths));
  const auto undone = undo(paths);
  ASSERT_TRUE(undone) << undone.error().text();
  EXPECT_EQ(undone->bridge_backfill.status, BridgeBackfillStatus::kNotEvaluated);
}

TEST_F(EarlierBridge, IsForgottenWithoutASoundSnapshot) {
  const Path snapshot = "work/colmap/legacy-bridge-snapshot", record = snapshot / "snapshot.json";
  const auto replace = [&](const std::string& from, const std::string& to) {
    return [=, this](const Path& project) {
      std::string text = *platform::read_file(project / record);
      const size_t at = text.find(from);
      ASSERT_NE(at, std::string::npos) << from;
      TestSource::write(project / record, text.replace(at, from.size(), to));
    };
  };
  const auto write = [](const Path& name) {
    return [=](const Path& project) { TestSource::write(project / name, "other"); };
  };
  const std::vector<std::pair<const char*, std::function<void(const Path&)>>> damages = {
      {"no snapshot",
       [&](const Path& project) { EXPECT_TRUE(platform::remove_tree(project / snapshot)); }},
      {"no record",
       [&](const Path& project) { EXPECT_TRUE(platform::remove_file(project / record)); }},
      {"half a record", write(record)},
      {"a later version", replace("\"version\": 1", "\"version\": 2")},
      {"another plan", replace("\"availableBudget\": 2", "\"availableBudget\": 3")},
      {"other content", replace("\"database_semantics\": \"", "\"database_semantics\": \"0")},
      {"a frame that was there",
       replace("\"selectedFrameIndices\": [1, 2]", "\"selectedFrameIndices\": [1, 4]")},
      {"another copy", write(snapshot / "database.db")},
      {"another model", write("work/colmap/sparse/0/rigs.bin")},
      {"a link",
       [&](const Path& project) {
         std::filesystem::rename(project / snapshot, project / "elsewhere");
         std::filesystem::create_directory_symlink(project / "elsewhere", project / snapshot);
       }},
      {"a folder in place of a frame",
       [&](const Path& project) {
         const Path frame = project / "work/frames/frame_0000000002.jpg";
         EXPECT_TRUE(platform::remove_file(frame));
         TestSource::write(frame / "mine", "");
       }},
  };
  for (const auto& [name, damage] : damages) {
    SCOPED_TRACE(name);
    const auto paths = make("bridge-model");
    damage(paths.root);
    const auto undone = undo(paths);
    ASSERT_TRUE(undone) << undone.error().text();
    EXPECT_EQ(undone->bridge_backfill.status, BridgeBackfillStatus::kNotEvaluated);
    const Files left = files(paths);
    for (const char* own : {"work/frames/frame_0000000000.jpg", "work/frames/frame_0000000004.jpg",
                            "work/colmap/database.db", "work/colmap/sparse/0/points3D.bin"})
      EXPECT_TRUE(left.contains(own)) << own;
    EXPECT_EQ(left.contains("work/frames/frame_0000000002.jpg/mine"),
              name == std::string_view("a folder in place of a frame"));
    EXPECT_EQ(left.contains("elsewhere/snapshot.json"), name == std::string_view("a link"));
  }
}

// Frames that were on their way are no part of the project.
TEST_F(EarlierBridge, LeavesNoFramesWithoutItsSnapshot) {
  const auto paths = make("bridge-frames");
  ASSERT_TRUE(platform::remove_tree(paths.colmap_dir / "legacy-bridge-snapshot"));
  ASSERT_TRUE(undo(paths));
  EXPECT_EQ(project_files(paths), project_files(make("classic-reconstruction")));
}

TEST_F(EarlierBridge, FinishedOnesStay) {
  const auto paths = make("bridged");
  const Files before = files(paths);
  TestSource::write(paths.colmap_dir / ".legacy-bridge-snapshot-1.tmp/database.db", "half a copy");
  ASSERT_TRUE(undo(paths));
  EXPECT_EQ(files(paths), before);
}

// With the engines of this machine.
TEST(InterruptedBridge, GivesWayToOneOfToday) {
  const TestProjects projects;
  const platform::TemporaryFolder folder;
  const Path video = projects.engines.root.parent_path() / "sample/small/walk.mp4";
  const auto project = projects.make({video});
  process::RunContext first, second;
  first.progress = [&](const process::StepProgress& step) {
    if (step.stage == PipelineStage::kValidatingReconstruction) first.cancel.cancel();
  };
  (void)dispatch_generation_run({.paths = project, .engines = projects.engines}, first);
  const Path model = project.colmap_dir / "authoritative";
  reconstruction::lose_pictures({"b0_s0000_frame_0000000020.jpg", "b0_s0000_frame_0000000025.jpg",
                                 "b0_s0000_frame_0000000030.jpg"},
                                model);
  TestSource::write(project.root / "final.ply", "");

  const auto earlier = make_earlier_project("bridge-features", project, folder.path() / "earlier");
  auto record = *json::read_file<project::ProjectMetadata>(earlier.project_file);
  record.source_path = video;
  ASSERT_TRUE(project::save_json_document(earlier.project_file, record));
  const auto done =
      dispatch_generation_run({.paths = earlier, .engines = projects.engines}, second);
  ASSERT_TRUE(done) << done.error().text();
  EXPECT_EQ(load_pipeline_state(earlier)->bridge_backfill.status, BridgeBackfillStatus::kCompleted);
  const auto names = reconstruction::read_registered_names(earlier.colmap_dir / "authoritative");
  EXPECT_THAT(*names, testing::IsSupersetOf({"frame_0000000020.jpg", "frame_0000000024.jpg",
                                             "frame_0000000030.jpg"}));
  EXPECT_FALSE(names->contains("frame_0000000001.jpg")) << "that was of the old bridge";
}

}  // namespace
}  // namespace torvane::pipeline
