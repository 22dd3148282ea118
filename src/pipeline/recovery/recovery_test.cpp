#include "pipeline/artifacts/file_fingerprints.h"
#include "pipeline/recovery/database_copy.h"
#include "pipeline/recovery/prepared_inputs.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/recovery/run_folders.h"
#include "pipeline/recovery/working_database.h"
#include "pipeline/state/gps_manifest.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"
#include "reconstruction/colmap/database_fingerprint.h"
#include "reconstruction/colmap/test_database.h"

#include <gmock/gmock.h>

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

class Recovery : public testing::Test {
 protected:
  Recovery() {
    for (const char* folder : {"brush", "colmap", "frames"})
      EXPECT_TRUE(platform::create_folders(run.paths.work_dir / folder));
    EXPECT_TRUE(platform::create_folders(run.paths.logs_dir));
  }
  std::string log_text() const {
    return platform::read_file(run.paths.logs_dir / "retry-preparation.log").value_or("");
  }

  const platform::TemporaryFolder temporary;
  process::RunContext context;
  pipeline::Run run{.context = context,
                    .engines = {},
                    .paths = project::build_project_paths({}, temporary.path() / "project"),
                    .project = {},
                    .state = {}};
  PreparationLog log{run};
};

TEST_F(Recovery, ArchivesFoldersOneByOne) {
  ASSERT_TRUE(archive_retry_caches(run, log));
  EXPECT_FALSE(platform::path_exists(run.paths.work_dir / "cache-archive"));

  run.state.retry_cache_pending = {"frames", "masks", "brush"};  // there are no masks
  ASSERT_TRUE(archive_retry_caches(run, log));
  EXPECT_THAT(load_pipeline_state(run.paths)->retry_cache_pending, IsEmpty());
  const Path archive = run.paths.work_dir / "cache-archive";
  EXPECT_THAT(*platform::list_folder(archive / platform::list_folder(archive)->at(0)),
              ElementsAre("brush", "frames"));
  EXPECT_THAT(log_text(), HasSubstr("status=completed operation=archive_retry_cache "
                                    "path_role=cache_entry cache=brush error_kind=none"));
  EXPECT_THAT(
      log_text(),
      HasSubstr(
          R"(cache=masks archiveIo={"operation":"inspect_retry_cache","pathRole":"cache_entry",)"
          R"("outcome":"not_found","attempt":1,"elapsedMs":)"));
  EXPECT_THAT(log_text(), HasSubstr(R"("waitMs":null,"errorKind":"NotFound","osError":2,)"
                                    R"("source":null,"destination":null})"));

  run.state.retry_cache_pending = {"brush", "../logs"};
  EXPECT_EQ(archive_retry_caches(run, log).error().detail(), "Invalid retry cache entry");
  EXPECT_THAT(run.state.retry_cache_pending, ElementsAre("brush", "../logs"));
}

// Anybody may have the pictures, but only this project what was computed of them.
TEST_F(Recovery, KnowsItsWorkThatWasCopiedToAnotherDisk) {
  const Path& work = run.paths.work_dir;
  const Path elsewhere = temporary.path() / "elsewhere";
  for (const char* name : {"frames/1.jpg", "colmap/database.db"}) {
    ASSERT_TRUE(platform::write_new_file(work / name, name));
    run.state.artifact_manifests.entries[name].files = {
        *fingerprint_artifact_file(run.paths.root, work / name, {})};
    std::filesystem::last_write_time(work / name, {});
  }
  std::filesystem::rename(work, elsewhere);
  std::filesystem::create_directory_symlink(elsewhere, work);
  ASSERT_TRUE(restore_run_folders(run, log));
  EXPECT_EQ(std::filesystem::read_symlink(work), elsewhere);
  run.state.artifact_manifests.entries.erase("colmap/database.db");
  ASSERT_TRUE(restore_run_folders(run, log));
  EXPECT_EQ(std::filesystem::read_symlink(work).parent_path(), elsewhere);
}

TEST_F(Recovery, WaitsAWhileForFoldersInUse) {
  int calls = 0;
  std::vector<uint64_t> waits;
  const auto busy_for = [&](int times, int error) {
    calls = 0;
    waits.clear();
    return move_to_archive(
        "a", "b", {}, [&](const RetryArchiveIo& io) { waits.push_back(io.wait_ms.value_or(0)); },
        [&calls, times, error](const Path&, const Path&) {
          return ++calls > times ? Result<>() : fail(Error::io(error));
        });
  };
  EXPECT_TRUE(busy_for(3, EBUSY));
  EXPECT_THAT(waits, ElementsAre(0, 0, 0, 50, 0, 150, 0, 350, 0)) << "two looks come first";
  EXPECT_FALSE(busy_for(4, EBUSY));
  EXPECT_EQ(calls, 4);
  EXPECT_FALSE(busy_for(1, EACCES));
  EXPECT_EQ(calls, 1);
}

