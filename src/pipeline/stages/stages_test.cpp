#include <fstream>

#include "base/sha256.h"
#include "pipeline/artifacts/manifest_capture.h"
#include "pipeline/artifacts/training_dataset.h"
#include "pipeline/stages/scripted_captures.h"
#include "pipeline/state/capture_messages.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class Stages : public ScriptedCaptures {};

const Names kEachOnce = {"feature_extractor", "feature_extractor", "matches_importer", "mapper"};

TEST_F(Stages, SeveralCapturesBecomeOneModel) {
  colmap_knows(both(garden, house));
  mapper_makes(1, both(garden, house));
  const auto paths = projects.make({folder / "garden", folder / "house"});
  std::optional<PipelineStage> stage, linking;
  run.progress = [&](const process::StepProgress& step) {
    if (step.stage) stage = step.stage;
    if (step.message.contains("正在建立画面链接或复制")) linking = stage;
  };
  generate(paths);
  EXPECT_EQ(linking, PipelineStage::kExtractingFrames);
  EXPECT_EQ(steps(), kEachOnce);
  EXPECT_EQ(registered(paths), both(garden, house));
  EXPECT_EQ(platform::read_file(paths.colmap_dir / "source-1-group-0.txt"),
            house[0] + "\n" + house[1] + "\n");
  const std::string pairs = *platform::read_file(paths.colmap_dir / "input-pairs.txt");
  EXPECT_THAT(pairs, StartsWith(garden[0] + " " + garden[1] + "\n" + garden[0] + " " + garden[2]));
  EXPECT_EQ(lines(pairs).size(), 3u + 1u + 3u * 2u);
  const PipelineStateFile after = state(paths);
  EXPECT_TRUE(after.reconstruction_complete);
  EXPECT_FALSE(partial_capture_warning(*after.inputs));
  EXPECT_THAT(after.inputs->sources[1].camera_ids, ElementsAre(1u));
}

TEST_F(Stages, EveryCaptureIsComparedWithAllOthers) {
  photos("shed", 2, {40, 30});
  const Names all = both(both(garden, house), {picture(2, 0), picture(2, 1)});
  colmap_knows(all);
  mapper_makes(1, all);
  const auto paths = projects.make({folder / "garden", folder / "house", folder / "shed"});
  generate(paths);
  const std::string pairs = *platform::read_file(paths.colmap_dir / "input-pairs.txt");
  EXPECT_EQ(lines(pairs).size(), 7u * 6u / 2u);
}

// Too many pairs to compare them all, and no vocabulary tree that tells which look alike.
TEST_F(Stages, LargeCapturesAreComparedWithoutAVocabularyTree) {
  constexpr int kCount = 150;
  Names first, second;
  for (int i = 0; i < kCount; ++i) {
    first.push_back(picture(0, i));
    second.push_back(picture(1, i));
  }
  photos("garden", kCount, {40, 30});
  photos("house", kCount, {40, 30});
  colmap_knows(both(first, second));
  mapper_makes(1, both(first, second));
  const auto paths = projects.make({folder / "garden", folder / "house"});
  generate(paths);
  EXPECT_EQ(steps(), kEachOnce);

  const std::string pairs = *platform::read_file(paths.colmap_dir / "input-pairs.txt");
  std::map<std::string, int> compared;  // with pictures of the other capture
  for (std::string_view line : lines(pairs)) {
    const auto names = words(line);
    if (names[0].substr(0, 8) == names[1].substr(0, 8)) continue;
    for (std::string_view name : names) ++compared[std::string(name)];
  }
  EXPECT_EQ(compared.size(), 2u * kCount);
  for (const auto& [name, count] : compared) EXPECT_EQ(count, kCount / 2) << name;
}

