#include "reconstruction/splats/edited_file.h"

#include <gmock/gmock.h>

#include <random>

#include "reconstruction/splats/test_model.h"

namespace torvane::reconstruction {
namespace {

using testing::EndsWith;

GaussianCrop sphere(Point center, double radius, bool inverted = false) {
  return {SphereCrop{.center = center, .radius = radius, .inverted = inverted}};
}
GaussianCrop box(Point center, Point size, bool inverted = false) {
  return {BoxCrop{.center = center, .size = size, .inverted = inverted}};
}

class EditedModel : public SplatTest {
 protected:
  // The x of the splats that are left.
  std::vector<float> left(const Path& source, const ModelEdits& edits) {
    const auto written = write_edited_model(source, folder / "edited.ply", edits);
    if (!written) return {};
    const std::string text = platform::read_file(written->path).value();
    std::vector<float> result;
    for (uint64_t i = 0; i < written->splat_count; ++i) result.push_back(value_in(text, i, "x"));
    return result;
  }
  std::vector<std::string> names() { return platform::list_folder(folder).value(); }
};

TEST_F(EditedModel, CropsWhatTheViewerShows) {
  const Path source = write("a.ply", TestModel().add({{"x", 1}}).add({{"x", 5}}).text());
  const std::vector<float> first = {1}, second = {5}, both = {1, 5};
  const double nan = std::numeric_limits<double>::quiet_NaN();
  const std::pair<ModelEdits, std::vector<float>> cases[] = {
      {{}, both},
      {{.crop = sphere({-1, 0, 0}, 0.5)}, first},
      {{.crop = sphere({1, 0, 0}, 0.5)}, {}},
      {{.crop = sphere({1, 0, 0}, 0.5, true)}, both},
      {{.crop = sphere({-1, 0, 0}, 0.5, true)}, second},
      {{.crop = sphere({-1, 0, 0}, 4)}, both},  // on the surface
      {{.crop = box({-4, 1, 1}, {2, 2, 2})}, second},
      {{.crop = box({-4, 1, 1}, {2, 1.9, 2})}, {}},
      {{.crop = sphere({0, 0, 0}, nan)}, {}},
      {{.deleted = "\x01"}, second},
      {{.crop = sphere({-1, 0, 0}, 0.5), .deleted = "\x01"}, {}},
  };
  for (const auto& [edits, expected] : cases) EXPECT_EQ(left(source, edits), expected);
  // The placement comes first: the splat at 5 is now seen at -2.5.
  EXPECT_EQ(left(source, {.transform = {.scale = 0.5}, .crop = sphere({-2.5, 0, 0}, 0.1)}),
            std::vector<float>{2.5});
}

TEST_F(EditedModel, KeepsTheOldFileUntilTheNewOneIsWhole) {
  const Path source = write("a.ply", TestModel().add({}).add({}).text());
  const Path target = write("b.ply", "old");
  const CancelToken cancelled;
  cancelled.cancel();
  EXPECT_EQ(write_edited_model(source, target, {.deleted = "\x03"}).error().detail(),
            "当前裁切和删除状态没有保留任何 Gaussian，无法导出")
      << "nothing is wrong with the file";
  EXPECT_THAT(write_edited_model(source, target, {.deleted = "ab"}).error().detail(),
              EndsWith("Gaussian 删除位图与源 PLY 数量不一致"));
  EXPECT_TRUE(write_edited_model(source, target, {}, cancelled).error().is_cancelled());
  // Cancelled when nearly all is done.
  const CancelToken late;
  const auto cancel_late = [&](uint64_t done, uint64_t total) {
    if (done == total) late.cancel();
  };
  EXPECT_TRUE(write_edited_model(source, target, {}, late, cancel_late).error().is_cancelled());
  EXPECT_FALSE(write_edited_model(write("c.ply", TestModel().add({}).text() + "x"), folder, {}));
  EXPECT_EQ(platform::read_file(target), "old");
  EXPECT_THAT(names(), testing::ElementsAre("a.ply", "b.ply", "c.ply"));

  const auto written = write_edited_model(source, source, {.deleted = "\x02"}).value();
  EXPECT_EQ(platform::read_file(source), TestModel().add({}).text());
  EXPECT_EQ(written.file_size, TestModel().add({}).text().size());
}

TEST_F(EditedModel, RemovesWhatAKilledProgramHasLeft) {
  const Path source = write("a.ply", TestModel().add({}).text());
  write(".edit-new.ply.tmp", "");
  const Path old = write(".edit-old.ply.tmp", "");
  std::filesystem::last_write_time(
      old, std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
  ASSERT_TRUE(write_edited_model(source, source, {}));
  EXPECT_THAT(names(), testing::ElementsAre(".edit-new.ply.tmp", "a.ply"));
}

TEST_F(EditedModel, RefusesATruncatedSource) {
  const std::string text = TestModel().add({}).add({}).text();
  const Path source = write("a.ply", text.substr(0, text.size() - 1));
  EXPECT_THAT(ExportView::open(source, {}).error().detail(), EndsWith("PLY 数据不完整"));
}

// Also where the others are turned, which one at infinity can't be.
TEST_F(EditedModel, SplatsAtInfinityAreLeftOut) {
  constexpr float kFar = std::numeric_limits<float>::infinity();
  const Path source =
      write("a.ply", TestModel().add({{"x", 1}}).add({{"y", -kFar}}).add({{"z", NAN}}).text());
  for (const Point turn : {Point{}, Point{0, 90, 0}}) {
    const auto written = write_edited_model(
        source, folder / "b.ply", {.transform = {.rotation = {turn[0], turn[1], turn[2]}}});
    ASSERT_TRUE(written) << written.error().text();
    EXPECT_EQ(written->splat_count, 1u);
  }
}

// Every way to read an edited model gives what a plain loop over the splats gives.
TEST_F(EditedModel, AllWaysOfReadingAgree) {
  std::mt19937 random(1);
  TestModel model(9), expected(9);
  std::string deleted;
  for (int i = 0; i < 30000; ++i) {
    if (i % 8 == 0) deleted.push_back('\0');
    // Long runs, short runs and long gaps.
    const bool drop = i < 10000 ? i % 1000 == 0 : i < 20000 ? random() % 2 : i % 777 != 0;
    const std::map<std::string, float> splat = {{"x", i}, {"f_rest_8", i}};
    model.add(splat);
    if (drop)
      deleted[i / 8] |= 1 << i % 8;
    else
      expected.add(splat);
  }
  const Path source = write("a.ply", model.text() + "trailing");
  const std::string whole = expected.text() + "trailing";
  const ModelEdits edits{.deleted = deleted};

  const auto written = write_edited_model(source, folder / "b.ply", edits).value();
  EXPECT_TRUE(platform::read_file(written.path) == whole);
  EXPECT_EQ(written.splat_count, expected.count);

  const ExportView view = ExportView::open(source, edits).value();
  ASSERT_EQ(view.size(), whole.size());
  std::string joined;
  while (joined.size() < whole.size())
    joined += view.read(joined.size(), 1 + random() % ExportView::kMaximumRead).value();
  EXPECT_TRUE(joined == whole);
  for (int i = 0; i < 200; ++i) {
    const uint64_t offset = random() % whole.size(), length = random() % 2000;
    EXPECT_EQ(view.read(offset, length).value(), whole.substr(offset, length));
  }
  EXPECT_EQ(view.read(whole.size(), 1), "");
  EXPECT_THAT(view.read(whole.size() + 1, 0).error().detail(), EndsWith("导出读取越界"));
  EXPECT_THAT(view.read(0, ExportView::kMaximumRead + 1).error().detail(),
              EndsWith("导出读取越界"));

  write("a.ply", model.text());
  EXPECT_THAT(view.read(0, 1).error().detail(), EndsWith("模型源文件已发生变化，请重新打开预览"));
}

// Half of it would be of the one, half of the other.
TEST_F(EditedModel, IsOfOneSource) {
  const std::string text = TestModel().add({}).text();
  const Path source = write("a.ply", text);
  const ExportView view = ExportView::open(source, {}).value();
  const auto written = view.write_new(folder / "b.ply", {}, [&](uint64_t done, uint64_t total) {
    if (done == total) write("a.ply", text + "another");
  });
  ASSERT_FALSE(written);
  EXPECT_THAT(written.error().detail(), EndsWith("模型源文件已发生变化，请重新打开预览"));
  EXPECT_THAT(names(), testing::ElementsAre("a.ply"));
}

TEST_F(EditedModel, TellsHowFarItIs) {
  TestModel model;
  for (int i = 0; i < 50000; ++i) model.add({{"x", i}});
  const Path source = write("a.ply", model.text());
  std::vector<uint64_t> steps;
  ASSERT_TRUE(write_edited_model(source, folder / "b.ply", {.crop = sphere({0, 0, 0}, 40000)}, {},
                                 [&](uint64_t done, uint64_t total) {
                                   EXPECT_EQ(total, 100000);
                                   steps.push_back(done);
                                 }));
  EXPECT_GT(steps.size(), 4);
  EXPECT_TRUE(std::ranges::is_sorted(steps));
  EXPECT_EQ(steps.back(), 100000);
}

}  // namespace
}  // namespace torvane::reconstruction
