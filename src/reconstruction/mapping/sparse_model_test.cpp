// From pictures to a sparse model, with the engines of this machine.
#include <numbers>

#include "base/text.h"
#include "engines/probe.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/test_database.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/mapping/feature_database.h"
#include "reconstruction/mapping/features.h"
#include "reconstruction/mapping/mapper.h"
#include "reconstruction/mapping/mapper_output.h"
#include "reconstruction/mapping/matching.h"
#include "reconstruction/mapping/retrieval.h"
#include "reconstruction/rotation.h"

namespace torvane::reconstruction {
namespace {

class SparseModel : public testing::Test {
 protected:
  SparseModel() {
    EXPECT_TRUE(platform::create_folders(folder));
    run.progress = [&](const process::StepProgress& progress) {
      if (progress.fraction) fractions.push_back(*progress.fraction);
    };
  }

  // The step succeeds, and its progress only rises.
  void check(const Result<>& result) {
    ASSERT_TRUE(result) << result.error().text();
    EXPECT_FALSE(fractions.empty());
    EXPECT_TRUE(std::ranges::is_sorted(fractions)) << fmt::format("{}", fmt::join(fractions, " "));
    fractions.clear();
  }
  Path list(const char* name, const std::vector<std::string>& lines) const {
    EXPECT_TRUE(platform::write_new_file(folder / name, join(lines, "\n")));
    return folder / name;
  }