TEST_F(Stages, LargeCapturesAreComparedWhereTheyLookAlike) {
  constexpr int kCount = 150;
  photos("garden", kCount, {40, 30});
  photos("house", kCount, {40, 30});
  Names all;
  for (int i = 0; i < 2 * kCount; ++i) all.push_back(picture(i / kCount, i % kCount));
  colmap_knows(all);
  mapper_makes(1, all);
  vocabulary_tree("tree", 4, sha256_text("tree"));
  write("vocab_tree_retriever.says", "Querying for image " + picture(1, 7) +
                                         " [150/150]\n  image_id=3, image_name=" + picture(0, 2) +
                                         ", score=0.5\n");
  write("matches_importer.says", "Processing block [3/4]\n");
  std::vector<float> progress;
  std::optional<PipelineStage> stage;
  run.progress = [&](const process::StepProgress& step) {
    if (step.stage) stage = step.stage;
    if (stage == PipelineStage::kMatching && step.fraction.value_or(0) > 0)
      progress.push_back(*step.fraction);
  };
  const auto paths = projects.make({folder / "garden", folder / "house"});
  generate(paths);
  EXPECT_THAT(steps(), testing::Contains("vocab_tree_retriever"));
  EXPECT_THAT(*platform::read_file(paths.colmap_dir / "input-pairs.txt"),
              HasSubstr(picture(1, 7) + " " + picture(0, 2) + "\n"));
  // Comparing takes longer than finding out what to compare, and moves the progress on.
  ASSERT_EQ(progress.size(), 2u);
  EXPECT_LT(progress[0], 0.25F);
  EXPECT_GT(progress[1], progress[0]);

  // No picture of one looks like any of the other: said before hours of work.
  write("vocab_tree_retriever.says", "Querying for image " + picture(1, 7) + " [150/150]\n");
  EXPECT_THAT(generate(projects.make({folder / "garden", folder / "house"})),
              HasSubstr("COLMAP retrieval returned no verifiable source candidates"));
}

TEST_F(Stages, ACancelledRunGoesOnWhereItStopped) {
  colmap_knows(both(garden, house));
  mapper_makes(1, both(garden, house));
  using enum PipelineStage;
  for (const PipelineStage border :
       {kExtractingFeatures, kMatching, kReconstructing, kValidatingReconstruction}) {
    const auto paths = projects.make({folder / "garden", folder / "house"});
    {
      process::RunContext stopped;
      stopped.progress = [&](const process::StepProgress& step) {
        if (step.stage == border) stopped.cancel.cancel();
      };
      const auto result = dispatch_generation_run({.paths = paths, .engines = engines}, stopped);
      EXPECT_TRUE(!result && result.error().is_cancelled());
    }
    generate(paths);
    EXPECT_EQ(steps(), kEachOnce) << "cancelled at " << name_of(border);
  }
}

TEST_F(Stages, WorkMayBeDeletedAndIsDoneAgain) {
  colmap_knows(both(garden, house));
  mapper_makes(1, both(garden, house));
  const auto paths = projects.make({folder / "garden", folder / "house"});
  const std::string end = generate(paths);
  EXPECT_EQ(steps(), kEachOnce);
  const struct {
    const char* what;
    std::function<void()> damage;
    Names done_again = kEachOnce;
  } kDamages[] = {{"all", [&] { std::filesystem::remove_all(paths.work_dir); }},
                  {"all of COLMAP", [&] { std::filesystem::remove_all(paths.colmap_dir); }},
                  {"a photo", [&] { std::filesystem::remove(paths.frames_dir / house[0]); }, {}},
                  {"the database, and not what waits beside it", [&] {
                     std::filesystem::remove(paths.colmap_dir / "database.db");
                     write_file(paths.colmap_dir / "database.db-wal", "more");
                   }}};
  for (const auto& [what, damage, done_again] : kDamages) {
    // Positions had placed the model, which goes with the rest.
    PipelineStateFile placed = state(paths);
    placed.gps = GpsCheckpoint{.status = "complete", .output_identity = "of the placed model"};
    ASSERT_TRUE(save_pipeline_state(paths, placed));
    damage();
    write("run", "0\n");  // COLMAP answers as before
    EXPECT_EQ(generate(paths), end) << what;
    EXPECT_EQ(steps(), done_again) << what;
    EXPECT_EQ(registered(paths), both(garden, house)) << what;
  }
}

