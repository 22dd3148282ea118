#include "trainer/trainer.h"

#include <sys/wait.h>

#include <fstream>

#include "base/numbers.h"
#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/adapter.h"
#include "trainer/loss.h"
#include "trainer/model_files.h"
#include "trainer/photos.h"
#include "trainer/processor.h"
#include "trainer/renderer.h"
#include "trainer/starting_points.h"
#include "trainer/test_scenes.h"

namespace trainer {
namespace {

using namespace std::literals;
using testing::HasSubstr;
using testing::UnorderedElementsAre;
using torvane::shown;

Path new_folder() {
  std::string path = testing::TempDir() + "trainer-test-XXXXXX";
  if (!mkdtemp(path.data())) throw std::runtime_error("no temporary folder");
  return path;
}

// The slope of a function at one of its values.
template <class Function>
double slope(float& value, float step, Function function) {
  const float before = value;
  value = before + step;
  const double above = function();
  value = before - step;
  const double below = function();
  value = before;
  return (above - below) / (2 * step);
}

TEST(Renderer, GradientIsTheSlopeOfThePicture) {
  const Camera camera = camera_of(60, 45);
  Model model = some_splats(12);
  Image weights(60, 45);
  for (int plane = 0; plane < Image::kPlanes; ++plane) {
    for (int y = 0; y < 45; ++y) {
      for (int x = 0; x < 60; ++x) {
        weights.row(plane, y)[x] = std::sin(0.1f * float(x + 2 * plane) + 0.15f * float(y));
      }
    }
  }
  Renderer renderer;
  // Colours depend on the direction too, which the gradient of the mean leaves out.
  for (const int degree : {0, 3}) {
    const auto value = [&] {
      const Image& picture = renderer.render(model, camera, degree);
      double total = 0;
      for (int plane = 0; plane < Image::kPlanes; ++plane) {
        for (int y = 0; y < 45; ++y) {
          for (int x = 0; x < 60; ++x) {
            total += double(weights.row(plane, y)[x]) * double(picture.row(plane, y)[x]);
          }
        }
      }
      return total;
    };
    value();
    Model gradients(model.size());
    renderer.backward(model, weights,
                      [&](uint32_t i, const Splat& gradient, float) { gradients[i] = gradient; });
    // Single values differ a little, because splats end where they are too faint to count.
    struct Kind {
      const char* name;
      int begin, end;
    };
    for (const auto& [name, begin, end] : {Kind{"mean", 0, 3},
                                           {"rotation", 3, 7},
                                           {"scale", 7, 10},
                                           {"opacity", 10, 11},
                                           {"color", 11, 11 + 3 * coefficients(degree)}}) {
      if (degree > 0 && begin == 0) continue;
      double error = 0, size = 0;
      for (size_t i = 0; i < model.size(); ++i) {
        for (int k = begin; k < end; ++k) {
          const double measured = slope(values(model[i])[k], 0.01f, value);
          error += std::pow(measured - double(values(gradients[i])[k]), 2);
          size += measured * measured;
        }
      }
      EXPECT_LT(std::sqrt(error / size), 0.08) << name << " at degree " << degree;
    }
  }
}

// Splats are left out where they can't be seen, which must not show.
TEST(Renderer, DrawsLongThinSplatsWhole) {
  constexpr int kWidth = 203, kHeight = 149;
  const Camera camera = camera_of(kWidth, kHeight);
  Model model = long_splats(300, 6);
  // Those that are no number, or whose size is none, are drawn by nobody.
  constexpr float kInfinity = std::numeric_limits<float>::infinity();
  model.push_back({.rotation = {1}, .scale = {60, 0, 0}, .sh = {1, 1, 1}});
  model.push_back({.rotation = {1}, .scale = {kInfinity, 0, 0}, .sh = {1, 1, 1}});
  model.push_back({.rotation = {}, .scale = {-2, -2, -2}, .sh = {1, 1, 1}});

  std::vector<Footprint> seen;
  for (const Splat& splat : std::span(model).first(300)) {
    if (Footprint f; project(splat, camera, 0, f)) seen.push_back(f);
  }
  std::ranges::sort(seen, {}, &Footprint::depth);
  Renderer renderer;
  const Image& picture = renderer.render(model, camera, 0);
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      float light = 1, red = 0;
      for (const Footprint& f : seen) {
        const float dx = float(x) + 0.5f - f.x, dy = float(y) + 0.5f - f.y;
        const float alpha = std::exp2(f.xx * dx * dx + f.peak + dy * (f.xy * dx + dy * f.yy));
        if (alpha < kLeastAlpha) continue;
        red += light * alpha * f.color[0];
        light *= 1 - alpha;
      }
      // Where one ends is open to rounding.
      ASSERT_NEAR(picture.row(0, y)[x], red, 0.008) << x << ", " << y;
      ASSERT_NEAR(picture.row(3, y)[x], light, 0.008) << x << ", " << y;
    }
  }
}

