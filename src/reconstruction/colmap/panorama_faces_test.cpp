#include "reconstruction/colmap/panorama_faces.h"

#include <gmock/gmock.h>

#include "json/json.h"
#include "media/pictures/picture_fixtures.h"
#include "media/pictures/png_codec.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/panorama_manifest.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::reconstruction {
namespace {

using media::fixtures::jpeg;
using media::fixtures::png;

class PanoramaFaces : public testing::Test {
 protected:
  PanoramaFaces() {
    platform::create_folders(options.panoramas).value();
    write("a.png", png(kSize, {}, '\x20'));
    write("b.jpg", jpeg(kSize));
  }

  void write(const char* name, std::string_view bytes) {
    platform::remove_file(options.panoramas / name).value();
    platform::write_new_file(options.panoramas / name, bytes).value();
  }
  Result<ColmapSparseModel> faces() {
    return write_panorama_face_model(model, records, options, run);
  }
  std::string refusal() {
    const auto result = faces();
    return result ? "" : result.error().detail();
  }
  Path face(const char* name) const { return options.output / "images" / name; }
  uint64_t inode(const char* name) const { return platform::file_status(face(name))->inode; }

  static constexpr media::PictureSize kSize{.width = 128, .height = 64};
  const platform::TemporaryFolder folder;
  PanoramaFaceOptions options{.panoramas = folder.path() / "frames",
                              .output = folder.path() / "panorama-training",
                              .quality = Quality::kFast};
  // An ordinary picture and two panoramas, of which one looks to the right.
  ColmapSparseModel model{
      .cameras = {{1, ColmapCameraModel::kPinhole, 640, 480, {500, 500, 320, 240}},
                  {2, ColmapCameraModel::kEquirectangular, 128, 64, {128, 64}}},
      .images = {{.image_id = 1, .camera_id = 1, .name = "photo.jpg"},
                 {.image_id = 2, .camera_id = 2, .name = "a.png"},
                 {.image_id = 3,
                  .camera_id = 2,
                  .name = "b.jpg",
                  .rotation = {std::sqrt(0.5), 0, -std::sqrt(0.5), 0},
                  .translation = {1, 2, 3}}},
      .points = {{7, {1, 2, 3}, {4, 5, 6}, 0.5, {{2, 0}, {3, 0}}}}};
  std::vector<media::FrameOrigin> records = {
      {.prepared_name = "b.jpg",
       .source_name = "walk.mp4",
       .source_index = 40,
       .timestamp_seconds = 1.5,
       .pts = 45},
      {.prepared_name = "not registered.jpg"},
      {.prepared_name = "a.png", .source_name = "photo.png", .orientation = 1}};
  process::RunContext run;
};

TEST_F(PanoramaFaces, AreAModelOfTheirOwn) {
  const auto result = faces();
  ASSERT_TRUE(result) << result.error().text();
  EXPECT_EQ(read_colmap_sparse_model(options.output / "sparse/0", ModelForm::kBinary), *result);
  ASSERT_EQ(result->cameras.size(), 1u);
  EXPECT_EQ(result->cameras[0].width, 32u);
  EXPECT_NEAR(result->cameras[0].params[0], 32 / 2.071060627581139, 1e-12);
  EXPECT_EQ(result->points, (std::vector<ColmapPoint3D>{{7, {1, 2, 3}, {4, 5, 6}, 0.5, {}}}));

  // The records' order counts. What looks to the right already looks back with its right face.
  ASSERT_EQ(result->images.size(), 12u);
  const ColmapImage& right = result->images[3];
  EXPECT_EQ(right.name, "frame_0000000000/right.png");
  EXPECT_EQ(right.image_id, 4u);
  EXPECT_NEAR(std::abs(right.rotation[2]), 1, 1e-12);
  EXPECT_THAT(right.translation,
              testing::ElementsAre(testing::DoubleNear(-3, 1e-12), testing::DoubleNear(2, 1e-12),
                                   testing::DoubleNear(1, 1e-12)));
  EXPECT_EQ(result->images[6].rotation, (std::array<double, 4>{1, 0, 0, 0}));
  const auto picture = media::read_png(face("frame_0000000001/down.png")).value();
  EXPECT_EQ(picture.size, (media::PictureSize{.width = 32, .height = 32}));
  EXPECT_THAT(std::span(picture.samples).first(4), testing::ElementsAre(0x20, 0x20, 0x20, 255));

  const auto manifest =
      json::read<PanoramaManifest>(platform::read_file(options.output / "manifest.json").value())
          .value();
  ASSERT_EQ(manifest.faces.size(), 12u);
  EXPECT_EQ(manifest.reference_image, "frame_0000000000/front.png");
  const PanoramaFace& frame = manifest.faces[0];
  EXPECT_EQ(frame.erp_name, "b.jpg");
  EXPECT_EQ(frame.source_frame_index, 40u);
  EXPECT_FALSE(frame.source_image_index);
  EXPECT_EQ(frame.pts, 45);
  EXPECT_EQ(manifest.faces[11].source_image_index, 0u);
  EXPECT_EQ(platform::read_file(options.output / "signature.json"), "[1,\"fast\",3]");
}

TEST_F(PanoramaFaces, AreMadeAgainOnlyForChangedPanoramas) {
  ASSERT_TRUE(faces());
  const uint64_t first = inode("frame_0000000000/up.png"),
                 second = inode("frame_0000000001/up.png");
  ASSERT_TRUE(faces());
  EXPECT_EQ(inode("frame_0000000001/up.png"), second);
  write("a.png", png(kSize, {}, '\x21'));
  // What an interrupted run has left.
  platform::create_folders(face("frame_0000000001.partial/up.png")).value();
  platform::remove_file(face("frame_0000000000/left.png")).value();
  ASSERT_TRUE(faces());
  EXPECT_EQ(media::read_png(face("frame_0000000001/up.png"))->samples[0], 0x21);
  EXPECT_NE(inode("frame_0000000000/up.png"), first);
  EXPECT_EQ(platform::list_folder(options.output / "images")->size(), 2u);
}

TEST_F(PanoramaFaces, NeedAllPanoramasAsTheModelHasThem) {
  const auto sound = model;
  records.push_back(records.front());  // a second record doesn't make up for a missing one
  records.erase(records.begin() + 2);
  EXPECT_EQ(refusal(), "Incomplete panorama batch/source mapping");
  records.back() = {.prepared_name = "a.png"};
  EXPECT_EQ(refusal(), "");

  model.cameras[1].params = {127, 64};
  EXPECT_EQ(refusal(), "Invalid ERP camera");
  model = sound;
  write("a.png", png({.width = 130, .height = 65}));
  EXPECT_EQ(refusal(), "ERP image/camera dimensions differ");
  EXPECT_FALSE(platform::path_exists(face("frame_0000000001.partial")));
  write("a.png", "no picture");
  EXPECT_NE(refusal(), "");
  model.images[1].name = records.back().prepared_name = "../photo.png";
  EXPECT_NE(refusal(), "");
  model.images.resize(1);
  EXPECT_EQ(refusal(), "Incomplete panorama batch/source mapping");
}

}  // namespace
}  // namespace torvane::reconstruction
