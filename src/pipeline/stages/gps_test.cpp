// What a run makes of the positions in its photos, with a COLMAP that does what the test says.
#include "base/sqlite.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/gps/gps_records.h"
#include "pipeline/reshoot/frozen_source.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"
#include "project/document.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/test_database.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::pipeline {
namespace {

using reconstruction::Point;
using testing::Contains;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::StartsWith;

constexpr const char* kPlacing = "正在按照片的拍摄位置放置模型";
constexpr const char* kWithoutGps = "GPS 辅助未启用，已切换为不使用 GPS 的生成方式。";

class Gps : public reconstruction::ScriptedColmap {
 protected:
  Gps() {
    state.inputs.emplace();
    state.inputs->sources = {{.id = "photos"}};
    take_photos(kAround);
    write_model(paths.colmap_dir / "authoritative", kAround);
    write_database(model(kAround), paths.colmap_dir / "database.db");
    reconstruction::change_database(
        paths.colmap_dir / "database.db",
        "CREATE TABLE pose_priors(corr_data_id INTEGER, corr_sensor_id INTEGER, corr_sensor_type "
        "INTEGER, position BLOB, position_covariance BLOB, coordinate_system INTEGER)");
    write_model(folder / "grown", kAround);
    colmap_does({.match = "", .map = gives("grown")});
    context.progress = [&](const process::StepProgress& step) {
      if (!step.message.empty()) told.push_back(step.message);
      if (step.warning) warnings.push_back(step.message);
    };
  }

  // Metres east, north and up.
  const std::vector<Point> kAround = {{0, 0, 0},   {20, 0, 1},  {40, 10, 0},
                                      {40, 30, 0}, {20, 40, 2}, {0, 30, 0}};
  static std::string name(size_t i) { return fmt::format("{}.jpg", i); }

  void take_photos(const std::vector<Point>& places) {
    PreparedCapture& source = state.inputs->sources[0];
    source.names.clear();
    source.originals.clear();
    for (size_t i = 0; i < places.size(); ++i) {
      const auto& [east, north, up] = places[i];
      source.names.push_back(name(i));
      source.originals.push_back(folder / "photos" / name(i));
      write(Path("photos") / name(i),
            media::fixtures::jpeg(
                {8, 4}, media::fixtures::xmp_segment(media::fixtures::xmp(
                            fmt::format("exif:GPSLatitude='{:.9f}' exif:GPSLongitude='{:.9f}' "
                                        "exif:GPSAltitude='{}' exif:GPSAltitudeRef='0' "
                                        "exif:GPSHPositioningError='1.5'",
                                        48 + north / 111'192.7, 11 + east / 74'625.2, 100 + up)))));
      write(paths.colmap_frames_dir / name(i), "picture");
    }
  }

  static reconstruction::ColmapSparseModel model(const std::vector<Point>& places) {
    reconstruction::ColmapSparseModel model;
    model.cameras = {{.camera_id = 1,
                      .model_id = reconstruction::ColmapCameraModel::kSimpleRadial,
                      .width = 640,
                      .height = 480,
                      .params = {500, 320, 240, 0}}};
    for (uint32_t i = 0; i < places.size(); ++i)
      model.images.push_back({.image_id = i + 1,
                              .camera_id = 1,
                              .name = name(i),
                              .translation = {-places[i][0], -places[i][1], -places[i][2]},
                              .observations = {{100.0 + i, 50, 1}}});
    model.points = {{.point3d_id = 1}};
    for (uint32_t i = 0; i < places.size(); ++i) model.points[0].track.push_back({i + 1, 0});
    return model;
  }
  void write_model(const Path& target, const std::vector<Point>& places) {
    ASSERT_TRUE(write_colmap_model_binary(model(places), target));
  }
  std::string gives(const char* model) const {
    return fmt::format("mkdir -p $output; cp {}/* $output", (folder / model).native());
  }

  struct Answers {
    std::string match, map, restore = "";
  };
  // The aligner puts the model where the photos were taken, and the transformer turns it.
  void colmap_does(const Answers& first) {
    std::vector<Point> turned;
    for (const auto& [east, north, up] : kAround) turned.push_back({-east, -up, -north});
    write_model(folder / "aligned", kAround);
    write_model(folder / "turned", turned);
    std::vector<std::string> scripts = {first.match, first.map};
    if (!first.restore.empty()) scripts.push_back(first.restore);
    scripts.push_back(
        gives("aligned") +
        fmt::format("; echo 2 1 0 0 0 5 6 7 > {}/gps-v1/alignment.txt", paths.colmap_dir.native()));
    scripts.push_back(gives("turned"));
    answers(scripts);
  }