TEST(Renderer, PullIsTheSlopeForAWayAcrossThePicture) {
  Camera camera = camera_of(60, 45);
  const Model model = {
      {.rotation = {1, 0, 0, 0}, .scale = {-2, -1.5f, -2}, .opacity = 3, .sh = {1, 1, 1}}};
  Image weights(60, 45);
  for (int y = 0; y < 45; ++y) {
    for (int x = 0; x < 60; ++x) weights.row(0, y)[x] = 0.01f * float(x + 2 * y);
  }
  Renderer renderer;
  const auto value = [&] {
    const Image& picture = renderer.render(model, camera, 0);
    double total = 0;
    for (int y = 0; y < 45; ++y) {
      for (int x = 0; x < 60; ++x) {
        total += double(weights.row(0, y)[x]) * double(picture.row(0, y)[x]);
      }
    }
    return total;
  };
  const double across = 60 * slope(camera.cx, 1, value);
  const double down = 45 * slope(camera.cy, 1, value);
  value();
  float pull = 0;
  renderer.backward(model, weights,
                    [&](uint32_t, const Splat&, float strength) { pull = strength; });
  EXPECT_GT(std::abs(across), 1);
  // The slopes also see the faint rim, where the splat ends.
  EXPECT_NEAR(double(pull) / (3 * std::hypot(across, down)), 1, 0.05);
}

TEST(Loss, GradientIsTheSlopeOfTheLoss) {
  Renderer renderer;
  const Camera camera = camera_of(37, 61);
  Image image = renderer.render(some_splats(30), camera, 0);
  Picture photo = photo_of(renderer.render(some_splats(40), camera, 0));
  for (const auto plane : {Picture::kAlpha, Picture::kWeight}) {
    for (size_t i = 0; i < 37 * 61; ++i) photo.planes[plane].push_back(uint8_t(i * 13 % 256));
  }
  Image gradient, ignored;
  const auto loss = [&](Image& slopes) {
    Gains gains = {0.8f, 1, 1.2f};
    return compare(image, photo, gains, slopes);
  };
  loss(gradient);
  for (int plane = 0; plane < Image::kPlanes; ++plane) {
    for (const auto& [x, y] : {std::pair(0, 0), {17, 30}, {36, 48}, {20, 47}, {36, 60}}) {
      const double measured = slope(image.row(plane, y)[x], 0.01f, [&] { return loss(ignored); });
      EXPECT_NEAR(gradient.row(plane, y)[x], measured, 2e-5) << plane << ": " << x << ", " << y;
    }
  }
}

TEST(Loss, GainsComeToWhereItIsLeast) {
  Renderer renderer;
  const Camera camera = camera_of(61, 37);
  const Image image = renderer.render(some_splats(30), camera, 0);
  Picture photo = photo_of(renderer.render(some_splats(33), camera, 0));
  for (uint8_t& value : photo.planes[Picture::kRed]) value /= 3;
  for (size_t i = 0; i < 61 * 37; ++i) photo.planes[Picture::kWeight].push_back(i % 5 ? 255 : 0);
  Gains gains = {1, 1, 1};
  Image ignored;
  for (int i = 0; i < 50; ++i) {
    Gains best = gains;
    compare(image, photo, best, ignored);
    for (size_t c = 0; c < 3; ++c) gains[c] *= std::pow(best[c] / gains[c], 0.2f);
  }
  const auto loss = [&](size_t channel, float factor) {
    Gains other = gains;
    other[channel] *= factor;
    return compare(image, photo, other, ignored);
  };
  for (size_t c = 0; c < 3; ++c) {
    EXPECT_LT(loss(c, 1), loss(c, 0.98f)) << c;
    EXPECT_LT(loss(c, 1), loss(c, 1.02f)) << c;
  }
  EXPECT_NEAR(gains[0] / gains[1], 0.33, 0.05);
}

// Keeps the numbers of splats in their places; a half has its whole's number.
struct Places : Backend {
  std::vector<uint32_t> splats;
  std::vector<float> strengths;

  Result<float> step(const Step&) override { return 0; }
  Result<std::vector<float>> pulls() override { return strengths; }
  Result<Model> model() override { return Model(); }
  Result<> refine(const Refinement& refinement) override {
    splats.resize(std::max(splats.size(), refinement.count));
    for (const auto& ways : {refinement.divided, refinement.moved}) {
      for (const auto [from, to] : ways) splats[to] = splats[from];
    }
    splats.resize(refinement.count);
    return {};
  }
};

TEST(Trainer, RefinementLosesNoSplatButThoseThatNobodySees) {
  constexpr uint32_t kCount = 100;
  for (const uint32_t removed : {0, 3, 40, 100}) {
    for (const uint32_t pulled : {0, 10, 35}) {
      auto places = std::make_unique<Places>();
      Places& result = *places;
      for (uint32_t i = 0; i < kCount; ++i) {
        // Removed ones stand everywhere, at the end too.
        const uint32_t order = i * 37 % kCount;
        result.splats.push_back(i);
        result.strengths.push_back(order < removed ? -1 : order < removed + pulled ? 1.f : 0.f);
      }
      const std::vector<float> strengths = result.strengths;
      Options options;
      options.growth_stop = 1, options.growth_share = 1, options.max_splats = 90;
      Trainer trainer(options, {.splats = Model(kCount)}, 1, std::move(places));
      ASSERT_TRUE(trainer.refine());
      std::vector<uint32_t> copies(kCount);
      for (const uint32_t splat : result.splats) ++copies[splat];
      uint32_t halves = 0;
      for (uint32_t i = 0; i < kCount; ++i) {
        if (copies[i] == 2 && strengths[i] > 0)
          ++halves;
        else
          ASSERT_EQ(copies[i], strengths[i] < 0 ? 0 : 1) << removed << ", " << pulled;
      }
      const uint32_t kept = kCount - removed;
      EXPECT_EQ(halves, std::min({pulled, kept, 90 - std::min(90u, kept)}));
      EXPECT_EQ(trainer.splats(), result.splats.size());
    }
  }
}

