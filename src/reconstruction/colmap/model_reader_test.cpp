#include "reconstruction/colmap/model_reader.h"

#include "reconstruction/colmap/test_model.h"

namespace torvane::reconstruction {
namespace {

class ColmapReaderTest : public ColmapTest {
 protected:
  Result<> read_with_observations() {
    return for_each_colmap_image(folder, Observations::kRead,
                                 [](ColmapImage&) { return Result<>(); });
  }
};

constexpr const char* kEndedEarly = "COLMAP 模型文件提前结束，内容可能已损坏";
constexpr const char* kMismatch = "COLMAP 数据不完整或与图片不匹配，无法直接训练。";

template <class T>
std::string bytes(T value) {
  return {reinterpret_cast<const char*>(&value), sizeof value};
}

TEST_F(ColmapReaderTest, BothFormsGiveTheSameModel) {
  ColmapSparseModel model = small_scene();
  // More than the reader holds at a time, with all kinds of sizes around its limits.
  for (uint32_t i = 3; i < 60; ++i) {
    ColmapImage image = {.image_id = i, .camera_id = 1, .name = fmt::format("{}.png", i)};
    image.observations.resize(i * i * i % 7919, {i + 0.5, 1.0 / i, i});
    model.images.push_back(image);
  }
  ASSERT_TRUE(write_colmap_model_binary(model, folder));
  write_text_model(model, folder);
  EXPECT_EQ(read_colmap_sparse_model(folder, ModelForm::kBinary).value(), model);
  EXPECT_EQ(read_colmap_sparse_model(folder, ModelForm::kText).value(), model);
  EXPECT_EQ(read_colmap_count_header(folder / "images.bin"), 59u);

  for (auto& image : model.images) image.observations.clear();
  EXPECT_EQ(read_colmap_images(folder).value(), model.images);
  ASSERT_TRUE(platform::remove_file(folder / "images.bin"));
  EXPECT_EQ(read_colmap_images(folder).value(), model.images);
}

TEST_F(ColmapReaderTest, NothingIsLeftOfAModelThatIsReplaced) {
  write_text_model(small_scene(), folder);
  write("rigs.bin", "");
  write("frames.bin", "");
  write("notes.txt", "");
  ASSERT_TRUE(write_colmap_model_binary({}, folder));
  EXPECT_EQ(platform::list_folder(folder).value(),
            (std::vector<std::string>{"cameras.bin", "images.bin", "notes.txt", "points3D.bin"}));
  EXPECT_EQ(content("images.bin"), std::string(8, '\0'));
}

TEST_F(ColmapReaderTest, RefusesCameras) {
  const auto camera = [](uint32_t id, int32_t model, uint64_t width, std::vector<double> params) {
    std::string text = bytes(id) + bytes(model) + bytes(width) + bytes<uint64_t>(480);
    for (double value : params) text += bytes(value);
    return text;
  };
  const std::string good = camera(1, 1, 640, {500, 500, 320, 240});
  const struct {
    std::string content;
    std::string_view refusal;
  } binary[] = {
      {bytes<uint64_t>(0), "Invalid COLMAP camera count"},
      {bytes<uint64_t>(100001) + good, "Invalid COLMAP camera count"},
      {bytes<uint64_t>(100000) + good, kEndedEarly},
      {bytes<uint64_t>(1) + good.substr(0, 55), kEndedEarly},
      {"", kEndedEarly},
      {bytes<uint64_t>(1) + camera(1, 12, 640, {}), "原项目使用了暂不支持的相机模型编号 12"},
      {bytes<uint64_t>(1) + camera(1, -1, 640, {}), "原项目使用了暂不支持的相机模型编号 -1"},
      {bytes<uint64_t>(2) + good + good, "Invalid COLMAP camera data"},
      {bytes<uint64_t>(1) + camera(0, 17, 640, {640, 480}), "Invalid COLMAP camera data"},
      {bytes<uint64_t>(1) + camera(1, 17, 0, {640, 480}), "Invalid COLMAP camera data"},
      {bytes<uint64_t>(1) + camera(1, 17, 640, {640, INFINITY}), "Invalid COLMAP camera data"},
  };
  for (const auto& [content, refusal] : binary) {
    write("cameras.bin", content);
    EXPECT_EQ(failure(read_colmap_cameras(folder)), refusal);
  }
  write("cameras.bin", bytes<uint64_t>(2) + good + camera(2, 17, 960, {960, 480}));
  EXPECT_EQ(read_colmap_cameras(folder)->back().params, (std::vector<double>{960, 480}));
  EXPECT_EQ(failure(require_single_shared_camera(folder)),
            "高清补拍要求原项目只使用一台共享相机，当前模型包含 2 台相机");

  ASSERT_TRUE(platform::remove_file(folder / "cameras.bin"));
  const std::pair<std::string_view, std::string_view> text[] = {
      {"# nothing\n \n", "Invalid COLMAP camera count"},
      {"1 PINHOLE 640 480", "COLMAP cameras.txt 内容不完整"},
      {"1 pinhole 640 480 500 500 320 240", "原项目使用了暂不支持的相机模型 pinhole"},
      {"1 PINHOLE 640 480 500 500 320", "COLMAP cameras.txt 的 PINHOLE 相机参数数量无效"},
      {"1 PINHOLE 640 480 500 500 320 x", "COLMAP 相机参数无效"},
      {"1 PINHOLE 640 480 500 500 320 inf", "Invalid COLMAP camera data"},
      {"-7 PINHOLE 640 480 500 500 320 240", "COLMAP 相机 ID 无效"},
      {"1 PINHOLE 6.4 480 500 500 320 240", "COLMAP 相机宽度无效"},
      {"1 PINHOLE 640 99999999999999999999 500 500 320 240", "COLMAP 相机高度无效"},
  };
  for (const auto& [content, refusal] : text) {
    write("cameras.txt", content);
    EXPECT_EQ(failure(read_colmap_cameras(folder)), refusal);
  }
  write("cameras.txt", " # one\r\n\r\n\t+7 PINHOLE 640 480 5e2 500 320 240\r\n");
  EXPECT_EQ(require_single_shared_camera(folder).value(),
            (ColmapCameraRecord{7, ColmapCameraModel::kPinhole, 640, 480, {500, 500, 320, 240}}));
  ASSERT_TRUE(platform::remove_file(folder / "cameras.txt"));
  EXPECT_TRUE(read_colmap_cameras(folder).error().is_not_found());
}

TEST_F(ColmapReaderTest, RefusesImages) {
  const std::string pose(56, '\0');
  const auto image = [&](std::string_view name, uint64_t points = 0) {
    return bytes(1) + pose + bytes(1) + std::string(name) + '\0' + bytes(points);
  };
  const std::string point(24, '\0');
  const struct {
    uint64_t count;
    std::string records;
    std::string_view refusal;
  } cases[] = {
      {uint64_t{1} << 60, image("a"), kEndedEarly},
      {2, image("a") + image("b").substr(0, 73), kEndedEarly},
      {1, image("a", 2) + point, kEndedEarly},
      {1, image("a", ~uint64_t{0}) + point, kEndedEarly},
      {1, image(std::string(32769, 'a')), "COLMAP 图像名称异常过长"},
      {1, image("\xFF"), "COLMAP 图像名称不是有效 UTF-8"},
      {1, image(std::string(32768, 'a')), "no failure"},
      {2, image("a", 1) + point + image(""), "no failure"},
      {0, "", "no failure"},
  };
  for (const auto& [count, records, refusal] : cases) {
    write("images.bin", bytes(count) + records);
    EXPECT_EQ(failure(read_colmap_images(folder)), refusal);
    EXPECT_EQ(failure(read_with_observations()), refusal);
  }
  write("images.bin", bytes<uint64_t>(1) + image("a") + "x");
  EXPECT_EQ(failure(read_with_observations()), "images.bin goes on after the last image");

  ASSERT_TRUE(platform::remove_file(folder / "images.bin"));
  const std::string line = "1 1 0 0 0 0 0 0 1 a b.jpg\n";
  constexpr std::string_view kObservations = "invalid observations in images.txt";
  const struct {
    std::string content;
    std::string_view refusal, refusal_with_observations;
  } texts[] = {
      {"1 1 0 0 0 0 0 0 1\n\n", "COLMAP images.txt 内容不完整", "COLMAP images.txt 内容不完整"},
      {"x 1 0 0 0 0 0 0 1 a\n\n", "COLMAP 图像 ID 无效", "COLMAP 图像 ID 无效"},
      {"1 1 0 0 0 0 0 0 -1 a\n\n", "COLMAP 图像相机 ID 无效", "COLMAP 图像相机 ID 无效"},
      {line, "no failure", "images.txt ends before an image's observations"},
      {line + "\n" + line + "1 2 -1 3 4 +5", "no failure", "no failure"},
      {line + "1 2\n", "no failure", kObservations},
      {line + "1 2 -01\n", "no failure", kObservations},
      {line + "# comment\n1 2 -1\n", "no failure", kObservations},
  };
  for (const auto& [content, refusal, refusal_with_observations] : texts) {
    write("images.txt", content);
    EXPECT_EQ(failure(read_colmap_images(folder)), refusal) << content;
    EXPECT_EQ(failure(read_with_observations()), refusal_with_observations) << content;
  }
}

TEST_F(ColmapReaderTest, WholeModelIsRefusedInTheWordsForUsers) {
  ASSERT_TRUE(write_colmap_model_binary(small_scene(), folder));
  write_text_model(small_scene(), folder);
  for (const char* name : {"images.bin", "points3D.bin", "images.txt", "points3D.txt"}) {
    const std::string good = content(name);
    const ModelForm form = Path(name).extension() == ".bin" ? ModelForm::kBinary : ModelForm::kText;
    write(name, good + "x");
    EXPECT_EQ(failure(read_colmap_sparse_model(folder, form)), kMismatch) << name;
    write(name, good);
    EXPECT_EQ(failure(read_colmap_sparse_model(folder, form)), "no failure") << name;
  }
  ASSERT_TRUE(platform::remove_file(folder / "points3D.txt"));
  EXPECT_TRUE(read_colmap_sparse_model(folder, ModelForm::kText).error().is_not_found());
}

TEST_F(ColmapReaderTest, RefusesPoints) {
  const auto read = [&] {
    return for_each_colmap_point(folder, [](ColmapPoint3D&) { return Result<>(); });
  };
  const std::string head(43, '\0'), seen(8, '\0');
  const struct {
    uint64_t count;
    std::string records;
    std::string_view refusal;
  } cases[] = {
      {uint64_t{1} << 60, head, kEndedEarly},
      {1, head + bytes<uint64_t>(2) + seen, kEndedEarly},
      {1, head + bytes(~uint64_t{0}) + seen, kEndedEarly},
      {1, head + bytes<uint64_t>(1) + seen + "x", "points3D.bin goes on after the last point"},
      {2, head + bytes<uint64_t>(1) + seen + head + bytes<uint64_t>(0), "no failure"},
  };
  for (const auto& [count, records, refusal] : cases) {
    write("points3D.bin", bytes(count) + records);
    EXPECT_EQ(failure(read()), refusal);
  }
  ASSERT_TRUE(platform::remove_file(folder / "points3D.bin"));
  for (const char* line : {"1 0 0 0 1 2 3", "1 0 0 0 1 2 3 0 5", "1 0 0 0 256 2 3 0",
                           "1 0 0 0 1 2 3 0 -1 0", "1 0 0 zero 1 2 3 0"}) {
    write("points3D.txt", line);
    EXPECT_EQ(failure(read()), "invalid point in points3D.txt") << line;
  }
}

TEST_F(ColmapReaderTest, GivesPosesOrderedByName) {
  ColmapSparseModel model = small_scene();
  const auto read = [&](const ColmapImage& image) {
    model.images[0] = image;
    EXPECT_TRUE(write_colmap_model_binary(model, folder));
    return read_colmap_image_poses(folder);
  };
  const auto poses = read({.image_id = 9, .name = "right.jpg.png"}).value();
  EXPECT_EQ(poses[0].name, "right.jpg");
  EXPECT_EQ(poses[0].translation, model.images[1].translation);
  EXPECT_EQ(poses[1].image_id, 9u);

  EXPECT_EQ(failure(read({.name = "sub/a.jpg"})), "Invalid panorama image path");
  EXPECT_EQ(failure(read({.name = "sub\\a.jpg"})), "Invalid panorama image path");
  EXPECT_EQ(failure(read({.name = ".."})), "Invalid panorama image path");
  EXPECT_EQ(failure(read({.name = "a", .translation = {0, NAN, 0}})), "Invalid panorama pose");
  EXPECT_EQ(failure(read({.name = std::string(4097, 'a')})), "Invalid image name");
  EXPECT_EQ(failure(read({.name = "\xFF"})), "Non UTF-8 image name");
  ASSERT_TRUE(read({.name = "a"}));
  const std::string whole = content("images.bin");
  write("images.bin", whole + "x");
  EXPECT_TRUE(read_colmap_image_poses(folder));
  write("images.bin", whole.substr(0, whole.size() - 1));
  EXPECT_EQ(failure(read_colmap_image_poses(folder)), "Truncated images.bin");
  const ColmapImage rounded = {.name = "a", .rotation = {1.00001, 0, 0, 0}};
  EXPECT_EQ(failure(read(rounded)), "Invalid panorama pose");

  ASSERT_TRUE(platform::remove_file(folder / "images.bin"));
  write_text_model(model, folder);
  EXPECT_EQ(read_colmap_image_poses(folder)->front().rotation, rounded.rotation);
  const std::pair<const char*, const char*> texts[] = {
      {"1 1 0 0 0 0 0 0 1", "Invalid COLMAP image pose"},
      {"1 one 0 0 0 0 0 0 1 a", "Invalid COLMAP pose"},
      {"1 nan 0 0 0 0 0 0 1 a", "Non-finite COLMAP pose"},
      {"-1 1 0 0 0 0 0 0 1 a", "Invalid image id"},
      {"1 1 0 0 0 0 0 0 x a", "Invalid camera id"},
      {"1 1 0 0 0 0 0 0 1 a/b", "Invalid panorama image path"}};
  for (const auto& [line, refusal] : texts) {
    write("images.txt", line);
    EXPECT_EQ(failure(read_colmap_image_poses(folder)), refusal) << line;
  }
}

TEST(ColmapCamera, IsPlausibleWithinLimits) {
  using enum ColmapCameraModel;
  const std::pair<ColmapCameraRecord, bool> cases[] = {
      {{1, kSimpleRadial, 640, 480, {64, 0, 480, -1}}, true},
      {{1, kSimpleRadial, 640, 480, {63.9, 320, 240, 0}}, false},
      {{1, kSimpleRadial, 640, 480, {6401, 320, 240, 0}}, false},
      {{1, kSimpleRadial, 640, 480, {640, 640.5, 240, 0}}, false},
      {{1, kSimpleRadial, 640, 480, {640, 320, -0.5, 0}}, false},
      {{1, kSimpleRadial, 640, 480, {640, 320, 240, 1.01}}, false},
      {{1, kPinhole, 640, 480, {640, 10, 320, 240}}, false},
      {{1, kPinhole, 640, 480, {640, NAN, 320, 240}}, false},
      {{1, kOpenCvFisheye, 640, 480, {1, 1, 1, 1, 9, 9, 9, 9}}, true},
  };
  for (const auto& [camera, plausible] : cases)
    EXPECT_EQ(camera_is_plausible(camera), plausible) << fmt::format("{}", camera.params[0]);
}

}  // namespace
}  // namespace torvane::reconstruction