TEST_F(Recovery, FailuresNameTheStep) {
  const auto reading = [&] {
    const auto documents = read_project_documents(run.paths, log);
    return documents ? "" : documents.error().text();
  };
  EXPECT_THAT(reading(),
              HasSubstr("重试准备上下文：retry_preparation_operation=read_retry_project; "
                        "path_role=project_metadata"));
  ASSERT_TRUE(project::save_project_metadata(run.paths, run.project));
  const std::string state =
      "重试准备上下文：retry_preparation_operation=read_retry_state; path_role=project_state";
  EXPECT_THAT(reading(), HasSubstr(state));
  EXPECT_THAT(log_text(), HasSubstr("status=failed operation=read_retry_state "
                                    "path_role=project_state cache=none error_kind=NotFound "
                                    "os_error=2 io_substep=none"));
  ASSERT_TRUE(platform::write_new_file(run.paths.state_file, "{\"stage\""));
  EXPECT_THAT(reading(), HasSubstr(state)) << "it is there, but damaged";
}

TEST_F(Recovery, LogsIntoNobodyElsesFile) {
  ASSERT_TRUE(platform::remove_tree(run.paths.logs_dir));
  log.write("a");
  EXPECT_THAT(log_text(), HasSubstr(" a\n")) << "the folder is made again";
  const Path file = run.paths.logs_dir / "retry-preparation.log",
             other = temporary.path() / "letter";
  ASSERT_TRUE(platform::remove_file(file));
  ASSERT_TRUE(platform::write_new_file(other, ""));
  std::filesystem::create_symlink(other, file);
  log.write("b");
  EXPECT_EQ(platform::read_file(other), "");
}

TEST_F(Recovery, SettlesTheDatabaseOfAKilledEngine) {
  EXPECT_EQ(*recover_working_database(run, log), DatabaseRecovery::kNotNeeded);
  reconstruction::write_database(reconstruction::small_scene(), run.database());
  // A program that was killed leaves its changes beside the database.
  const Path copy = temporary.path() / "copy.db";
  {
    const auto writer = SqliteDatabase::open_writable(run.database()).value();
    ASSERT_TRUE(writer.execute("PRAGMA journal_mode=WAL; UPDATE two_view_geometries SET config=3"));
    ASSERT_TRUE(platform::copy_new(run.database(), copy));
    ASSERT_TRUE(platform::copy_new(run.database().native() + "-wal", copy.native() + "-wal"));
  }
  const auto leave_changes = [&] {
    for (const char* suffix : {"", "-wal"}) {
      ASSERT_TRUE(platform::remove_file(run.database().native() + suffix));
      ASSERT_TRUE(platform::copy_new(copy.native() + suffix, run.database().native() + suffix));
    }
  };
  leave_changes();
  EXPECT_EQ(*recover_working_database(run, log), DatabaseRecovery::kRecovered);
  EXPECT_TRUE(reconstruction::check_database_sidecars(run.database()));

  // What is known of it holds, until its matches are others.
  const auto known = reconstruction::fingerprint_colmap_database_stable(run.database()).value();
  auto& kept = run.state.artifact_manifests.entries;
  kept["features"].semantic_identity = known.features_fingerprint;
  kept["matching"].semantic_identity = known.matches_fingerprint;
  run.state.features_complete = run.state.matching_complete = true;
  leave_changes();
  EXPECT_EQ(*recover_working_database(run, log), DatabaseRecovery::kRecovered);
  leave_changes();
  kept["matching"].semantic_identity = "other";
  EXPECT_EQ(*recover_working_database(run, log), DatabaseRecovery::kRebuildRequired);
  EXPECT_EQ(run.state.database_recovery_pending, "sqlite_recovery_matching_changed");
  ASSERT_TRUE(apply_pending_database_recovery(run, log));
  EXPECT_TRUE(platform::list_folder(run.paths.colmap_dir)->empty());
  EXPECT_EQ(load_pipeline_state(run.paths)->database_recovery_pending, std::nullopt);
}

TEST_F(Recovery, WaitsForWhoeverLooksIntoTheDatabase) {
  reconstruction::write_database(reconstruction::small_scene(), run.database());
  auto writer = std::optional(*SqliteDatabase::open_writable(run.database()));
  ASSERT_TRUE(writer->execute(
      "PRAGMA journal_mode=WAL; UPDATE two_view_geometries SET config=3; BEGIN IMMEDIATE"));
  const std::jthread other([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    writer.reset();
  });
  const auto recovered = recover_working_database(run, log);
  ASSERT_TRUE(recovered) << recovered.error().text();
  EXPECT_TRUE(reconstruction::check_database_sidecars(run.database()));
}