TEST(Trainer, WhatIsNewInAFinishedModelGrowsFirst) {
  auto places = std::make_unique<Places>();
  Places& result = *places;
  result.splats = {0, 1, 2, 3};
  StoredModel first{.splats = Model(4), .trained = true};
  first.splats[0].scale[0] = first.splats[2].scale[1] = 1;
  Options options;
  options.growth_stop = options.total_steps = 2, options.growth_share = 1, options.max_splats = 99;
  Trainer trainer(options, first, 1, std::move(places));
  const auto refine = [&] {
    result.strengths.assign(result.splats.size(), 1);
    EXPECT_TRUE(trainer.refine());
    return result.splats;
  };
  EXPECT_THAT(refine(), UnorderedElementsAre(0, 1, 2, 3, 1, 3));
  EXPECT_THAT(refine(), UnorderedElementsAre(0, 1, 2, 3, 1, 3, 1, 3, 1, 3));
  ASSERT_TRUE(trainer.step({}, {}, 0));  // half of the training
  EXPECT_EQ(refine().size(), 20u);
}

// Leaves in the wind: some photos are never fitted well. All have the same exposure, so the model
// must be as bright from there as from elsewhere, however long it is trained.
TEST(Trainer, KeepsItsColorsFromAllSides) {
  constexpr size_t kViews = 6;
  const Model scene = some_splats(150, 0.6f);
  Renderer renderer;
  std::mt19937 random(1);
  std::vector<Camera> cameras;
  std::vector<Picture> photos;
  for (size_t i = 0; i < kViews; ++i) {
    const float angle = float(i), c = std::cos(angle), s = std::sin(angle);
    cameras.push_back(camera_of(48, 36));
    cameras.back().rotation = {c, 0, s, 0, 1, 0, -s, 0, c};
    cameras.back().position = {3 * s, 0, -3 * c};
    Model moved = scene;
    for (Splat& splat : moved) {
      for (float& v : splat.mean)
        v += i % 2 == 0 ? 0 : std::uniform_real_distribution<float>(-0.2f, 0.2f)(random);
    }
    photos.push_back(photo_of(renderer.render(moved, cameras.back(), 0)));
  }
  Options options;
  options.total_steps = 2000;
  Trainer trainer(options, {.splats = scene}, 3, std::make_unique<Processor>(scene, kViews));
  for (size_t i = 0; i < options.total_steps; ++i)
    ASSERT_TRUE(trainer.step(cameras[i % kViews], photos[i % kViews], i % kViews));
  const Model model = *trainer.model();
  for (size_t i = 0; i < kViews; ++i) {
    const Image& image = renderer.render(model, cameras[i], trainer.degree());
    for (int c = 0; c < 3; ++c) {
      double ours = 0, theirs = 0;
      for (int y = 0; y < 36; ++y) {
        for (int x = 0; x < 48; ++x)
          ours += 255 * image.row(c, y)[x], theirs += photos[i].row(Picture::Plane(c), y)[x];
      }
      EXPECT_NEAR(ours / theirs, 1, 0.07) << "photo " << i << ", channel " << c;
    }
  }
}

// A folder of photos around some splats, as the trainer is given it.
class TrainingTest : public testing::Test {
 protected:
  static constexpr int kWidth = 64, kHeight = 48, kViews = 9;

  TrainingTest() {
    std::filesystem::create_directories(folder_ / "sparse" / "0");
    std::filesystem::create_directories(folder_ / "images");
    write_camera(1, {kWidth, kWidth, kWidth / 2, kHeight / 2});
    Renderer renderer;
    std::string images = bytes(uint64_t(kViews));
    for (int i = 0; i < kViews; ++i) {
      const double angle = 0.1 * (i - kViews / 2);
      const std::array<double, 7> pose = {std::cos(angle / 2), 0, std::sin(angle / 2), 0, 0, 0, 3};
      const std::string name = fmt::format("{}.png", i);
      images += bytes(uint32_t(i + 1)) + bytes(pose) + bytes(uint32_t(1)) + name + '\0' +
                bytes(uint64_t(0));
      Camera camera = camera_of(kWidth, kHeight);
      const float c = float(std::cos(angle)), s = float(std::sin(angle));
      camera.rotation = {c, 0, s, 0, 1, 0, -s, 0, c};
      write_photo(folder_ / "images" / name, renderer.render(scene_, camera, 0));
    }
    write("images.bin", images);
    std::string points = bytes(uint64_t(scene_.size()));
    for (const Splat& splat : scene_) {
      const std::array<double, 3> position = {splat.mean[0], splat.mean[1], splat.mean[2]};
      points += bytes(uint64_t(1)) + bytes(position) + "gray"s.substr(0, 3) + bytes(0.5) +
                bytes(uint64_t(0));
    }
    write("points3D.bin", points);
  }
  ~TrainingTest() override { std::filesystem::remove_all(folder_); }

