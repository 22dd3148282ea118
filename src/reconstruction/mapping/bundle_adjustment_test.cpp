#include "reconstruction/mapping/bundle_adjustment.h"

#include "reconstruction/mapping/caspar_inputs.h"
#include "reconstruction/mapping/mapper_attempts.h"
#include "reconstruction/mapping/mapper_output.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::reconstruction {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class BundleAdjustment : public ScriptedColmap {
 protected:
  // Large enough for the card.
  BundleAdjustment() {
    make_database(database, 4, {{1, 2, 1'000'000}, {3, 4, 1'000'000}});
    sql("UPDATE keypoints SET rows=500000");
  }
  void sql(const std::string& statements) {
    const auto changed = SqliteDatabase::open_writable(database)->execute(statements);
    ASSERT_TRUE(changed) << changed.error().text();
  }
  std::string choice() {
    const auto decision = choose_mapper_ba_backend(command, engines.colmap, {});
    return decision ? decision->reason : decision.error().detail();
  }
  std::string why_not() {
    const auto fit = check_caspar_mapper_inputs(command);
    return fit ? "fit" : fit.error().detail();
  }

  MapperCommand command{.database = database,
                        .images = folder / "pictures",
                        .output = folder / "work/sparse",
                        .adjustment = {.version = 1, .automatic_optimization = true, .gpu = 1}};
  BaPolicy& policy = command.adjustment;
};

TEST_F(BundleAdjustment, GoesToTheCardWhereThatIsKnownToWork) {
  EXPECT_EQ(choice(),
            "BA: local Ceres, global Caspar GPU 1; execution probe passed; keypoints=2000000, "
            "verified_matches=2000000");
  sql("UPDATE keypoints SET rows=499999 WHERE image_id=1");
  EXPECT_EQ(choice(),
            "BA: Ceres CPU; dataset below Caspar threshold (keypoints=1999999, "
            "verified_matches=2000000, required keypoints>=2000000, verified_matches>=2000000)");
  policy.automatic_optimization = false;
  EXPECT_EQ(choice(), "BA: Ceres CPU; automatic optimization is disabled");
  policy.version.reset();
  EXPECT_EQ(choice(), "BA: Ceres CPU; saved legacy BA scope keeps this route on Ceres");
  command.panorama = true;
  EXPECT_THAT(choice(), HasSubstr("EQUIRECTANGULAR"));
  command.gps_pose_priors = true;
  EXPECT_THAT(choice(), HasSubstr("GPS pose priors"));
}

TEST_F(BundleAdjustment, ReconstructionsThatTheCardIsNotTrustedWith) {
  EXPECT_EQ(why_not(), "fit");
  write("list.txt", "1.jpg\nnone.jpg\n");
  command.image_list = folder / "list.txt";
  EXPECT_EQ(why_not(), "mapper image/camera membership cannot be verified");
  command.image_list.reset();

  make_model(folder / "model", 2);
  command.input_model = folder / "model";
  EXPECT_EQ(why_not(), "fit");
  const std::pair<std::string_view, std::string_view> rigs[] = {
      {"# Rig list\n1 1 CAMERA 1\n", "fit"},
      {"1 2 CAMERA 1 CAMERA 2 1 1 0 0 0 0 0 0\n",
       "input-model rig capability is not verified for Caspar"}};
  for (const auto& [text, reason] : rigs) {
    write("model/rigs.txt", text);
    EXPECT_EQ(why_not(), reason);
  }
  // Number of rigs; id, sensors, type and id of the reference sensor.
  const auto binary = [](std::initializer_list<uint32_t> numbers) {
    return std::string(reinterpret_cast<const char*>(numbers.begin()), 4 * numbers.size());
  };
  const std::pair<std::string, std::string_view> binary_rigs[] = {
      {binary({1, 0, 1, 1, 0, 1}), "fit"},
      {binary({1, 0, 1, 1, 0, 1, 7}), "invalid input-model rig data"},
      {binary({1, 0, 1, 2, 0, 1}),
       "input-model non-reference rig sensors are not verified for Caspar"},
      {binary({0, 1}), "invalid input-model rig count"}};
  for (const auto& [bytes, reason] : binary_rigs) {
    write("model/rigs.bin", bytes);
    EXPECT_EQ(why_not(), reason);
  }
  command.input_model.reset();

  const std::pair<std::string, std::string_view> changes[] = {
      {"UPDATE frame_data SET sensor_id=2 WHERE data_id=3",
       "image reference-frame mapping cannot be verified for Caspar"},
      {"INSERT INTO rig_sensors VALUES(1, 1, 0)",
       "non-reference rig sensor capability is not verified for Caspar"},
      {"DELETE FROM rig_sensors; UPDATE rigs SET ref_sensor_id=2",
       "camera reference-sensor mapping cannot be verified for Caspar"},
      {"DROP TABLE frame_data", "camera rig metadata is unavailable for Caspar verification"},
      {"UPDATE cameras SET model=0",
       "Caspar does not support camera model SIMPLE_PINHOLE; using all observations with Ceres"}};
  for (const auto& [change, reason] : changes) {
    sql(change);
    EXPECT_EQ(why_not(), reason);
  }
}