// Pictures are second names of photos, and some programs change a photo without making a new file.
TEST_F(Stages, AnOverwrittenPhotoOnlyHasToBePutBack) {
  colmap_knows(garden);
  mapper_makes(1, garden);
  const auto paths = projects.make({folder / "garden"});
  const std::string end = generate(paths);
  EXPECT_THAT(steps(), testing::Contains("mapper"));
  std::filesystem::remove(folder / "garden/0.jpg");
  std::ofstream(folder / "garden/1.jpg") << "edited";
  const auto refused = dispatch_generation_run({.paths = paths, .engines = engines}, run);
  ASSERT_FALSE(refused);
  EXPECT_THAT(refused.error().detail(), StartsWith("INPUT_CHANGED"));
  EXPECT_EQ(refused.error().file(), folder / "garden/1.jpg");

  write_file(folder / "garden/1.jpg", media::fixtures::jpeg({40, 30}));
  EXPECT_EQ(generate(paths), end);
  EXPECT_THAT(steps(), ElementsAre());
}

// Their memory card is in the camera again, or the project was carried to another machine.
TEST_F(Stages, CapturesAreNotMissedOnceTheirPicturesAreTaken) {
  colmap_knows(both(garden, house));
  mapper_makes(1, both(garden, house));
  const auto paths = projects.make({folder / "garden", folder / "house"});
  process::RunContext stopped;
  stopped.progress = [&](const process::StepProgress& step) {
    if (step.stage == PipelineStage::kMatching) stopped.cancel.cancel();
  };
  EXPECT_FALSE(dispatch_generation_run({.paths = paths, .engines = engines}, stopped));
  std::filesystem::rename(folder / "garden", folder / "away");
  const std::string end = generate(paths);
  EXPECT_EQ(steps(), kEachOnce);
  EXPECT_EQ(registered(paths), both(garden, house));

  EXPECT_EQ(generate(paths), end);
  std::filesystem::remove(paths.frames_dir / garden[0]);
  EXPECT_THAT(generate(paths), HasSubstr("No such file"));
  std::filesystem::rename(folder / "away", folder / "garden");
  EXPECT_EQ(generate(paths), end);
  EXPECT_THAT(steps(), ElementsAre());
  EXPECT_EQ(registered(paths), both(garden, house));
}

TEST_F(Stages, FramesOfAnInterruptedPreparationAreProved) {
  colmap_knows(both(garden, house));
  mapper_makes(1, both(garden, house));
  const auto paths = projects.make({folder / "garden", folder / "house"});
  {
    process::RunContext stopped;
    std::set<std::string> begun;
    stopped.progress = [&](const process::StepProgress& step) {
      if (step.source && !step.source->empty()) begun.insert(*step.source);
      if (begun.size() == 2) stopped.cancel.cancel();
    };
    EXPECT_FALSE(dispatch_generation_run({.paths = paths, .engines = engines}, stopped));
  }
  ASSERT_EQ(state(paths).inputs->sources.size(), 1u);
  write_file(paths.frames_dir / garden[0], "cut off");
  generate(paths);
  EXPECT_EQ(platform::read_file(paths.frames_dir / garden[0]), media::fixtures::jpeg({40, 30}));
  EXPECT_EQ(steps(), kEachOnce);
}

TEST_F(Stages, ColmapIsToldTheFocalLengthOfPngPhotos) {
  using namespace media::fixtures;
  describe_known_colmap();
  const std::string packet =
      xmp("exif:FocalLength='4' exif:FocalPlaneXResolution='2540/2' exif:PixelXDimension='40' "
          "exif:PixelYDimension='30' exif:FocalPlaneResolutionUnit='2'");
  for (const char* name : {"0.png", "1.png"})
    write_file(folder / "scans" / name, png({.width = 40, .height = 30}, xmp_chunk(packet)));
  const Names scans = {"b0_s0000_frame_0000000000.png", "b0_s0000_frame_0000000001.png"};
  colmap_knows(scans);
  mapper_makes(1, scans);
  const auto paths = projects.make({folder / "scans"});
  generate(paths);
  const Names commands = command_lines();
  ASSERT_FALSE(commands.empty());
  EXPECT_THAT(commands[0], HasSubstr("--ImageReader.camera_params 200,20,15,0"));
  EXPECT_EQ(registered(paths), scans);
  generate(paths);
  EXPECT_THAT(steps(), ElementsAre());
}