  template <class T>
  static std::string bytes(const T& value) {
    return std::string(reinterpret_cast<const char*>(&value), sizeof value);
  }
  void write(const std::string& name, const std::string& content) const {
    std::ofstream(folder_ / "sparse" / "0" / name, std::ios::binary) << content;
  }
  void write_camera(int32_t model, const std::vector<double>& lens, uint64_t width = kWidth,
                    uint64_t height = kHeight) const {
    std::string parameters;
    for (const double value : lens) parameters += bytes(value);
    write("cameras.bin", bytes(uint64_t(1)) + bytes(uint32_t(1)) + bytes(model) + bytes(width) +
                             bytes(height) + parameters);
  }
  static void write_photo(const Path& path, const Image& image) {
    const Picture photo = photo_of(image);
    Pixels pixels{photo.width, photo.height, false, {}};
    for (size_t i = 0; i < photo.planes[0].size(); ++i) {
      for (size_t c = 0; c < 3; ++c) pixels.values.push_back(photo.planes[c][i]);
      pixels.values.push_back(255);
    }
    ASSERT_TRUE(kit::write_png(path, pixels));
  }

  struct Output {
    int status;
    std::string text;
  };
  // The program as the library calls it: the folder comes last, exports go beside it.
  Output run(const std::string& options) const {
    const std::string command = fmt::format(
        "'{}' --export-path '{}/out' --export-name "
        "final.ply.tmp {} '{}' 2>&1",
        BRUSH_APP, shown(folder_), options, shown(folder_));
    std::FILE* pipe = popen(command.c_str(), "r");
    Output output;
    for (int c; (c = std::fgetc(pipe)) != EOF;) output.text += char(c);
    const int status = pclose(pipe);
    output.status = WIFEXITED(status) ? WEXITSTATUS(status) : -1;
    return output;
  }

  Path folder_ = new_folder();
  const Model scene_ = some_splats(60);
};

TEST_F(TrainingTest, LearnsViewsThatItHasNotSeen) {
  const Output output =
      run("--total-train-iters 400 --refine-every 100 --max-splats 100 --export-every 400 "
          "--eval-split-every 4 --eval-every 50");
  ASSERT_EQ(output.status, 0) << output.text;
  std::vector<double> psnr;
  size_t at = 0;
  while ((at = output.text.find("PSNR ", at)) != output.text.npos) {
    psnr.push_back(std::stod(output.text.substr(at += 5)));
  }
  ASSERT_EQ(psnr.size(), 8u) << output.text;
  EXPECT_GT(psnr.back(), psnr.front() + 3);
  EXPECT_GT(psnr.back(), 25);
  for (const char* line :
       {"\nTrains on ", "\nLoading dataset\n", "\nInitial splat initialization started\n",
        "s: 100 splats\n", "\nTraining progress: iteration=400 total=400 lod=0 ",
        "\nRefine iter 400, ", "\nExport succeeded", "\nTraining loop completed\n",
        "\nDone training!\n"}) {
    EXPECT_THAT(output.text, HasSubstr(line));
  }

  const auto model = read_model(folder_ / "out" / "final.ply.tmp");
  ASSERT_TRUE(model) << model.error().text();
  EXPECT_EQ(model->degree, 3);
  EXPECT_GE(model->splats.size(), 50u);
  EXPECT_LE(model->splats.size(), 100u);
  // A model that was written is one to start from.
  std::filesystem::rename(folder_ / "out" / "final.ply.tmp", folder_ / "init.ply");
  const Output again = run("--total-train-iters 1 --eval-split-every 4 --sh-degree 3");
  EXPECT_THAT(again.text, HasSubstr("Loading initial splats\n"));
  at = again.text.find("PSNR ");
  ASSERT_NE(at, again.text.npos) << again.text;
  EXPECT_NEAR(std::stod(again.text.substr(at + 5)), psnr.back(), 0.5);
}

