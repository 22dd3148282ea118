#include "reconstruction/colmap/reference_view.h"

#include "json/json.h"
#include "media/pictures/picture_fixtures.h"
#include "reconstruction/colmap/panorama_manifest.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::reconstruction {
namespace {

class ReferenceViewTest : public ColmapTest {
 protected:
  void write_dataset(const Path& dataset, const ColmapSparseModel& model) {
    ASSERT_TRUE(write_colmap_model_binary(model, folder / dataset / "sparse/0"));
    for (const auto& image : model.images) write(dataset / "images" / image.name, "");
  }
  std::string image_name() {
    const auto view = compute_reference_view(folder, false);
    return view ? view->image_name : std::string(view.error());
  }
  const Path dataset = "work/brush/dataset";
};

TEST_F(ReferenceViewTest, IsTheCameraOfThePhoto) {
  ColmapSparseModel model = small_scene();
  write_dataset(dataset, model);
  const auto straight = compute_reference_view(folder, false).value();
  EXPECT_EQ(straight.image_name, "left 1.jpg");
  EXPECT_EQ(straight.position, (Point{0, 0, 0}));
  EXPECT_EQ(straight.forward, (Point{0, 0, 1}));
  EXPECT_EQ(straight.up, (Point{0, -1, 0}));
  EXPECT_NEAR(straight.fov, 51.28201, 1e-5);
  EXPECT_NEAR(straight.projection_scale_x, 1, 1e-12);
  EXPECT_EQ(straight.projection_offset, (std::array<double, 2>{0, 0}));

  // 0.8 + 0.6j turns by 73.74° about y; the camera lies at -Rᵀt.
  write("state.json", R"({"inputs":{"referenceImage":"right.jpg"}})");
  const auto turned = compute_reference_view(folder, false).value();
  EXPECT_EQ(turned.image_name, "right.jpg");
  EXPECT_NEAR(turned.forward[0], -0.96, 1e-12);
  EXPECT_NEAR(turned.forward[2], 0.28, 1e-12);
  EXPECT_NEAR(turned.position[0], 0.28, 1e-12);
  EXPECT_NEAR(turned.position[1], -0.25, 1e-12);
  EXPECT_NEAR(turned.position[2], 0.96, 1e-12);

  // A lens that draws the edges in sees more than its focal length says.
  model.cameras[0] = {1, ColmapCameraModel::kSimpleRadial, 640, 480, {500, 320, 252, -0.1}};
  write_dataset(dataset, model);
  const auto distorted = compute_reference_view(folder, false).value();
  const double edge = std::tan(distorted.fov / 2 * std::numbers::pi / 180);
  EXPECT_NEAR(edge * (1 + -0.1f * edge * edge), 0.48, 1e-9);
  EXPECT_NEAR(distorted.projection_offset[1], 0.025, 1e-12);

  EXPECT_EQ(json::compact_text(straight).value(),
            R"({"imageName":"left 1.jpg","position":[0.0,0.0,0.0],"forward":[0.0,0.0,1.0],)"
            R"("up":[0.0,-1.0,0.0],"fov":)" +
                fmt::format("{}", straight.fov) +
                R"(,"projectionOffset":[0.0,0.0],"projectionScaleX":)" +
                fmt::format("{:.1f}", straight.projection_scale_x) + "}");
}

TEST_F(ReferenceViewTest, StandsAsThePhotoIsShown) {
  namespace fixtures = media::fixtures;
  ColmapSparseModel model = small_scene();
  // 32 pixels left of the middle, 24 below it.
  model.cameras[0] = {1, ColmapCameraModel::kPinhole, 640, 480, {500, 400, 288, 264}};
  const double wide = 2 * std::atan(0.64) * 180 / std::numbers::pi;
  const double high = 2 * std::atan(0.6) * 180 / std::numbers::pi;
  const struct {
    uint16_t orientation;
    Point up;
    double fov, scale;
    std::array<double, 2> offset;
  } cases[] = {
      {1, {0, -1, 0}, high, 1.25, {-32 / 480., 24 / 480.}},
      {6, {-1, 0, 0}, wide, 0.8, {-24 / 640., -32 / 640.}},
      {3, {0, 1, 0}, high, 1.25, {32 / 480., -24 / 480.}},
      {8, {1, 0, 0}, wide, 0.8, {24 / 640., 32 / 640.}},
      // Mirrored ones were held the same ways.
      {2, {0, -1, 0}, high, 1.25, {-32 / 480., 24 / 480.}},
      {5, {-1, 0, 0}, wide, 0.8, {-24 / 640., -32 / 640.}},
      {4, {0, 1, 0}, high, 1.25, {32 / 480., -24 / 480.}},
      {7, {1, 0, 0}, wide, 0.8, {24 / 640., 32 / 640.}},
  };
  write_dataset(dataset, model);
  for (const auto& [orientation, up, fov, scale, offset] : cases) {
    SCOPED_TRACE(orientation);
    const std::string photo =
        fixtures::jpeg({640, 480}, fixtures::exif_segment(fixtures::orientation(orientation)));
    write(dataset / "images/left 1.jpg", photo);
    const auto view = compute_reference_view(folder, false).value();
    EXPECT_EQ(view.up, up);
    EXPECT_EQ(view.forward, (Point{0, 0, 1}));
    EXPECT_NEAR(view.fov, fov, 1e-9);
    EXPECT_NEAR(view.projection_scale_x, scale, 1e-9);
    for (int axis : {0, 1}) EXPECT_NEAR(view.projection_offset[axis], offset[axis], 1e-9);
  }
}

TEST_F(ReferenceViewTest, FallsBackToTheFirstPhotoThatHasOne) {
  ColmapSparseModel model = small_scene();
  EXPECT_EQ(image_name(), "unavailable");
  write_dataset(dataset, model);
  ASSERT_TRUE(platform::remove_file(folder / dataset / "images/left 1.jpg"));
  EXPECT_EQ(image_name(), "right.jpg");
  write("state.json", R"({"inputs":{"referenceImage":null},"videoProjection":"perspective"})");
  EXPECT_EQ(image_name(), "right.jpg");
  write("state.json", R"({"inputs":{"referenceImage":"left 1.jpg"}})");
  EXPECT_EQ(image_name(), "unavailable");
  write("state.json", "{");
  EXPECT_EQ(image_name(), "unavailable");
  EXPECT_EQ(compute_reference_view(folder, true).error(), "imported");

  ASSERT_TRUE(platform::remove_file(folder / "state.json"));
  model.cameras[0].model_id = ColmapCameraModel::kOpenCvFisheye;
  model.cameras[0].params.resize(8);
  write_dataset(dataset, model);
  EXPECT_EQ(image_name(), "unavailable");
}

TEST_F(ReferenceViewTest, OfPanoramasIsAFrontFace) {
  write_dataset("work/panorama-training", small_scene());
  write("state.json", R"({"videoProjection":"equirectangular"})");
  const auto view_of = [&](std::string_view reference, std::string_view left,
                           std::string_view right) {
    write("work/panorama-training/manifest.json",
          fmt::format(R"({{"reference_image":{},"faces":[{{"face":"up","image_name":"up.jpg",)"
                      R"("source_frame_index":0,"timestamp_seconds":0}},)"
                      R"({{"face":"front","image_name":"left 1.jpg","source_frame_index":2,{}}},)"
                      R"({{"face":"front","image_name":"right.jpg","source_frame_index":1,{}}}]}})",
                      reference, left, right));
    return image_name();
  };
  const char *second = R"("timestamp_seconds":2)", *photo = R"("source_image_index":0)";
  EXPECT_EQ(view_of("\"right.jpg\"", second, second), "right.jpg");
  EXPECT_EQ(view_of("\"up.jpg\"", second, second), "unavailable");
  EXPECT_EQ(view_of("null", R"("timestamp_seconds":1.5)", second), "left 1.jpg");
  EXPECT_EQ(view_of("null", second, second), "right.jpg") << "the earlier frame";
  EXPECT_EQ(view_of("null", photo, R"("source_image_index":1)"), "left 1.jpg");
  EXPECT_EQ(view_of("null", R"("pts":1)", R"("pts":2)"), "unavailable");
}

}  // namespace
}  // namespace torvane::reconstruction