TEST_F(Stages, ATouchedCaptureStopsTheRunBeforeAnyEngine) {
  const auto paths = projects.make({folder / "garden", folder / "house"});
  write_file(folder / "house/0.jpg", media::fixtures::jpeg({41, 30}));
  EXPECT_THAT(generate(paths), StartsWith("INPUT_CHANGED"));
  EXPECT_THAT(steps(), ElementsAre());
}

TEST_F(Stages, CapturesThatDontJoinAreMatchedOnceMore) {
  colmap_knows(both(garden, house));
  mapper_makes(1, garden);
  mapper_makes(2, both(garden, house));
  const Names twice = {"feature_extractor", "feature_extractor",
                       "matches_importer",  "mapper",
                       "matches_importer",  "mapper"};
  const auto joined = projects.make({folder / "garden", folder / "house"});
  generate(joined);
  EXPECT_EQ(steps(), twice);
  EXPECT_EQ(registered(joined), both(garden, house));
  EXPECT_TRUE(state(joined).inputs->expanded_matching);
  EXPECT_FALSE(partial_capture_warning(*state(joined).inputs));

  // Stopped while more is matched, and started again.
  write("mapped", "");
  const auto stopped = projects.make({folder / "garden", folder / "house"});
  {
    process::RunContext first;
    int matchings = 0;
    first.progress = [&](const process::StepProgress& step) {
      if (step.stage == PipelineStage::kMatching && ++matchings == 2) first.cancel.cancel();
    };
    EXPECT_FALSE(dispatch_generation_run({.paths = stopped, .engines = engines}, first));
  }
  generate(stopped);
  EXPECT_EQ(steps(), twice);
  EXPECT_EQ(registered(stopped), both(garden, house));

  // Of another place: the model is made of the rest, and the user reads what is missing.
  mapper_makes(2, garden);
  write("mapped", "");
  Names warnings;
  run.progress = [&](const process::StepProgress& step) {
    if (step.warning) warnings.push_back(step.message);
  };
  const auto apart = projects.make({folder / "garden", folder / "house"});
  generate(apart);
  EXPECT_EQ(steps(), twice);
  EXPECT_EQ(registered(apart), garden);
  EXPECT_THAT(warnings,
              testing::Contains("部分素材未能参与生成：house。本次仅使用已连接到同一场景的素材。"));
  generate(apart);
  EXPECT_THAT(steps(), ElementsAre());
}

TEST_F(Stages, PhotosThatWereTakenFarApartAreComparedMoreClosely) {
  photos("statue", 5, {40, 30});
  Names statue;
  for (int i = 0; i < 5; ++i) statue.push_back(picture(0, i));
  colmap_knows(statue);
  mapper_makes(1, {statue[0], statue[1]});
  mapper_makes(2, statue);
  const auto paths = projects.make({folder / "statue"});
  generate(paths);
  Names matchers = command_lines();
  std::erase_if(matchers, [](const std::string& line) { return !line.contains("matcher"); });
  EXPECT_THAT(matchers, ElementsAre(testing::Not(HasSubstr("guided")),
                                    HasSubstr("--FeatureMatching.guided_matching 1")));
  EXPECT_EQ(registered(paths), statue);
}

TEST_F(Stages, ABrokenCopyAmongManyPhotosIsLeftOutWithAWarning) {
  photos("garden", 31, {40, 30});
  write_file(folder / "garden/1.jpg", "");
  std::string warning;
  run.progress = [&](const process::StepProgress& step) {
    if (step.warning) warning = step.message;
  };
  const auto paths = projects.make({folder / "garden"});
  generate(paths);
  EXPECT_THAT(warning, testing::EndsWith((folder / "garden/1.jpg").native()));
  const PreparedCapture source = state(paths).inputs->sources.at(0);
  EXPECT_EQ(source.names.size(), 30u);
  EXPECT_EQ(source.originals.at(1), folder / "garden/2.jpg");
}

TEST_F(Stages, PhotosOfAnotherSizeHaveAnotherCamera) {
  photos("garden", 1, {30, 40});
  colmap_knows(garden);
  mapper_makes(1, garden);
  const auto paths = projects.make({folder / "garden"});
  generate(paths);
  EXPECT_THAT(steps(), ElementsAre("feature_extractor", "feature_extractor", "exhaustive_matcher",
                                   "mapper"));
  EXPECT_EQ(platform::read_file(paths.colmap_dir / "source-0-group-0.txt"), garden[0] + "\n");
}