// Behind the splats stands a wall on which COLMAP finds nothing.
TEST_F(TrainingTest, BeginsOnPlainWallsToo) {
  constexpr float kWall = 2;
  const auto dataset = read_dataset(folder_);
  ASSERT_TRUE(dataset);
  Renderer renderer;
  for (const View& view : dataset->views) {
    const Camera& camera = view.camera;
    const auto& r = camera.rotation;
    Image image = renderer.render(some_splats(60, 0.2f), camera, 0);
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        const float right = (float(x) + 0.5f - camera.cx) / camera.fx;
        const float down = (float(y) + 0.5f - camera.cy) / camera.fy;
        const auto way = [&](size_t i) { return r[i] * right + r[3 + i] * down + r[6 + i]; };
        const float depth = (kWall - camera.position[2]) / way(2);
        for (int c = 0; c < 3; ++c) {
          const float place = camera.position[0] + depth * way(0) + depth * way(1) + float(c);
          image.row(c, y)[x] += image.row(3, y)[x] * (0.5f + 0.2f * std::sin(place));
        }
      }
    }
    write_photo(view.photo, image);
  }
  const auto photos = Photos::open(dataset->views, kWidth, Alpha::kMasked, 1 << 30, 1);
  ASSERT_TRUE(photos);
  const auto points = fill_gaps(dataset->points, *photos);
  ASSERT_TRUE(points);
  const auto added = std::span(*points).subspan(dataset->points.size());
  size_t on_wall = 0, in_air = 0, in_the_way = 0;
  for (const Point& point : added) {
    const auto [x, y, z] = std::to_array(point.position);
    on_wall += std::abs(z - kWall) < 0.5f;
    in_air += z < 1;
    for (const View& view : dataset->views) {
      const auto& at = view.camera.position;
      in_the_way += std::hypot(x - at[0], y - at[1], z - at[2]) < 1;
    }
  }
  EXPECT_GT(added.size(), 300u);
  EXPECT_GT(on_wall, added.size() / 2);
  EXPECT_LT(in_air, added.size() / 8);
  EXPECT_EQ(in_the_way, 0u) << "where the cameras were";

  const std::vector<Point> few(dataset->points.begin(), dataset->points.begin() + 9);
  EXPECT_EQ(fill_gaps(few, *photos)->size(), 9u) << "too few to know a depth by";

  for (const View& view : dataset->views) {
    Pixels nothing{kWidth, kHeight, true, std::vector<uint8_t>(kWidth * kHeight * 4)};
    ASSERT_TRUE(kit::write_png(view.photo, nothing));
  }
  for (const Alpha alpha : {Alpha::kMasked, Alpha::kTransparent}) {
    const auto empty = Photos::open(dataset->views, kWidth, alpha, 1 << 30, 1);
    EXPECT_EQ(fill_gaps(dataset->points, *empty)->size(), dataset->points.size());
  }
}

double mean_difference(const Picture& a, const Picture& b) {
  double total = 0;
  for (size_t plane = 0; plane < 3; ++plane) {
    EXPECT_EQ(a.planes[plane].size(), b.planes[plane].size());
    for (size_t i = 0; i < a.planes[plane].size(); ++i)
      total += std::abs(a.planes[plane][i] - b.planes[plane][i]);
  }
  return total / double(3 * a.planes[0].size());
}

// A photo of 12 million pixels has 45 MB as it is used, and may lie in memory packed.
TEST_F(TrainingTest, SeesTheSamePhotosHoweverLittleMemoryThereIs) {
  std::vector<View> views = read_dataset(folder_)->views;
  Pixels pixels = *kit::read_pixels(views[0].photo);
  for (size_t i = 0; i < pixels.values.size(); i += 4) pixels.values[i + 3] = uint8_t(i / 97);
  ASSERT_TRUE(kit::write_png(views[0].photo, pixels));
  // Room for all, for all when they are packed, for some, for none.
  constexpr uint64_t kEach = kWidth * kHeight * 15 / 4;
  const auto whole = Photos::open(views, kWidth, Alpha::kTransparent, 1 << 30, 1);
  for (const uint64_t memory : {kViews * kEach / 2, kViews * kEach / 10, uint64_t(1)}) {
    auto photos = Photos::open(views, kWidth, Alpha::kTransparent, memory, 1);
    ASSERT_TRUE(photos);
    std::vector<size_t> seen(kViews);
    for (int i = 0; i < 2 * kViews; ++i) {
      const auto photo = *photos->next();
      const auto expected = *whole->find(photo->index);
      ++seen[photo->index];
      EXPECT_LT(mean_difference(photo->full.picture, expected->full.picture), 1.5) << memory;
      EXPECT_LT(mean_difference(photo->half.picture, expected->half.picture), 1.5) << memory;
      EXPECT_EQ(photo->full.picture.planes[Picture::kAlpha],
                expected->full.picture.planes[Picture::kAlpha]);
    }
    EXPECT_THAT(seen, testing::Each(2));
  }
}

// JPEGs are read no larger than needed. What comes of them is what the whole photo gives.
TEST_F(TrainingTest, ReadsLargePhotosAtAReducedSize) {
  View view = read_dataset(folder_)->views[0];
  Pixels large{4 * kWidth, 4 * kHeight, false, {}};
  for (int y = 0; y < large.height; ++y) {
    for (int x = 0; x < large.width; ++x) {
      for (const double wave : {std::sin(0.05 * x), std::cos(0.04 * y), std::sin(0.03 * (x + y))})
        large.values.push_back(uint8_t(128 + 100 * wave));
      large.values.push_back(255);
    }
  }
  ASSERT_TRUE(kit::write_png(view.photo, large));
  const Camera camera = training_camera(view, kWidth);
  const Picture expected = *read_picture(view, camera, Alpha::kMasked);

  view.photo.replace_extension(".jpg");
  const auto packed = kit::pack(large);
  ASSERT_TRUE(packed);
  std::ofstream(view.photo, std::ios::binary)
      .write(reinterpret_cast<const char*>(packed->data()), std::streamsize(packed->size()));
  for (const auto& [needed, width] :
       {std::pair(8, 4), {4, 4}, {3, 4}, {2, 2}, {1, 1}}) {  // in widths of the camera
    const auto pixels = kit::read_pixels(view.photo, {needed * kWidth, 1});
    ASSERT_TRUE(pixels);
    EXPECT_EQ(pixels->width, width * kWidth) << needed;
  }
  EXPECT_LT(mean_difference(*read_picture(view, camera, Alpha::kMasked), expected), 1.5);
}

