// From pictures to a sparse model, with the engines of this machine.
#include "base/text.h"
#include "engines/probe.h"
#include "json/json.h"
#include "media/pictures/picture_fixtures.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/test_database.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/mapping/database_step.h"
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

  Path list_all(const Path& pictures) const {
    return list("all.txt", platform::list_folder(pictures).value());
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
  check(run_colmap_feature_extractor(
      {.database = database, .images = images, .image_list = list_all(images), .max_features = 600},
      step, run));
  check(run_colmap_exhaustive_matcher({.database = database}, step, run));
  check(run_colmap_mapper({.database = database, .images = images, .output = output}, step, run));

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
  check(run_colmap_mapper(command, step, run));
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
  check(run_colmap_mapper(command, step, run));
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
  const FeatureExtraction extraction{
      .database = database, .images = images, .image_list = list_all(images), .max_features = 600};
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

TEST_F(SparseModel, PhotosThatStateAnAbsurdFocalLengthAreNotBelieved) {
  using media::fixtures::focal_length_on_film;
  const Path photos = folder / "photos";
  ASSERT_TRUE(platform::create_folders(photos));
  const auto write = [&](const char* name, const std::string& exif) {
    std::string photo = platform::read_file(images / "IMG_0001.jpg").value();
    photo.erase(2,
                2 + size_t{static_cast<uint8_t>(photo[4])} * 256 + static_cast<uint8_t>(photo[5]));
    photo.insert(2, media::fixtures::exif_segment(exif));
    EXPECT_TRUE(platform::remove_file(photos / name));
    EXPECT_TRUE(platform::write_new_file(photos / name, photo));
  };
  const Path all = list("photos.txt", {"1.jpg", "2.jpg", "3.jpg"});
  // In pixels, and whether COLMAP may rely on it.
  const auto camera = [&](const std::string& first, const std::string& others) {
    write("1.jpg", first);
    write("2.jpg", others);
    write("3.jpg", others);
    EXPECT_TRUE(platform::remove_file(database));
    check(run_colmap_feature_extractor(
        {.database = database, .images = photos, .image_list = all, .max_features = 50}, step,
        run));
    const auto connection = ColmapDatabase::open_immutable(database).value();
    auto row = connection.query("SELECT params,prior_focal_length FROM cameras").value();
    EXPECT_TRUE(row.next().value());
    double focal = 0;
    std::memcpy(&focal, row.values().bytes(0)->data(), sizeof(focal));
    return std::pair(std::lround(focal), row.number<int>(1).value());
  };
  const std::string silent = media::fixtures::exif({}), phone = focal_length_on_film(26);
  const auto guess = camera(silent, silent), known = camera(phone, phone);
  EXPECT_EQ(guess.second, 0);
  EXPECT_EQ(known.second, 1);
  for (const int absurd : {65535, 600, 1}) {
    EXPECT_EQ(camera(focal_length_on_film(absurd), silent), guess) << absurd;
    EXPECT_EQ(camera(focal_length_on_film(absurd), phone), known) << absurd;
  }
  EXPECT_EQ(camera(focal_length_on_film(200), phone), known);
}

TEST_F(SparseModel, PanoramasWithKnownPlacesGetTheirTrueSize) {
  const auto help = engines::run_probe(
      {.executable = step.engines.colmap, .arguments = {"pose_prior_mapper", "-h"}}, {});
  if (!help || !help->success()) GTEST_SKIP() << "this COLMAP can't do it";
  const Path sample = images.parent_path() / "panorama";
  const auto text = platform::read_file(sample / "cameras.json");
  ASSERT_TRUE(text) << text.error().text();
  std::map<std::string, Point> places;  // in metres
  const auto cameras = json::read<json::Value>(*text).value();
  for (const json::Value& camera : *cameras.array()) {
    const Path file = *camera.find("file")->string();
    const auto metres = [&](size_t axis) {
      return (*camera.find("position")->array())[axis].number();
    };
    if (file.parent_path() == "panoramas")
      places[file.filename()] = {metres(0), metres(1), metres(2)};
  }
  const Path panoramas = sample / "panoramas";
  check(run_colmap_feature_extractor({.database = database,
                                      .images = panoramas,
                                      .image_list = list_all(panoramas),
                                      .panorama = media::PictureSize{1024, 512},
                                      .max_image_size = 640,
                                      .max_features = 1000},
                                     step, run));

  std::string priors = "DELETE FROM pose_priors;";
  const std::array<double, 9> covariance = {0.01, 0, 0, 0, 0.01, 0, 0, 0, 0.01};
  for (const auto& [name, place] : places)
    priors += fmt::format(
        "INSERT INTO pose_priors(corr_data_id,corr_sensor_id,corr_sensor_type,position,"
        "position_covariance,coordinate_system) SELECT image_id,camera_id,0,{},{},1 FROM images "
        "WHERE name='{}';",
        hex_of(place), hex_of(covariance), name);
  change_database(database, priors);
  check(run_on_colmap_database(
      database,
      {"spatial_matcher", "--database_path", database, "--SpatialMatching.ignore_z", "1",
       "--SpatialMatching.max_distance", "1000000000", "--FeatureMatching.use_gpu", "0"},
      step, run));
  check(run_colmap_mapper({.database = database,
                           .images = panoramas,
                           .output = output,
                           .panorama = true,
                           .gps_pose_priors = true},
                          step, run));
  const auto model = inspect_sparse_model_output(output, places.size(), {});
  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ(model->registered_images, 12u);
  const auto registered = read_colmap_images(model->model).value();
  for (const ColmapImage& image : registered) {
    const auto& [w, x, y, z] = image.rotation;
    const Point place = rotate_by_quaternion({-x, -y, -z, w}, image.translation);
    for (size_t axis = 0; axis < 3; ++axis)
      EXPECT_NEAR(-place[axis], places[image.name][axis], 0.1) << image.name;
  }
}

}  // namespace
}  // namespace torvane::reconstruction
