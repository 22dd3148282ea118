#include "reconstruction/colmap/validated_model.h"

#include "presets/current_config.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/registration.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::reconstruction {
namespace {

constexpr const char* kMismatch = "COLMAP 数据不完整或与图片不匹配，无法直接训练。";

using ColmapModelTest = ColmapTest;

TEST_F(ColmapModelTest, IsLoadedOnlyWhenAllOfItIsTrue) {
  const ColmapSparseModel good = small_scene();
  const std::pair<const char*, std::function<void(ColmapSparseModel&)>> faults[] = {
      {"camera", [](auto& m) { m.images[0].camera_id = 2; }},
      {"image id", [](auto& m) { m.images[1].image_id = 1; }},
      {"image name", [](auto& m) { m.images[1].name = m.images[0].name; }},
      {"way out", [](auto& m) { m.images[1].name = "../right.jpg"; }},
      {"pose", [](auto& m) { m.images[1].translation[2] = NAN; }},
      {"point id", [](auto& m) { m.points[1].point3d_id = 7; }},
      {"position", [](auto& m) { m.points[1].position[0] = INFINITY; }},
      {"track too short", [](auto& m) { m.points[0].track.pop_back(); }},
      {"track too long",
       [](auto& m) {
         m.points[0].track.push_back({1, 0});
       }},
      {"one element twice", [](auto& m) { m.points[0].track[1] = m.points[0].track[0]; }},
      {"observation of another point", [](auto& m) { m.images[0].observations[0].point3d_id = 8; }},
      {"unknown image", [](auto& m) { m.points[0].track[0].image_id = 9; }},
      {"unknown observation", [](auto& m) { m.points[0].track[0].point2d_index = 3; }},
  };
  for (const auto& [what, spoil] : faults) {
    ColmapSparseModel model = good;
    spoil(model);
    ASSERT_TRUE(write_colmap_model_binary(model, folder));
    EXPECT_EQ(failure(load_validated_sparse_model(folder)), kMismatch) << what;
  }
  ASSERT_TRUE(write_colmap_model_binary(good, folder));
  EXPECT_EQ(load_validated_sparse_model(folder), good);

  // Both forms at once must agree, but for the order and the last digits.
  ColmapSparseModel text = good;
  std::swap(text.images[0], text.images[1]);
  std::swap(text.points[0].track[0], text.points[0].track[1]);
  text.cameras[0].params[0] += 1e-7;
  write_text_model(text, folder);
  EXPECT_EQ(load_validated_sparse_model(folder), good);
  text.cameras[0].params[0] += 1e-6;
  write_text_model(text, folder);
  EXPECT_EQ(failure(load_validated_sparse_model(folder)), kMismatch);

  ASSERT_TRUE(platform::remove_file(folder / "points3D.bin"));
  EXPECT_EQ(load_validated_sparse_model(folder), text) << "an incomplete set doesn't count";
  ASSERT_TRUE(platform::remove_file(folder / "points3D.txt"));
  EXPECT_EQ(failure(load_validated_sparse_model(folder)), kMismatch);
  std::filesystem::create_symlink("images.bin", folder / "points3D.bin");
  EXPECT_EQ(failure(load_validated_sparse_model(folder)), kMismatch);
}

TEST_F(ColmapModelTest, UndistortedObservationsMustHaveAPlace) {
  ColmapSparseModel model = small_scene();
  model.images[0].observations[2].x = NAN;  // shows no point
  ASSERT_TRUE(write_colmap_model_binary(model, folder));
  EXPECT_TRUE(check_linked_observations_finite(*load_validated_sparse_model(folder)));
  model.images[1].observations[1].y = INFINITY;
  ASSERT_TRUE(write_colmap_model_binary(model, folder));
  EXPECT_TRUE(load_validated_sparse_model(folder));
  const Error error =
      check_linked_observations_finite(*load_validated_sparse_model(folder)).error();
  EXPECT_EQ(error.detail(), kMismatch);
  EXPECT_EQ(error.context(),
            "training_preparation_operation=validate_undistorted_training_model\nimage_id=2\n"
            "observation_index=1\nlinked_to_point=true\nreason=non_finite_observation");
}

TEST(ApproximatelyEqual, ToleratesTheLastDigits) {
  const std::tuple<double, double, bool> cases[] = {
      {1, 1 + 5e-10, true}, {1, 1 + 3e-9, false}, {1e6, 1e6 + 1e-4, true},
      {0, 2e-9, false},     {NAN, NAN, false},    {INFINITY, INFINITY, false}};
  for (const auto& [a, b, equal] : cases) EXPECT_EQ(is_approximately_equal(a, b), equal) << b;
}

TEST_F(ColmapModelTest, FilesAreFoundAsOneSet) {
  const auto missing = [&](const char* name) {
    return "可复用 COLMAP 模型缺少文件：" + (folder / name).native();
  };
  EXPECT_EQ(failure(locate_colmap_model_files(folder)), missing("cameras.txt"));
  for (const char* name : {"cameras.txt", "images.txt", "points3D.txt"}) write(name, name);
  EXPECT_EQ(locate_colmap_model_files(folder)->back(), folder / "points3D.txt");
  const std::string text_identity = hash_sparse_model_files(folder).value();

  write("cameras.bin", "a");
  EXPECT_EQ(failure(locate_colmap_model_files(folder)), missing("images.bin"));
  write("images.bin", "b");
  std::filesystem::create_symlink("images.bin", folder / "points3D.bin");
  EXPECT_EQ(failure(locate_colmap_model_files(folder)), missing("points3D.bin"));
  write("points3D.bin", "c");
  EXPECT_EQ(locate_colmap_model_files(folder)->size(), 3u);

  const std::string identity = hash_sparse_model_files(folder).value();
  EXPECT_EQ(identity, "e03079b65db69eeb4a8e9895005422a4f62e5be792f53be13988f5b1a294a2ff");
  EXPECT_NE(identity, text_identity);
  write("rigs.bin", "4");
  EXPECT_EQ(failure(locate_colmap_model_files(folder)),
            "可复用 COLMAP 4.x 模型的 rigs.bin 与 frames.bin 不完整");
  write("frames.bin", "5");
  EXPECT_EQ(locate_colmap_model_files(folder)->at(4), folder / "frames.bin");
  EXPECT_EQ(hash_sparse_model_files(folder), identity);
  write("cameras.bin", "b");
  write("images.bin", "a");
  EXPECT_NE(hash_sparse_model_files(folder), identity);
  ASSERT_TRUE(platform::remove_file(folder / "rigs.bin"));
  ASSERT_TRUE(platform::create_folders(folder / "rigs.bin"));
  EXPECT_EQ(failure(locate_colmap_model_files(folder)),
            "可复用 COLMAP 4.x 模型包含不安全的 rigs.bin 或 frames.bin");
}

TEST_F(ColmapModelTest, FilesOfOlderProjectsHaveAnIdentity) {
  write("frame.jpg", "abc");
  Sha256 identity;
  ASSERT_TRUE(hash_legacy_identity_input(identity, "frame", "f.jpg", folder / "frame.jpg"));
  const std::string seven(7, '\0');
  EXPECT_EQ(identity.hex(),
            sha256_text("\5" + seven + "frame\5" + seven + "f.jpg\3" + seven + "abc"));
  std::filesystem::create_symlink("frame.jpg", folder / "link.jpg");
  EXPECT_EQ(failure(hash_legacy_identity_input(identity, "frame", "f.jpg", folder / "link.jpg")),
            kMismatch);
}

TEST_F(ColmapModelTest, TellsHowManyImagesWereRegistered) {
  ASSERT_TRUE(presets::initialize_pipeline_config());
  const ColmapSparseModel model = small_scene();
  ASSERT_TRUE(write_colmap_model_binary(model, folder / "sparse"));
  for (const char* name : {"a.JPG", "b.Jpeg", "c.PNG", "d.tif", "e"})
    write(Path("images") / name, "");
  const auto registration = check_sparse_registration(folder / "sparse", folder / "images").value();
  EXPECT_EQ(registration.input_images, 3u);
  EXPECT_EQ(registration.registered_images, 2u);
  EXPECT_FALSE(registration.below_minimum());
  EXPECT_FALSE(check_sparse_registration(folder / "sparse", 4)->below_minimum()) << "just enough";
  EXPECT_TRUE(check_sparse_registration(folder / "sparse", 5)->below_minimum());

  constexpr const char* kNothing = "稀疏重建没有可用的注册图像或三维点";
  EXPECT_EQ(failure(check_sparse_registration(folder / "sparse", 0)), kNothing);
  EXPECT_EQ(failure(check_sparse_registration(folder / "sparse", 1)),
            "COLMAP model contains more registered images than its input");
  // As a full disk leaves it, though COLMAP reports success.
  const std::string points = platform::read_file(folder / "sparse/points3D.bin").value();
  write("sparse/points3D.bin", points.substr(0, points.size() / 2));
  EXPECT_FALSE(check_sparse_registration(folder / "sparse", 3));
  write("sparse/points3D.bin", std::string(9, '\0'));
  EXPECT_EQ(failure(check_sparse_registration(folder / "sparse", 3)), kNothing);
  write("sparse/points3D.bin", std::string(8, '\1'));
  EXPECT_EQ(failure(check_sparse_registration(folder / "sparse", 3)),
            "稀疏重建输出不完整：" + (folder / "sparse/points3D.bin").native());
}

TEST_F(ColmapModelTest, PicturesStayInTheirFolder) {
  write("images/sub/a.jpg", "");
  write("outside.jpg", "");
  std::filesystem::create_symlink("../outside.jpg", folder / "images/link.jpg");
  std::filesystem::create_symlink("sub/a.jpg", folder / "images/inside.jpg");
  const auto resolve = [&](std::string_view name) {
    return resolve_contained_file(folder / "images", name);
  };
  const Path file = platform::real_path(folder / "images/sub/a.jpg").value();
  EXPECT_EQ(resolve("sub/a.jpg"), file);
  EXPECT_EQ(resolve("inside.jpg"), file);
  for (std::string_view name : {"", "../outside.jpg", "sub/../sub/a.jpg", "sub\\a.jpg", "C:a.jpg",
                                "/etc/passwd", "link.jpg", "sub", "a\nb"})
    EXPECT_EQ(failure(resolve(name)), kMismatch) << name;
  EXPECT_TRUE(resolve("b.jpg").error().is_not_found());
}

}  // namespace
}  // namespace torvane::reconstruction