TEST_F(TrainingTest, EvensOutThePhotosExposures) {
  for (int i = 0; i < kViews; ++i) {
    const Path path = folder_ / "images" / fmt::format("{}.png", i);
    Pixels pixels = *kit::read_pixels(path);
    const int percent = i % 2 == 0 ? 60 : 100;
    for (size_t p = 0; p < pixels.values.size(); ++p)
      if (p % 4 != 3) pixels.values[p] = uint8_t(pixels.values[p] * percent / 100);
    ASSERT_TRUE(kit::write_png(path, pixels));
  }
  const Output output =
      run("--total-train-iters 400 --max-splats 100 --eval-split-every 4 --eval-every 400");
  const size_t at = output.text.find("PSNR ");
  ASSERT_NE(at, output.text.npos) << output.text;
  EXPECT_GT(std::stod(output.text.substr(at + 5)), 42);  // 40 without it
}

TEST_F(TrainingTest, SaysWhatIsWrongWithADataset) {
  const auto shorten = [&](const char* name, uint64_t size) {
    std::filesystem::resize_file(folder_ / "sparse" / "0" / name, size);
  };
  struct Case {
    const char* text;
    std::function<void()> damage;
  };
  // Each damage comes on top of the ones before it.
  const Case cases[] = {
      {"init.ply: not a binary Gaussian PLY file",
       [&] { std::ofstream(folder_ / "init.ply") << "ply\nformat ascii 1.0\nend_header\n"; }},
      {"no points",
       [&] {
         std::filesystem::remove(folder_ / "init.ply");
         write("points3D.bin", bytes(uint64_t(0)));
       }},
      {"3.png", [&] { std::filesystem::resize_file(folder_ / "images" / "3.png", 100); }},
      {"points3D.bin: unexpected end of file",
       [&] { write("points3D.bin", bytes(~uint64_t(0)) + "abc"); }},
      {"5.png: no such file", [&] { std::filesystem::remove(folder_ / "images" / "5.png"); }},
      {"images.bin: unexpected end of file", [&] { shorten("images.bin", 200); }},
      {"no images", [&] { write("images.bin", bytes(uint64_t(0))); }},
      {"camera model 17 is not supported",
       [&] {
         write_camera(17, {kWidth, kHeight, 0, 0});
       }},
      {"cameras.bin: unexpected end of file", [&] { shorten("cameras.bin", 20); }},
      {"cameras.bin", [&] { std::filesystem::remove(folder_ / "sparse" / "0" / "cameras.bin"); }},
  };
  for (const Case& c : cases) {
    c.damage();
    const Output output = run("--total-train-iters 10");
    EXPECT_EQ(output.status, 1) << c.text;
    EXPECT_THAT(output.text, HasSubstr("Failed to load dataset: "));
    EXPECT_THAT(output.text, HasSubstr(c.text));
  }
}

TEST_F(TrainingTest, EveryLensBendsItsOwnWay) {
  struct Case {
    int32_t model;
    std::vector<double> lens;
    double x, y;  // where the direction 0.5, 0.2 is seen
  };
  for (const auto& [model, lens, x, y] :
       {Case{0, {100, 60, 50}, 110, 70},
        {1, {100, 110, 60, 50}, 110, 72},
        {2, {100, 60, 50, 0.1}, 111.45, 70.58},
        {3, {100, 60, 50, 0.1, 0.2}, 112.291, 70.9164},
        {4, {100, 110, 60, 50, 0.1, 0.2, 0.03, 0.04}, 116.051, 75.1090},
        {6, {100, 110, 60, 50, 0.1, 0.2, 0.03, 0.04, 0.05, 0.06, 0.07, 0.08}, 114.8232, 74.5688}}) {
    write_camera(model, lens, 200, 150);
    const auto dataset = read_dataset(folder_);
    ASSERT_TRUE(dataset) << model;
    double seen_x, seen_y;
    ASSERT_TRUE(dataset->views[0].lens.find(0.5, 0.2, seen_x, seen_y));
    EXPECT_NEAR(seen_x, x, 1e-3) << model;
    EXPECT_NEAR(seen_y, y, 1e-3) << model;
  }
}

