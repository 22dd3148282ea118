#include "reconstruction/mapping/mapper.h"

#include "base/failure_name.h"
#include "engines/pipeline_error.h"
#include "reconstruction/mapping/first_images.h"
#include "reconstruction/mapping/mapper_attempts.h"
#include "reconstruction/mapping/mapper_output.h"
#include "reconstruction/mapping/model_selection.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::reconstruction {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

// As COLMAP ends when images don't fit together, with its colours.
const std::string kNoModel =
    "printf '\\033[0;33mW20261231 13:22:43.027611 17616 incremental_pipeline.cc:385] No images "
    "with "
    "matches\\n\\033[m\\033[0;31mE20261231 13:22:43.027688 17616 sfm.cc:288] Failed to create any "
    "sparse model\\n\\033[m' >&2; exit 1";

class Mapper : public ScriptedColmap {
 protected:
  Mapper() {
    // The best first images are 1, 4 and 2.
    make_database(database, 10, {{1, 2, 100}, {1, 3, 100}, {2, 3, 100}, {4, 5, 20}, {5, 6, 14}});
    make_model(folder / "good-10", 10);
    make_model(folder / "good-6", 6);
    make_model(folder / "bad-7", 7, false);
    make_model(folder / "bad-8", 8, false);
  }
  // Leaves this model.
  std::string gives(std::string_view model) const {
    return fmt::format("cp -r {}/{} $output/0", folder.native(), model);
  }
  Result<> map() { return run_colmap_mapper(command, step, run); }
  // The model to go on with.
  Path chosen() const {
    const auto model = find_mapper_model(command.output, {});
    EXPECT_TRUE(model) << model.error().text();
    return model && *model ? (*model)->folder.lexically_relative(folder) : Path();
  }

  MapperCommand command{.database = database,
                        .images = folder / "pictures",
                        .output = folder / "work/sparse",
                        .adjustment = {.version = 1, .automatic_optimization = true}};
};

constexpr std::string_view kCeres =
    " --Mapper.ba_local_backend CERES --Mapper.ba_global_backend CERES";

TEST_F(Mapper, CommandLines) {
  answers({gives("good-10"), "", "", ""});
  ASSERT_TRUE(map());
  EXPECT_THAT(command_lines(), ElementsAre("mapper --database_path work/database.db --image_path "
                                           "pictures --output_path work/sparse" +
                                           std::string(kCeres)));
  EXPECT_EQ(chosen(), "work/sparse/0");
  EXPECT_THAT(log(), HasSubstr("[Torvane] BA: Ceres CPU; no compatible Caspar GPU (or macOS CPU "
                               "build)\nexecutable: "));

  command.input_model = folder / "good-6";
  command.keep_two_view_tracks = true;
  ASSERT_TRUE(map());
  EXPECT_THAT(command_lines()[0],
              HasSubstr("--image_path pictures --input_path good-6 --Mapper.multiple_models 0 "
                        "--output_path work/sparse --Mapper.tri_ignore_two_view_tracks 0"));

  command.image_list = folder / "list.txt";
  command.constant_cameras = folder / "cameras.txt";
  command.fix_existing_frames = true;
  command.panorama = true;
  ASSERT_TRUE(map());
  const std::string line = command_lines()[0];
  EXPECT_THAT(line, HasSubstr("--Mapper.image_list_path list.txt --Mapper.fix_existing_frames 1 "
                              "--Mapper.ba_refine_principal_point 0 "
                              "--Mapper.constant_camera_list_path cameras.txt "
                              "--Mapper.init_min_tri_angle 1 --Mapper.init_max_forward_motion 1 "
                              "--Mapper.ba_local_backend CERES"));
  expect_known_options(line);

  command.gps_pose_priors = true;
  ASSERT_TRUE(map());
  EXPECT_THAT(command_lines()[0],
              AllOf(StartsWith("pose_prior_mapper --database_path"),
                    HasSubstr("--use_robust_loss_on_prior_position 1 "
                              "--prior_position_loss_scale 7.815 --Mapper.init_min_tri_angle 1")));
}