TEST_F(BundleAdjustment, FallsBackToTheProcessor) {
  make_model(folder / "good", 4);
  const std::string good = "cp -r " + (folder / "good").native() + " $output/0";
  const auto map = [&] {
    MapperAttempts attempts(step, choose_mapper_ba_backend(command, engines.colmap, {}).value(), 4,
                            run);
    (void)command_lines();
    return attempts.run_mapper(command);
  };
  const std::string on_card =
      "--Mapper.ba_local_backend CERES --Mapper.ba_global_backend CASPAR --Mapper.ba_gpu_index 1 "
      "--log_level 2";
  ASSERT_TRUE(platform::create_folders(command.output));

  // A full disk is full for both.
  answers({"echo no space left on device >&2; exit 1"});
  EXPECT_EQ(map().error().engine_failure()->failure_class, FailureClass::kMapperStorage);
  EXPECT_THAT(command_lines(), ElementsAre(testing::EndsWith(on_card)));

  answers({"touch $output/half; echo device error >&2; exit 1", "[ -e $output/half ] || " + good});
  const auto mapped = map();
  ASSERT_TRUE(mapped) << mapped.error().text();
  EXPECT_THAT(command_lines(),
              ElementsAre(testing::EndsWith(on_card),
                          testing::EndsWith(" CERES --Mapper.ba_global_backend CERES")));
  EXPECT_TRUE(find_mapper_model(command.output, {}).value());
  EXPECT_THAT(log(), HasSubstr("[Torvane] Ceres fallback completed successfully"));

  // This card is not tried again, another one is.
  EXPECT_EQ(choice(),
            "BA: Ceres CPU; Caspar disabled after mapper failure: Caspar mapper process failed; "
            "Ceres fallback activated");
  policy.gpu = 2;
  EXPECT_THAT(choice(), HasSubstr("Caspar GPU 2; execution probe passed"));

  // However the card fails.
  for (const char* failure : {"echo CUDA_ERROR_OUT_OF_MEMORY >&2; exit 1",
                              "echo device lost >&2; exit 1", "kill -SEGV $$"}) {
    ++*policy.gpu;
    answers({failure, good});
    EXPECT_TRUE(map()) << failure;
    EXPECT_EQ(command_lines().size(), 2u) << failure;
  }
  ++*policy.gpu;

  answers({"echo first >&2; exit 1", "echo second >&2; exit 1"});
  const auto failed = map();
  EXPECT_EQ(failed.error().engine_failure()->detail, "second");
  ASSERT_EQ(failed.error().engine_failure()->previous_attempts.size(), 1u);
  EXPECT_EQ(failed.error().engine_failure()->previous_attempts[0].detail, "first");
}

}  // namespace
}  // namespace torvane::reconstruction