TEST_F(TrainingTest, ReportsAnExportThatFails) {
  std::filesystem::create_directories(folder_ / "out" / "final.ply.tmp" / "in the way");
  const Output output = run("--total-train-iters 3 --export-every 3");
  EXPECT_EQ(output.status, 1);
  EXPECT_THAT(output.text, HasSubstr("\nExport at iteration 3 failed: final.ply.tmp: "));
  EXPECT_THAT(output.text, HasSubstr("(os error 21)"));
}

TEST_F(TrainingTest, MasksAndAlphaSayWhatCounts) {
  // The left half of every photo is replaced by red that is not meant to be learnt.
  for (int i = 0; i < kViews; ++i) {
    const Path path = folder_ / "images" / fmt::format("{}.png", i);
    Pixels pixels = *kit::read_pixels(path);
    for (size_t p = 0; p < pixels.values.size(); p += 4) {
      if (p / 4 % kWidth < kWidth / 2) {
        pixels.values[p] = 255, pixels.values[p + 1] = pixels.values[p + 2] = 0;
        pixels.values[p + 3] = 0;
      }
    }
    ASSERT_TRUE(kit::write_png(path, pixels));
  }
  const auto dataset = read_dataset(folder_);
  ASSERT_TRUE(dataset);
  const View& view = dataset->views[4];
  const Camera camera = training_camera(view, 1000);
  const size_t left = 10 * kWidth + 10, right = left + kWidth / 2;

  const Picture masked = *read_picture(view, camera, Alpha::kMasked);
  EXPECT_TRUE(masked.planes[Picture::kAlpha].empty());
  EXPECT_EQ(masked.planes[Picture::kWeight][left], 0);
  EXPECT_EQ(masked.planes[Picture::kWeight][right], 255);

  const Picture transparent = *read_picture(view, camera, Alpha::kTransparent);
  EXPECT_TRUE(transparent.planes[Picture::kWeight].empty());
  EXPECT_EQ(transparent.planes[Picture::kAlpha][left], 0);
  EXPECT_EQ(transparent.planes[Picture::kRed][left], 0);
  EXPECT_EQ(transparent.planes[Picture::kAlpha][right], 255);

  // The program leaves the photo as it saw it beside the model's view.
  for (const auto& [mode, red] : {std::pair{"masked", 255}, {"transparent", 0}}) {
    const Output output = run("--total-train-iters 1 --eval-split-every 4 --eval-save-to-disk "s +
                              "--alpha-mode " + mode);
    const auto seen = kit::read_pixels(folder_ / "out" / "eval_1_4.png");
    ASSERT_TRUE(seen) << output.text;
    EXPECT_EQ(seen->values[4 * (10 * 2 * kWidth + 10)], red) << mode;
  }
}

TEST(Pixels, SixteenBitsBecomeEight) {
  // A PNG file with one pixel, 4040 8080 c0c0.
  constexpr std::string_view kFile =
      "89504e470d0a1a0a0000000d4948445200000001000000011002000000c0e78f9d0000000f49444154789c637070"
      "68683870000008870301b371bdd30000000049454e44ae426082";
  const Path folder = new_folder(), path = folder / "photo.png";
  std::ofstream file(path, std::ios::binary);
  for (size_t i = 0; i < kFile.size(); i += 2)
    file.put(char(torvane::hex_digit(kFile[i]) * 16 + torvane::hex_digit(kFile[i + 1])));
  file.close();
  const auto pixels = kit::read_pixels(path);
  std::filesystem::remove_all(folder);
  ASSERT_TRUE(pixels) << pixels.error().text();
  EXPECT_THAT(pixels->values, testing::ElementsAre(0x40, 0x80, 0xc0, 0xff));
}

// What the program says when it is to train on this adapter.
std::string ask_program(const char* adapter) {
  EXPECT_EQ(setenv("CUBECL_WGPU_DEFAULT_DEVICE", adapter, 1), 0);
  std::FILE* pipe = popen("'" BRUSH_APP "' no-such-folder 2>&1", "r");
  std::string text(10000, 0);
  text.resize(std::fread(text.data(), 1, text.size(), pipe));
  EXPECT_NE(pclose(pipe), 0);
  unsetenv("CUBECL_WGPU_DEFAULT_DEVICE");
  return text;
}

// With a place of its own for what it remembers.
class Program : public testing::Test {
 protected:
  Program() { setenv("XDG_DATA_HOME", folder.c_str(), 1); }
  ~Program() override {
    unsetenv("XDG_DATA_HOME");
    std::filesystem::remove_all(folder);
  }

  const Path folder = new_folder();
  const std::string processor =
      "AdapterInfo . name: \"[^\"]+\", .*device_type: IntegratedGpu, .*}]";
  const std::string software = "AdapterInfo . name: \"llvmpipe[^}]*device_type: Cpu, [^}]*Vulkan }";
  const std::string lists = "No such adapter; available adapters \\[";
};

TEST_F(Program, ListsItsAdapters) {
  EXPECT_THAT(ask_program("DiscreteGpu(4294967295)"), testing::ContainsRegex(lists + processor));
  for (const char* wish : {"Cpu(4294967295)", "Cpu(1)"}) {
    EXPECT_THAT(ask_program(wish), testing::ContainsRegex(lists + software + ", " + processor));
  }
  EXPECT_THAT(ask_program("Cpu(0)"),
              testing::ContainsRegex("Created wgpu compute server on device " + software));
  EXPECT_EQ(std::filesystem::file_size(folder / "Merivon/trusted-graphics-cards.txt"), 65u)
      << "one trial is enough";
}