TEST_F(Mapper, AModelThatAFullDiskHasCutShortIsNoSuccess) {
  answers({gives("good-10") + "; : > $output/0/points3D.bin"});
  const engines::SafePipelineError told = engines::to_safe_pipeline_error(map().error());
  EXPECT_EQ(told.code, "mapper_storage");
  EXPECT_EQ(command_lines().size(), 1u) << "another first image would not help";
}

TEST_F(Mapper, TheOutputFolderHoldsNothingElse) {
  command.output = folder / "work";
  EXPECT_EQ(map().error().detail(), "Mapper output must be a separate attempt directory");
  for (const Path& output : {folder / "pictures/sparse", folder / "pictures/.."}) {
    command.output = output;
    EXPECT_EQ(map().error().detail(),
              "Mapper output overlaps its database, source images or input model")
        << output;
  }
  EXPECT_FALSE(platform::path_exists(folder / "pictures/sparse"));
  EXPECT_THAT(command_lines(), ElementsAre());
}

TEST_F(Mapper, OtherFirstImagesAreTriedWhenNoModelComesOut) {
  answers({kNoModel, kNoModel, gives("bad-8"), gives("good-6")});
  const auto mapped = map();
  ASSERT_TRUE(mapped) << mapped.error().text();
  const auto attempt = [](int image) {
    return fmt::format(
        "mapper --database_path work/database.db --image_path pictures --output_path "
        "work/initialization-attempt-* --Mapper.init_image_id1 {} --Mapper.random_seed 0{}",
        image, kCeres);
  };
  EXPECT_THAT(command_lines(), ElementsAre(testing::_, attempt(1), attempt(4), attempt(2)));
  EXPECT_EQ(chosen(), "work/sparse/0");
  EXPECT_THAT(log(), AllOf(HasSubstr("\n[Torvane] initialization_rejection=no_sparse_model\n"),
                           HasSubstr("[Torvane] Initialization check 1/3: first image ID 1."),
                           HasSubstr("Initialization check 1/3 rejected geometrically; no verified "
                                     "candidate is available"),
                           HasSubstr("Initialization check 2: "
                                     "initialization_rejection=invalid_intrinsics\ncamera 1: "
                                     "SIMPLE_RADIAL 640x480, parameters 5,320,240,0\n"),
                           HasSubstr("Valid initialization adopted: 6/10 registered images.")));
}

TEST_F(Mapper, ABetterModelStandsBesideABadOne) {
  answers({gives("bad-7"), gives("good-6"), gives("good-10")});
  ASSERT_TRUE(map());
  EXPECT_EQ(command_lines().size(), 3u) << "no more after a complete one";
  EXPECT_EQ(chosen(), "work/sparse/1");
  EXPECT_TRUE(platform::is_file(folder / "work/sparse/0/images.bin"));
  EXPECT_THAT(log(), HasSubstr("Invalid cold Mapper intrinsics with 7/10 registered images; "
                               "checking at most 3"));

  // A model that a full disk has cut short is none.
  const Path images = folder / "work/sparse/0/images.bin";
  write(images, platform::read_file(images).value().substr(0, 100));
  EXPECT_EQ(inspect_mapper_model(images.parent_path()).error().detail(),
            "Invalid COLMAP registered-image count");

  // One that could not be copied whole neither.
  std::filesystem::create_directory(folder / "good-10/rigs.bin");
  const auto good = inspect_mapper_model(folder / "good-10").value();
  EXPECT_FALSE(select_mapper_model(*good, command.output, {}));
  EXPECT_EQ(chosen(), "work/sparse/1");
  EXPECT_THAT(platform::list_folder(command.output).value(),
              ElementsAre("0", "1", "kestrano-initialization-selection.json"));

  // The choice is proved each time.
  const Path points = folder / "work/sparse/1/points3D.bin";
  std::string bytes = platform::read_file(points).value();
  ++bytes.back();
  write(points, bytes);
  EXPECT_EQ(find_mapper_model(command.output, {}).error().detail(),
            "Selected Mapper initialization identity no longer matches");
  write("work/sparse/kestrano-initialization-selection.json",
        R"({"version":1,"model":"../good-10","files":[]})");
  EXPECT_EQ(find_mapper_model(command.output, {}).error().detail(),
            "Invalid selected Mapper initialization path");
}