TEST_F(Recovery, CopiesDatabasesOnlyWithinTheProject) {
  const Path root = run.paths.root, source = run.database(), target = root / "work/copy.db";
  const CancelToken cancel;
  reconstruction::write_database(reconstruction::small_scene(), source);
  reconstruction::change_database(source, "PRAGMA journal_mode=WAL");
  const auto identity = [&](const Path& database) {
    return reconstruction::fingerprint_colmap_database_stable(database)->matches_fingerprint;
  };
  ASSERT_TRUE(backup_colmap_database(root, source, target, cancel));
  EXPECT_EQ(identity(target), identity(source));
  reconstruction::change_database(target, "UPDATE two_view_geometries SET config=3");
  EXPECT_NE(identity(target), identity(source));
  ASSERT_TRUE(backup_colmap_database(root, target, source, cancel));
  EXPECT_EQ(identity(target), identity(source));
  EXPECT_THAT(*platform::list_folder(root / "work"),
              ElementsAre("brush", "colmap", "copy.db", "frames"));

  const Path outside = temporary.path() / "outside.db", second_name = root / "work/second.db";
  ASSERT_TRUE(platform::copy_new(source, outside));
  std::filesystem::create_hard_link(outside, second_name);
  std::filesystem::create_symlink(temporary.path(), root / "work/link");
  ASSERT_TRUE(platform::write_new_file(root / "work/new.db-wal", "changes"));
  const std::pair<Path, const char*> kRefused[] = {
      {source, "Database copy source and target are identical"},
      {outside, "Database copy is outside the task's private work directory"},
      {root / "work/reshoot-snapshot-v3/colmap/database.db",
       "Immutable source snapshots cannot be opened for database copy"},
      {root / "work/link/outside.db", "Unsafe COLMAP database recovery path"},
      {root / "work/link/new.db", "Unsafe COLMAP database recovery path"},
      {second_name,
       "COLMAP database recovery requires a private file, not a hard-linked source snapshot"},
      {root / "work/new.db", "Unsafe database copy sidecar"},
  };
  for (const auto& [refused, reason] : kRefused)
    EXPECT_THAT(backup_colmap_database(root, source, refused, cancel).error().text(),
                HasSubstr(reason))
        << refused;
}

// Positions that were changed, or only half written, must not keep a project from going on.
TEST_F(Recovery, ForgetsPositionsThatAreNotItsOwn) {
  const Path file = gps_manifest_path(run.paths.work_dir);
  const GpsManifest manifest;
  run.state.gps = GpsCheckpoint{.fingerprint = gps_records_fingerprint({}).value(),
                                .manifest_identity = gps_manifest_identity(manifest).value()};
  const auto remembers = [&] {
    run.state.database_recovery_pending = "";
    EXPECT_TRUE(apply_pending_database_recovery(run, log));
    return run.state.gps.has_value();
  };
  EXPECT_TRUE(remembers());
  ASSERT_TRUE(platform::create_folders(file.parent_path()));
  ASSERT_TRUE(platform::write_new_file(file, *json::pretty_text(manifest)));
  EXPECT_TRUE(remembers());
  run.state.gps->manifest_identity = "other";
  EXPECT_FALSE(remembers());
  EXPECT_THAT(log_text(), HasSubstr("GPS recovery manifest does not match saved input identity"));
  ASSERT_TRUE(platform::remove_file(file));
  std::filesystem::create_symlink("/etc/passwd", file);
  run.state.gps.emplace();
  EXPECT_FALSE(remembers());
  EXPECT_THAT(log_text(), HasSubstr("GPS recovery manifest is not a regular file"));
}

TEST_F(Recovery, TakesOnlyPlansThatCanBeRepeated) {
  const CaptureInput source{.id = "s", .source = {VideoFile{"v.mp4"}}, .identity = "i"};
  PreparedCapture saved{.id = "s", .identity = "i", .names = {"b0_s0000_frame_0000000007.jpg"}};
  saved.video.emplace();
  saved.panorama_records = {{.prepared_name = saved.names[0],
                             .batch_id = "s",
                             .source_index = 7,
                             .timestamp_seconds = 0.25}};
  const auto plan = validate_saved_video_plan(source, saved);
  ASSERT_TRUE(plan);
  EXPECT_THAT(plan->frames, ElementsAre(media::PlannedFrame{7, 0.25}));

  const std::function<void(PreparedCapture&)> kDamages[] = {
      [](auto& s) { s.panorama_records[0].source_index = 8; },
      [](auto& s) { s.panorama_records[0].timestamp_seconds = NAN; },
      [](auto& s) { s.panorama_records.clear(); },
      [](auto& s) { s.names[0] = s.panorama_records[0].prepared_name = "a/frame_0000000007.jpg"; },
      [](auto& s) { s.identity = "j"; },
      [](auto& s) { s.video.reset(); },
  };
  for (const auto& damage : kDamages) {
    PreparedCapture damaged = saved;
    damage(damaged);
    EXPECT_EQ(validate_saved_video_plan(source, damaged).error().detail(),
              "Saved video preparation plan cannot be safely restored");
  }
}

}  // namespace
}  // namespace torvane::pipeline