  pipeline::Run run_for(process::RunContext& user) const {
    return {.context = user, .engines = engines, .paths = paths, .project = {}, .state = state};
  }
  // The stage, as a run does it. "" or the failure.
  std::string place() {
    told.clear();
    warnings.clear();
    pipeline::Run run = run_for(context);
    const auto applied = apply_gps(run);
    state = run.state;
    const auto current = current_sparse_model(run);
    used = current ? current->lexically_relative(paths.colmap_dir).native() : "none";
    return applied ? "" : applied.error().text();
  }
  std::vector<std::string> commands() {
    std::vector<std::string> names;
    for (const std::string& line : command_lines()) names.push_back(line.substr(0, line.find(' ')));
    return names;
  }

  const project::ProjectPaths paths = [&] {
    const auto made = project::build_project_paths({}, folder / "project");
    EXPECT_TRUE(platform::create_folders(made.colmap_dir));
    return made;
  }();
  process::RunContext context;
  PipelineStateFile state;
  std::vector<std::string> told, warnings;
  std::string used;  // the model that the training would take
};

const std::vector<std::string> kAllSteps = {"spatial_matcher", "pose_prior_mapper", "model_aligner",
                                            "model_transformer"};

TEST_F(Gps, PlacesTheModelOnce) {
  EXPECT_EQ(place(), "");
  const std::vector<std::string> lines = command_lines();
  ASSERT_EQ(lines.size(), 4u);
  const std::string gps = "project/work/colmap/gps-v1/";
  EXPECT_EQ(lines[0], "spatial_matcher --database_path " + gps +
                          "database.db --SpatialMatching.ignore_z 1 "
                          "--SpatialMatching.max_num_neighbors 50 --SpatialMatching.max_distance "
                          "1000000000 --FeatureMatching.use_gpu 0");
  EXPECT_THAT(lines[1], StartsWith("pose_prior_mapper --database_path " + gps + "database.db"));
  EXPECT_THAT(lines[1], HasSubstr("--input_path project/work/colmap/authoritative "));
  EXPECT_EQ(lines[2], "model_aligner --input_path " + gps + "native --output_path " + gps +
                          "enu --ref_images_path " + gps +
                          "reference.txt --ref_is_gps 0 --alignment_type custom "
                          "--min_common_images 5 --alignment_max_error 60 --transform_path " +
                          gps + "alignment.txt");
  EXPECT_EQ(lines[3], "model_transformer --input_path " + gps + "enu --output_path " + gps +
                          "model --transform_path " + gps + "axes.txt");
  for (const std::string& line : lines) expect_known_options(line);

  EXPECT_EQ(state.gps->status, "complete");
  EXPECT_EQ(state.gps->transform->scale, 2);
  EXPECT_EQ(state.gps->transform->translation, (Point{-5, -7, -6}));
  EXPECT_TRUE(state.gps->has_true_scale);
  EXPECT_EQ(state.inputs->gps_assistance,
            (GpsAssistance{.detected_source_ids = {"photos"}, .status = "complete"}));
  EXPECT_EQ(used, "gps-v1/model");
  EXPECT_THAT(warnings, IsEmpty());

  // Another run with the same photos and the same reconstruction, then one with another.
  state.brush_complete = true;
  EXPECT_EQ(place(), "");
  EXPECT_THAT(told,
              ElementsAre(kPlacing, "[GPS] Reusing validated local GPS reconstruction cache"));
  EXPECT_THAT(commands(), IsEmpty());
  EXPECT_TRUE(state.brush_complete);
  std::vector<Point> other = kAround;
  other[0][0] += 1;
  write_model(paths.colmap_dir / "authoritative", other);
  colmap_does({.match = "", .map = gives("grown")});
  EXPECT_EQ(place(), "");
  EXPECT_EQ(commands(), kAllSteps);
  EXPECT_FALSE(state.brush_complete);

  // Its model was lost.
  ASSERT_TRUE(platform::remove_tree(paths.colmap_dir / "gps-v1/model"));
  colmap_does({.match = "", .map = gives("grown")});
  EXPECT_EQ(place(), "");
  EXPECT_EQ(commands(), kAllSteps);
  EXPECT_EQ(used, "gps-v1/model");
}

// Others would pull the model to a height that nobody has measured.
TEST_F(Gps, HeightIsThatOfThePhotosThatKnowIt) {
  write(Path("photos") / name(5),
        media::fixtures::jpeg({8, 4}, media::fixtures::xmp_segment(media::fixtures::xmp(
                                          "exif:GPSLatitude='48.00027' exif:GPSLongitude='11' "
                                          "exif:GPSHPositioningError='1.5'"))));
  const Path work = paths.colmap_dir / "gps-v1", seen = folder / "seen.db";
  colmap_does({.match = "",
               .map = fmt::format("cp {}/database.db {}; {}", work.native(), seen.native(),
                                  gives("grown"))});
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->status, "complete");
  EXPECT_THAT(*platform::read_file(work / "reference.txt"),
              testing::AllOf(HasSubstr("4.jpg "), testing::Not(HasSubstr("5.jpg "))));
  EXPECT_FALSE(platform::path_exists(work / "database.db")) << "it is as large as the run's own";
  const auto database = SqliteDatabase::open_writable(seen).value();
  auto priors = database.query("SELECT COUNT(*) FROM pose_priors").value();
  ASSERT_TRUE(priors.next());
  EXPECT_EQ(priors.integer(0), 5);
}