TEST_F(Mapper, ProgressNeverGoesBackWhenAModelIsBegunAgain) {
  const auto places = [&](int images, std::string_view model) {
    return fmt::format("echo 'Registering image #1 (num_reg_frames={})'\n{}", images, gives(model));
  };
  answers({places(7, "bad-7"), places(5, "good-6"), places(9, "good-10")});
  std::vector<float> fractions;
  std::vector<uint64_t> counts;
  run.progress = [&](const process::StepProgress& progress) {
    if (progress.fraction) fractions.push_back(*progress.fraction);
    if (progress.unit == "images") counts.push_back(progress.current);
  };
  ASSERT_TRUE(map());
  EXPECT_THAT(fractions, ElementsAre(testing::FloatEq(0.63), testing::FloatEq(0.81)));
  EXPECT_THAT(counts, ElementsAre(7, 5, 9));
}

TEST_F(Mapper, ACameraThatIsOffIsAcceptedWhenMostImagesFit) {
  answers({gives("bad-8"), gives("good-10")});
  ASSERT_TRUE(map());
  EXPECT_EQ(command_lines().size(), 1u);
}

TEST_F(Mapper, AModelThatWasGrownIsTakenAsItIs) {
  command.input_model = folder / "good-6";
  answers({gives("bad-7"), kNoModel});
  EXPECT_TRUE(map());
  EXPECT_FALSE(map());
  EXPECT_EQ(command_lines().size(), 2u);
}

TEST_F(Mapper, FailureTellsTheUserWhatHappenedAndTheLogTheRest) {
  answers({kNoModel, kNoModel, kNoModel, kNoModel});
  const auto failed = map();
  ASSERT_FALSE(failed);
  const EngineFailure* failure = failed.error().engine_failure();
  ASSERT_TRUE(failure);
  EXPECT_EQ(failure->previous_attempts.size(), 3u);
  EXPECT_THAT(failed.error().text(), testing::StartsWith("COLMAP mapper attempt 4: exit_code"));
  EXPECT_EQ(engines::to_safe_pipeline_error(failed.error()).message,
            "The images could not be connected into a reconstruction.");
  EXPECT_EQ(chosen(), "");

  answers({"echo 'database is locked' >&2; exit 1"});
  (void)command_lines();
  const auto locked = map();
  EXPECT_EQ(engines::to_safe_pipeline_error(locked.error()).message,
            "The reconstruction files could not be read.");
  EXPECT_EQ(command_lines().size(), 1u) << "another first image would not help";

  answers({gives("bad-7"), gives("bad-8"), gives("bad-8"), gives("bad-7")});
  EXPECT_THAT(map().error().detail(), HasSubstr("produced invalid camera parameters"));
}

TEST_F(Mapper, ALensThatCannotBeFoundIsNamedWhenNothingElseIsWrong) {
  const auto names_lens = [&](const std::vector<std::string>& runs) {
    EXPECT_TRUE(platform::remove_tree(command.output));
    answers(runs);
    const auto mapped = map();
    EXPECT_FALSE(mapped);
    return is_named(mapped.error(), FailureName::kUnknownLens);
  };
  const std::string bad = gives("bad-7");
  EXPECT_FALSE(names_lens({bad, bad, bad, bad})) << "few of these images have much in common";

  std::vector<DatabasePair> ring;
  for (int64_t image = 1; image < 10; ++image) ring.push_back({image, image + 1, 100});
  ASSERT_TRUE(platform::remove_file(database));
  make_database(database, 10, ring);
  EXPECT_FALSE(names_lens({bad, bad, bad, bad})) << "the camera stood still";
  const std::string elsewhere = "0000A041" + std::string(88, '0');  // 20 pixels to the right
  ASSERT_TRUE(SqliteDatabase::open_writable(database)->execute("UPDATE keypoints SET data=x'" +
                                                               elsewhere + "' WHERE image_id%2"));
  EXPECT_TRUE(names_lens({bad, bad, bad, bad}));
  EXPECT_TRUE(names_lens({kNoModel, kNoModel, bad, kNoModel}));
  EXPECT_FALSE(names_lens({kNoModel, kNoModel, kNoModel, kNoModel}));
}