// What happens on a card whose driver breaks: see broken_driver/.
class BrokenCard : public TrainingTest {
 protected:
  BrokenCard() {
    const Path driver = std::filesystem::canonical("/proc/self/exe").parent_path().parent_path();
    set("VK_LAYER_PATH", driver / "broken_driver");
    set("VK_INSTANCE_LAYERS", "VK_LAYER_broken_driver");
    set("BROKEN_DRIVER", folder_ / "fault");
    set("XDG_DATA_HOME", folder_);
  }
  ~BrokenCard() override {
    for (const char* name : names_) unsetenv(name);
  }
  void set(const char* name, const Path& value) {
    setenv(name, value.c_str(), 1);
    names_.push_back(name);
  }
  void breaks(const char* fault) const { std::ofstream(folder_ / "fault") << fault; }

 private:
  std::vector<const char*> names_;
};

TEST_F(BrokenCard, IsLeftOut) {
  const std::string processor = "adapters \\[AdapterInfo [^}]*IntegratedGpu, number: 0, [^}]*}]";
  breaks("crash");
  EXPECT_THAT(ask_program("Cpu(1)"),
              testing::ContainsRegex("reason: DriverCrashed }\nNo such adapter.*" + processor));
  // One that can't do its work, or is still at it, is tried again the next time.
  for (const auto& [fault, reason] : {std::pair{"late", "DriverFailed"},
                                      {"lost 3", "DriverFailed"},
                                      {"closed", "DriverFailed"},
                                      {"full", "MemoryFull"}}) {
    breaks(fault);
    EXPECT_THAT(ask_program("Cpu(1)"),
                testing::ContainsRegex(fmt::format(
                    "name: \"llvmpipe.*reason: {} }}\nNo such adapter.*{}", reason, processor)));
  }
  std::filesystem::remove(folder_ / "fault");
  EXPECT_THAT(ask_program("Cpu(1)"), HasSubstr("adapters [AdapterInfo { name: \"llvmpipe"));
}

TEST_F(BrokenCard, ThatIsSlowIsTheLastChoice) {
  set("BROKEN_DRIVER_CARD", "1");
  set("CUBECL_WGPU_DEFAULT_DEVICE", "IntegratedGpu(0)");
  Adapters found;
  const auto choices = [&] {
    found = find_adapters(24h);  // however busy this machine is
    std::vector<std::string> kinds;
    for (const Adapter& adapter : found.all) kinds.push_back(adapter.kind);
    return kinds;
  };
  // One that is busy later has still computed right.
  for (const auto& [fault, reason] : {std::pair("slow", "takes [0-9.]+ times as long"),
                                      {"full", "is busy, and was slower"},
                                      {"closed", "is busy, and was slower"}}) {
    breaks(fault);
    EXPECT_THAT(choices(), testing::ElementsAre("IntegratedGpu", "DiscreteGpu")) << fault;
    EXPECT_THAT(found.reason(), testing::ContainsRegex("^Test card "s + reason));
  }
  // It was slow because others used it. Once it was fast, that is known.
  std::filesystem::remove(folder_ / "fault");
  for (int time : {1, 2}) {
    EXPECT_THAT(choices(), testing::ElementsAre("DiscreteGpu", "IntegratedGpu")) << time;
    breaks("slow");
  }
}

TEST_F(BrokenCard, EndsATrainingAtOnceOrMakesASmallerModel) {
  set("CUBECL_WGPU_DEFAULT_DEVICE", "Cpu(0)");
  const char* const training =
      "--total-train-iters 200 --refine-every 20 --max-splats 100 --growth-grad-threshold 0";
  const Output whole = run(training);
  EXPECT_EQ(whole.status, 0) << whole.text;
  EXPECT_THAT(whole.text, testing::Not(HasSubstr("limited")));

  // Enough for the photos, for 256 splats and not quite for twice as many.
  breaks("little 800");
  const Output smaller = run(training + " --total-train-iters 40 --max-splats 1000"s);
  EXPECT_EQ(smaller.status, 0) << smaller.text;
  EXPECT_THAT(smaller.text, HasSubstr("\nModel limited by memory: 256 of 1000 splats\n"));

  breaks("closed");
  const Output closed = run(training);
  EXPECT_EQ(closed.status, 1);
  EXPECT_THAT(closed.text, HasSubstr("\nGPU initialization failed: vkCreateDevice failed"));
  EXPECT_THAT(closed.text, testing::Not(HasSubstr("GPU initialization completed")));

  breaks("cleared 100");
  const Output cleared = run(training);
  EXPECT_EQ(cleared.status, 1);
  EXPECT_THAT(cleared.text, HasSubstr("device lost"));
  EXPECT_THAT(cleared.text, testing::Not(HasSubstr("Export started")));
}

}  // namespace
}  // namespace trainer