// A run that goes on after the memory card was taken out.
TEST_F(Gps, StaysWithoutThePhotos) {
  ASSERT_TRUE(platform::create_folders(paths.frames_dir));
  for (const std::string& name : state.inputs->sources[0].names)
    ASSERT_TRUE(platform::link_or_copy_new(folder / "photos" / name, paths.frames_dir / name));
  const PipelineStateFile before = state;
  EXPECT_EQ(place(), "");
  ASSERT_EQ(state.gps->status, "complete");
  command_lines();
  const auto stays = [&] {
    EXPECT_EQ(place(), "");
    EXPECT_THAT(told,
                ElementsAre(kPlacing, "[GPS] Reusing validated local GPS reconstruction cache"));
    EXPECT_THAT(commands(), IsEmpty());
    EXPECT_EQ(used, "gps-v1/model");
  };
  const Path photos = folder / "photos", away = folder / "away";
  ASSERT_TRUE(platform::move_new(photos, away));
  stays();

  // Also when the model wasn't placed yet.
  state = before;
  colmap_does({.match = "", .map = gives("grown")});
  EXPECT_EQ(place(), "");
  EXPECT_EQ(commands(), kAllSteps);
  EXPECT_EQ(state.gps->status, "complete");
  ASSERT_TRUE(platform::move_new(away, photos));
  stays();
}

// The pictures that are made of them know no position.
TEST_F(Gps, PlacesPanoramasWithoutThePhotos) {
  const CaptureInput capture{.id = "photos", .source = {ImageFolder{folder / "photos"}}};
  state.inputs->captures = {*list_capture(capture)};
  ASSERT_TRUE(confirm_capture(capture, state.inputs->captures[0], {}, context));
  ASSERT_TRUE(platform::remove_tree(folder / "photos"));
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->status, "complete");
  EXPECT_EQ(state.gps->transform->scale, 2);
}

TEST_F(Gps, WhatAnotherVersionHasKeptIsBegunAfresh) {
  state.gps = GpsCheckpoint{.version = 2, .status = "complete"};
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->version, 1u);
  EXPECT_EQ(state.gps->status, "complete");
  EXPECT_EQ(commands(), kAllSteps);
}