  const platform::TemporaryFolder temporary;
  const Path folder = temporary.path() / "work 1";
  const engines::EngineStep step{.engines = engines::resolve_engine_dir(),
                                 .log = folder / "colmap.log"};
  const Path database = folder / "database.db", output = folder / "sparse";
  const Path images = step.engines.root.parent_path() / "sample/small/photos";
  process::RunContext run;
  std::vector<float> fractions;
};

TEST_F(SparseModel, AllPicturesOfACaptureFindTheirPlace) {
  check(run_colmap_feature_extractor({.database = database, .images = images, .max_features = 600},
                                     step, run));
  check(run_colmap_exhaustive_matcher({.database = database}, step, run));
  check(
      run_colmap_mapper({.database = database, .images = images, .output = output}, {}, step, run));

  const auto model = inspect_sparse_model_output(output, 12, {});
  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ(model->registered_images, 12u);
  EXPECT_GT(model->points, 100u);
  EXPECT_EQ(read_colmap_images(model->model)->size(), 12u);
}

TEST_F(SparseModel, NewPicturesFindTheirPlaceInAModelThatStaysAsItIs) {
  std::vector<std::string> first, later;
  for (int i = 1; i <= 12; ++i)
    (i % 4 == 0 ? later : first).push_back(fmt::format("IMG_{:04}.jpg", i));
  FeatureExtraction extraction{.database = database,
                               .images = images,
                               .image_list = list("first.txt", first),
                               .max_features = 600};
  check(run_colmap_feature_extractor(extraction, step, run));
  check(run_colmap_sequential_matcher({.database = database}, false, step, run));
  MapperCommand command{.database = database, .images = images, .output = output};
  check(run_colmap_mapper(command, {}, step, run));
  const auto begun = find_mapper_model(output, {});
  ASSERT_TRUE(begun && *begun);
  EXPECT_EQ((*begun)->registered_images, first.size());

  extraction.image_list = list("later.txt", later);
  extraction.existing_camera = 1;
  check(run_colmap_feature_extractor(extraction, step, run));
  const auto similar = retrieve_colmap_source_candidates(
      {.database = database, .source_images = first, .query_images = later, .candidates_each = 4},
      step, run);
  ASSERT_TRUE(similar) << similar.error().text();
  std::vector<std::string> pairs;
  for (const auto& [query, source] : *similar) pairs.push_back(query + " " + source);
  const auto matched =
      run_colmap_matches_importer({.database = database}, list("pairs.txt", pairs), step, run);
  ASSERT_TRUE(matched) << matched.error().text();

  command.output = folder / "grown";
  command.input_model = (*begun)->folder;
  command.constant_cameras = list("cameras.txt", {"1"});
  command.fix_existing_frames = true;
  fractions.clear();
  check(run_colmap_mapper(command, {}, step, run));
  const auto grown = read_colmap_images(command.output);
  ASSERT_TRUE(grown) << grown.error().text();
  EXPECT_EQ(grown->size(), 12u);
  const auto images_before = read_colmap_images(*command.input_model);
  for (const ColmapImage& before : *images_before) {
    const auto after = std::ranges::find(*grown, before.name, &ColmapImage::name);
    ASSERT_NE(after, grown->end());
    // The mapper turns them into its own form and back.
    EXPECT_TRUE(std::ranges::equal(after->translation, before.translation, is_approximately_equal))
        << before.name;
  }
}

TEST_F(SparseModel, AnExtractionThatWasCancelledGoesOnWithItsCamera) {
  const FeatureExtraction extraction{.database = database, .images = images, .max_features = 600};
  process::RunContext stopped;
  stopped.progress = [&](const process::StepProgress& progress) {
    if (progress.current == 4) stopped.cancel.cancel();
  };
  ASSERT_TRUE(run_colmap_feature_extractor(extraction, step, stopped).error().is_cancelled());
  EXPECT_TRUE(check_database_sidecars(database));
  EXPECT_GE(read_database_totals(database)->images, 1u);

  check(run_colmap_feature_extractor(extraction, step, run));
  const auto connection = ColmapDatabase::open_immutable(database).value();
  auto cameras = connection.query("SELECT COUNT(*) FROM cameras").value();
  ASSERT_TRUE(cameras.next().value());
  EXPECT_EQ(cameras.number<int>(0), 1);
  EXPECT_EQ(read_database_totals(database)->images, 12u);
}

// A room whose walls are covered with noise, as somebody sees it who stands at this place.
std::string panorama_of_room(const std::array<double, 3>& place, int width) {
  const auto noise = [](uint32_t x, uint32_t y, uint32_t wall) {
    uint32_t hash = x * 374761393u + y * 668265263u + wall * 2246822519u;
    hash = (hash ^ (hash >> 13)) * 1274126177u;
    return (hash >> 8) % 256;
  };
  constexpr std::array kHalfSize = {3.0, 1.5, 2.2};
  std::string picture = fmt::format("P6 {} {} 255\n", width, width / 2);
  for (int y = 0; y < width / 2; ++y) {
    for (int x = 0; x < width; ++x) {
      const double around = ((x + 0.5) / width - 0.5) * 2 * std::numbers::pi;
      const double up = (0.5 - (y + 0.5) * 2 / width) * std::numbers::pi;
      const std::array ray = {std::cos(up) * std::sin(around), -std::sin(up),
                              std::cos(up) * std::cos(around)};
      const auto distance = [&](size_t axis) {
        return (std::copysign(kHalfSize[axis], ray[axis]) - place[axis]) / ray[axis];
      };
      size_t wall = 0;
      for (size_t axis : {1, 2})
        if (distance(axis) < distance(wall)) wall = axis;
      const auto on_wall = [&](size_t axis) {
        return static_cast<uint32_t>((place[axis] + distance(wall) * ray[axis] + 4) * 8);
      };
      picture.append(3, static_cast<char>(noise(on_wall((wall + 1) % 3), on_wall((wall + 2) % 3),
                                                wall * 2 + (ray[wall] > 0))));
    }
  }
  return picture;
}

TEST_F(SparseModel, PanoramasWithKnownPlacesGetTheirTrueSize) {
  const auto help = engines::run_probe(
      {.executable = step.engines.colmap, .arguments = {"pose_prior_mapper", "-h"}}, {});
  if (!help || !help->success()) GTEST_SKIP() << "this COLMAP can't do it";
  const Path rooms = folder / "rooms";
  ASSERT_TRUE(platform::create_folders(rooms));
  constexpr int kWidth = 768, kPanoramas = 8;
  std::vector<std::string> names;
  std::string priors = "DELETE FROM pose_priors;";
  for (int i = 0; i < kPanoramas; ++i) {
    const std::array place = {0.3 * i - 1, 0.1 * (i % 3), 0.4 * (i % 2)};
    names.push_back(fmt::format("{}.ppm", i));
    ASSERT_TRUE(platform::write_new_file(rooms / names.back(), panorama_of_room(place, kWidth)));
    const std::array<double, 9> covariance = {0.01, 0, 0, 0, 0.01, 0, 0, 0, 0.01};
    priors += fmt::format(
        "INSERT INTO pose_priors(corr_data_id,corr_sensor_id,corr_sensor_type,position,"
        "position_covariance,coordinate_system) SELECT image_id,camera_id,0,{},{},1 FROM images "
        "WHERE name='{}';",
        hex_of(place), hex_of(covariance), names.back());
  }
  check(run_colmap_feature_extractor({.database = database,
                                      .images = rooms,
                                      .image_list = list("panoramas.txt", names),
                                      .panorama = media::PictureSize{kWidth, kWidth / 2},
                                      .max_features = 2000},
                                     step, run));
  change_database(database, priors);
  check(run_colmap_spatial_matcher({.database = database}, step, run));
  check(run_colmap_mapper({.database = database,
                           .images = rooms,
                           .output = output,
                           .panorama = true,
                           .gps_pose_priors = true},
                          {}, step, run));
  const auto model = inspect_sparse_model_output(output, kPanoramas, {});
  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ(model->registered_images, kPanoramas);
  const auto poses = read_colmap_images(model->model).value();
  const auto place_of = [&](std::string_view name) {
    const ColmapImage& image = *std::ranges::find(poses, name, &ColmapImage::name);
    const auto& [w, x, y, z] = image.rotation;
    return rotate_by_quaternion({-x, -y, -z, w}, image.translation);
  };
  const Point first = place_of("0.ppm"), last = place_of("6.ppm");
  EXPECT_NEAR(std::hypot(first[0] - last[0], first[1] - last[1], first[2] - last[2]), 1.8, 0.1);
}

}  // namespace
}  // namespace torvane::reconstruction