TEST_F(Stages, PanoramasReachTheTrainerAsFlatFaces) {
  using namespace media::fixtures;
  for (const char* name : {"0.jpg", "1.jpg"})
    write_file(folder / "square" / name, jpeg({128, 64}, xmp_segment(xmp(full_panorama(128, 64)))));
  const Names square = {"b0_s0000_frame_0000000000.png", "b0_s0000_frame_0000000001.png"};
  colmap_knows(square);
  const reconstruction::ColmapCameraRecord sphere = {
      1, reconstruction::ColmapCameraModel::kEquirectangular, 128, 64, {128, 64}};
  mapper_makes(1, square, sphere);
  const auto paths = projects.make({folder / "square"});
  generate(paths);
  const Names commands = command_lines();
  ASSERT_GT(commands.size(), 1u);
  EXPECT_THAT(commands[1], HasSubstr("--ImageReader.camera_model EQUIRECTANGULAR"));
  EXPECT_THAT(commands[1], HasSubstr("--ImageReader.camera_params 128,64"));
  const auto dataset = load_training_dataset(paths.brush_dir / "dataset", {});
  ASSERT_TRUE(dataset) << dataset.error().text();
  EXPECT_TRUE(dataset->description.dataset.has_erp);
  EXPECT_EQ(dataset->model.images.size(), 2u * 6u);
  EXPECT_EQ(state(paths).inputs->reference_image, "frame_0000000000/front.png");

  // A COLMAP that knows no such camera says so before any capture is prepared.
  answers({"exit 1"});
  const auto refused = projects.make({folder / "garden", folder / "square"});
  EXPECT_THAT(generate(refused), HasSubstr("不支持全景相机"));
  EXPECT_EQ(steps().size(), 1u);
  EXPECT_FALSE(platform::path_exists(refused.work_dir / "inputs"));
}

TEST_F(Stages, PicturesWithoutAnythingInCommonAreToldApart) {
  colmap_knows(garden);
  ASSERT_TRUE(SqliteDatabase::open_writable(folder / "known.db")
                  ->execute("DELETE FROM two_view_geometries; UPDATE keypoints SET rows=3"));
  const auto paths = projects.make({folder / "garden"});
  EXPECT_THAT(generate(paths), HasSubstr("图片中可识别的细节太少"));
  EXPECT_FALSE(state(paths).matching_complete);
}

// A run that adds pictures to a finished project.
TEST_F(Stages, AddedCapturesMustJoinTheProject) {
  colmap_knows(both(garden, {picture(0, 0, 1), picture(0, 1, 1)}));
  mapper_makes(1, garden);
  struct Case {
    SuccessPolicy success;
    bool fallback;
    size_t mapper_runs;
    bool accepted;
  };
  const Case cases[] = {{{.require_any_new_source = true}, false, 2, false},
                        {{.require_any_new_source = true}, true, 3, false},
                        {{}, true, 2, false},
                        {{.allow_partial_new_sources = true}, true, 2, true}};
  for (const Case& c : cases) {
    const auto paths = projects.make({folder / "house"});
    PipelineStateFile before = state(paths);
    before.inputs->execution_plan =
        ExecutionPlan{.success = c.success, .fallback = {.allow_algorithm_fallback = c.fallback}};
    before.inputs->sources = {{.id = std::string(kBaseProjectId), .names = garden}};
    for (const std::string& name : garden)
      for (const Path& frames : {paths.frames_dir, paths.colmap_frames_dir})
        write_file(frames / name, media::fixtures::jpeg({40, 30}));
    before.artifact_manifests = {.version = 2,
                                 .entries = *ManifestCapture().capture(paths, before, "run", {})};
    ASSERT_TRUE(save_pipeline_state(paths, before));
    const bool refused = generate(paths).contains("补拍画面没有成功加入原项目");
    EXPECT_EQ(refused, !c.accepted);
    EXPECT_EQ(std::ranges::count(steps(), "mapper"), c.mapper_runs);
    EXPECT_EQ(state(paths).inputs->sources.back().camera_assignment, CameraAssignment())
        << "a camera of its own";
  }
}

}  // namespace
}  // namespace torvane::pipeline