// Whatever goes wrong, the run has the model that it had.
TEST_F(Gps, GoesOnWithoutPositionsThatDontHelp) {
  const std::vector<Point> fewer(kAround.begin(), kAround.end() - 1);
  write_model(folder / "fewer", fewer);
  std::vector<Point> equal(6, {1, 1, 1}), line, far = kAround;
  for (int i = 0; i < 6; ++i) line.push_back({5.0 * i, 3.0 * i, 0});
  far[1] = {900, 9000, 0};
  far[2] = {9000, 900, 0};
  const struct {
    const char* what;
    std::vector<Point> photos;
    Answers colmap;
    std::string status, reason;
    std::vector<std::string> commands;
  } cases[] = {
      {"none moved",
       equal,
       {},
       "fallback",
       "insufficient GPS geometry or positioning accuracy",
       {}},
      {"two are far off",
       far,
       {"", gives("grown")},
       "fallback",
       "native GPS alignment did not pass validation",
       {"spatial_matcher", "pose_prior_mapper", "model_aligner"}},
      {"on one line", line, {"", gives("grown")}, "matching", "", {"spatial_matcher", "mapper"}},
      {"the matcher fails",
       kAround,
       {"echo no; exit 1", ""},
       "pending",
       "COLMAP spatial_matcher attempt 1: exit_code: Some(1) (0x00000001)",
       {"spatial_matcher"}},
      {"the mapper crashes",
       kAround,
       {"", "kill -SEGV $$"},
       "pending",
       "COLMAP pose_prior_mapper attempt 1: exit_code: None; signal: 11; core_dumped: Some(false)",
       {"spatial_matcher", "pose_prior_mapper"}},
      {"the model can't be placed",
       kAround,
       {"", gives("grown"), "echo '=> Alignment failed' >&2; exit 1"},
       "fallback",
       "COLMAP model_aligner attempt 1: exit_code: Some(1) (0x00000001)",
       {"spatial_matcher", "pose_prior_mapper", "model_aligner"}},
      {"the mapper loses a photo",
       kAround,
       {"", gives("fewer")},
       "fallback",
       "native GPS alignment did not pass validation",
       {"spatial_matcher", "pose_prior_mapper"}},
      {"the mapper makes nothing",
       kAround,
       {"", ""},
       "fallback",
       "native GPS alignment did not pass validation",
       {"spatial_matcher", "pose_prior_mapper"}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.what);
    state.gps.reset();
    take_photos(c.photos);
    colmap_does(c.colmap);
    EXPECT_EQ(place(), "");
    EXPECT_EQ(state.gps->status, c.status);
    EXPECT_FALSE(state.gps->transform);
    EXPECT_EQ(commands(), c.commands);
    EXPECT_EQ(used, c.status == "matching" ? "gps-v1/model" : "authoritative");
    if (c.status == "matching") continue;
    EXPECT_EQ(state.inputs->gps_assistance->status, "fallback");
    EXPECT_THAT(warnings,
                ElementsAre("[GPS] Reverting to the original non-GPS reconstruction: " + c.reason,
                            kWithoutGps));
    colmap_does({"", gives("grown")});
    EXPECT_EQ(place(), "");
    if (c.status == "pending") {
      EXPECT_EQ(commands(), kAllSteps);
      EXPECT_EQ(state.gps->status, "complete");
    } else {
      EXPECT_THAT(warnings, ElementsAre(kWithoutGps));
      EXPECT_THAT(commands(), IsEmpty()) << "tried again";
    }
  }
}

TEST_F(Gps, AsksWhatThisColmapCanDo) {
  script(engines.colmap, "[ $1 != pose_prior_mapper ]");
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->status, "fallback");
  EXPECT_THAT(*platform::read_file(paths.logs_dir / "gps.log"),
              HasSubstr("This COLMAP has no pose_prior_mapper"));
}

TEST_F(Gps, WaitsForTheDatabase) {
  const auto other = SqliteDatabase::open_writable(paths.colmap_dir / "database.db").value();
  ASSERT_TRUE(other.execute("BEGIN EXCLUSIVE"));
  const std::jthread done([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
    EXPECT_TRUE(other.execute("COMMIT"));
  });
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->status, "complete");
}

TEST_F(Gps, VideosHaveNoPositions) {
  state.inputs->sources[0].video.emplace();
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->status, "absent");
  EXPECT_THAT(told, testing::Not(Contains(HasSubstr("GPS"))));
  EXPECT_EQ(used, "authoritative");
}

TEST_F(Gps, AStoppedRunBeginsThisStageAnew) {
  colmap_does({.match = "", .map = waits()});
  const Error stopped = cancelled_while_waiting([&](process::RunContext& user) -> Result<> {
    pipeline::Run run = run_for(user);
    return apply_gps(run);
  });
  EXPECT_TRUE(stopped.is_cancelled());
  state = load_pipeline_state(paths).value();
  EXPECT_EQ(state.gps->status, "pending");
  command_lines();
  colmap_does({.match = "", .map = gives("grown")});
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->status, "complete");

  // Only a full disk would end the next stages, too.
  take_photos({kAround.rbegin(), kAround.rend()});
  colmap_does({.match = "", .map = "echo 'No space left on device' >&2; exit 1"});
  EXPECT_THAT(place(), HasSubstr("No space left on device"));
  EXPECT_EQ(state.gps->status, "pending");
}