TEST_F(Mapper, AnImageOverWhichColmapCrashesIsLeftOut) {
  const std::string crash = gives("good-6") +
                            "; echo 'Registering image with structure-less fallback' >&2; "
                            "echo 'double free or corruption (out)' >&2; kill -ABRT $$";
  command.input_model = folder / "good-6";
  answers({crash, gives("good-10")});
  const auto mapped = map();
  ASSERT_TRUE(mapped) << mapped.error().text();
  const std::string option = " --Mapper.structure_less_registration_fallback 0";
  const auto runs = command_lines();
  ASSERT_EQ(runs.size(), 2u);
  EXPECT_EQ(runs[1], runs[0] + option);
  expect_known_options(runs[1]);
  EXPECT_EQ(find_mapper_model(command.output, {}).value()->registered_images, 10u);

  answers({"kill -SEGV $$", gives("good-10")});
  EXPECT_FALSE(map());
  EXPECT_THAT(command_lines(), ElementsAre(runs[1])) << "another crash has another cause";
}

TEST_F(Mapper, CancelEndsEveryAttempt) {
  for (const std::vector<std::string>& runs :
       {std::vector{waits()}, {kNoModel, waits()}, {gives("bad-7"), kNoModel, waits()}}) {
    ASSERT_TRUE(platform::remove_tree(command.output));
    answers(runs);
    const Error error = cancelled_while_waiting(
        [&](process::RunContext& stopped) { return run_colmap_mapper(command, step, stopped); });
    EXPECT_TRUE(error.is_cancelled()) << error.text();
    EXPECT_EQ(error.context(), "");
    EXPECT_EQ(command_lines().size(), runs.size());
  }
}

TEST_F(Mapper, FirstImagesSeeMuchAndDifferentThings) {
  const auto images = [&] { return select_first_images(command, {}); };
  EXPECT_THAT((*images())->image_ids, ElementsAre(1, 4, 2));
  EXPECT_EQ((*images())->input_images, 10u);
  write("list.txt", "4.jpg\n5.jpg\n6.jpg\n");
  command.image_list = folder / "list.txt";
  EXPECT_THAT((*images())->image_ids, ElementsAre(4, 5));
  write("list.txt", "4.jpg\nnone.jpg\n");
  EXPECT_EQ(images().error().detail(), "Mapper image list does not match the feature database");

  command.image_list.reset();
  make_database(database, 3, {{1, 2, 100}}, /* fisheye */ 5);
  EXPECT_EQ(images().value(), std::nullopt);
  make_database(database, 3, {{3, 2, 100}});
  EXPECT_EQ(images().error().detail(), "Invalid COLMAP image pair identifier");
}

TEST(PreviousAttempts, TheLastEightAreKept) {
  const auto attempt = [](int number) {
    return EngineFailure{.engine = PipelineEngine::kColmap,
                         .step = "mapper",
                         .detail = "failure " + std::to_string(number)};
  };
  EngineFailure nested = attempt(2);
  nested.previous_attempts = {attempt(1)};
  const std::vector<EngineFailure> earlier = {nested,     attempt(3), attempt(4), attempt(5),
                                              attempt(6), attempt(7), attempt(8), attempt(9)};
  const Error last = with_previous_attempts(Error::engine_failed(attempt(10)), earlier);
  ASSERT_EQ(last.engine_failure()->previous_attempts.size(), 8u);
  EXPECT_EQ(last.engine_failure()->previous_attempts[0].detail, "failure 2");
  EXPECT_EQ(last.engine_failure()->detail, "failure 10");

  const Error other = with_previous_attempts(Error::io(ENOSPC), {attempt(1)});
  EXPECT_EQ(other.io_kind(), IoKind::kStorageFull);
  EXPECT_EQ(other.context(), "Previous Mapper geometry attempt 1: exit_code: None\nfailure 1");
  EXPECT_EQ(with_previous_attempts(Error::cancelled(), {attempt(1)}).context(), "");
}

}  // namespace
}  // namespace torvane::reconstruction