// A run that adds photos to a finished project, whose model must not fall apart.
TEST_F(Gps, AnInputModelMovesAsAWhole) {
  state.inputs->execution_plan.emplace();
  state.inputs->execution_plan->reconstruction.value = IncrementalReconstruction();
  const std::vector<Point> first(kAround.begin(), kAround.end() - 1);
  write_model(paths.colmap_dir / "base-model", first);
  std::vector<Point> moved = kAround;
  for (Point& place : moved) place[0] += 7;
  write_model(folder / "moved", moved);

  colmap_does({.match = "", .map = gives("grown")});
  EXPECT_EQ(place(), "");
  std::vector<std::string> lines = command_lines();
  ASSERT_EQ(lines.size(), 4u);
  EXPECT_THAT(lines[1], HasSubstr("--input_path project/work/colmap/base-model "));
  EXPECT_THAT(lines[1], HasSubstr("--Mapper.fix_existing_frames 1"));
  EXPECT_EQ(state.gps->status, "complete");

  for (const bool restored : {true, false}) {
    state.gps.reset();
    colmap_does(
        {.match = "", .map = gives("moved"), .restore = gives(restored ? "grown" : "moved")});
    EXPECT_EQ(place(), "");
    lines = command_lines();
    ASSERT_EQ(lines.size(), restored ? 5u : 3u);
    EXPECT_THAT(lines[2], HasSubstr("--alignment_max_error 0.00001"));
    EXPECT_EQ(state.gps->status, restored ? "complete" : "fallback");
  }
}

// The photos of the finished project may be gone by then.
TEST_F(Gps, KeepsWhatAFinishedProjectKnew) {
  const GpsManifest manifest{
      .records = {{.name = "old.jpg", .fix = {.latitude = 48, .longitude = 11}, .source = "gone"}},
      .origin = media::GpsFix{.latitude = 48, .longitude = 11, .altitude = 100}};
  GpsCheckpoint gps{.status = "complete",
                    .fingerprint = gps_records_fingerprint(manifest.records).value(),
                    .manifest_identity = gps_manifest_identity(manifest).value()};
  const Path snapshot = paths.work_dir / kReshootSnapshotFolder;
  const auto positions = [&] {
    write(snapshot / "gps/manifest.json", json::pretty_text(manifest).value());
    write(snapshot / "source/context.json",
          json::pretty_text(FrozenBaseContext{.gps = gps}).value());
    return gather_gps_records(run_for(context)).value();
  };
  state.inputs->sources.push_back({.id = std::string(kBaseProjectId), .names = {"old.jpg"}});
  GpsPositions found = positions();
  EXPECT_EQ(found.records.size(), kAround.size() + 1);
  EXPECT_EQ(found.records[0].source, "gone");
  EXPECT_EQ(found.origin, manifest.origin);

  // Its model stays where it is, also when the new photos don't know their places.
  state.inputs->execution_plan.emplace();
  state.inputs->execution_plan->reconstruction.value = IncrementalReconstruction();
  write_model(paths.colmap_dir / "base-model", kAround);
  take_photos(std::vector<Point>(6));
  EXPECT_EQ(place(), "");
  EXPECT_EQ(state.gps->status, "fallback");
  EXPECT_TRUE(state.gps->has_true_scale);
  EXPECT_THAT(warnings, testing::Not(Contains(kWithoutGps))) << "it keeps its true scale";

  // When they do, all positions together place it.
  take_photos(kAround);
  colmap_does({.match = "", .map = gives("grown")});
  EXPECT_EQ(place(), "");
  EXPECT_EQ(commands(), kAllSteps);
  EXPECT_EQ(state.gps->status, "complete");
  EXPECT_TRUE(state.gps->has_true_scale);

  gps.status = "matching";
  EXPECT_FALSE(positions().origin);
  gps.fingerprint = "other";
  EXPECT_EQ(positions().records.size(), kAround.size());
}

}  // namespace
}  // namespace torvane::pipeline
