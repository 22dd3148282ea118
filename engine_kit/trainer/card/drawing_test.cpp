#include "trainer/card/drawing.h"

#include <random>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/card/test_card.h"
#include "trainer/renderer.h"
#include "trainer/test_scenes.h"

namespace trainer::card {
namespace {

using Pixel = std::array<float, 4>;

TEST(Drawing, EqualsTheProcessors) {
  TestCard card(7);  // slow, so that it draws a few tiles at a time
  struct Case {
    const char* name;
    Model model;
    int width, height, degree;
  };
  Model wide = some_splats(1), hidden = some_splats(5);
  std::ranges::fill(wide[0].scale, 1.f);
  for (Splat& splat : hidden) splat.mean[2] = -10;
  Model broken = some_splats(40);
  for (size_t i = 0; i < 20; ++i) values(broken[i])[i / 2] = i % 2 ? NAN : INFINITY;
  for (const auto& [name, model, width, height, degree] :
       {Case{"degree 0", some_splats(200), 61, 45, 0},
        Case{"degree 1", some_splats(200), 61, 45, 1},
        Case{"degree 2", some_splats(200), 61, 45, 2},
        Case{"degree 3", some_splats(200), 64, 48, 3},
        Case{"one that fills the picture", wide, 200, 130, 0},
        Case{"long ones", long_splats(300, 2.5f), 500, 380, 0},
        Case{"none that is visible", hidden, 61, 45, 0}, Case{"broken ones", broken, 61, 45, 0},
        Case{"many", some_splats(300000, 0.006f), 320, 200, 1}}) {
    const Camera camera = camera_of(width, height);
    Renderer renderer;
    const Image& expected = renderer.render(model, camera, degree);

    Drawing drawing(card.list());
    SplatBlocks splats = card.must(SplatBlocks::make(card.device(), model.size()));
    card.must(splats.write(model));
    card.must(drawing.make_room(model.size(), 1 << 20, size_t(width), size_t(height)));
    drawing.draw(splats, model.size(), camera, degree);
    const auto picture = card.read<Pixel>(drawing.picture, size_t(width * height));
    float worst = 0;
    double sum = 0;
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        for (int c = 0; c < 4; ++c) {
          const float difference =
              std::abs(picture[size_t(y * width + x)][size_t(c)] - expected.row(c, y)[x]);
          worst = std::max(worst, difference), sum += difference;
        }
      }
    }
    EXPECT_LT(worst, 0.005) << name;
    EXPECT_LT(sum / (4 * width * height), 2e-4) << name;
  }
}

// Where floats can't tell whether a splat has any width, it would grow brighter along its length.
TEST(Drawing, NeedlesKeepAWidth) {
  TestCard card;
  const Camera camera = camera_of(1600, 48);
  Model needles = some_splats(500);
  for (Splat& splat : needles) {
    splat.mean[2] = -2.7f;
    std::ranges::copy(std::array{1.f, -9.f, -9.f}, splat.scale);
  }
  Drawing drawing(card.list());
  SplatBlocks splats = card.must(SplatBlocks::make(card.device(), needles.size()));
  card.must(splats.write(needles));
  card.must(drawing.make_room(needles.size(), 1 << 18, 1600, 48));
  drawing.draw(splats, needles.size(), camera, 0);
  const auto footprints = card.read<Footprint>(drawing.footprints, needles.size());
  const auto tiles = card.read<Tiles>(drawing.tiles, needles.size());
  const auto has_width = [](const auto& f) {
    return 4 * double(f.xx) * f.yy * (1 - 1e-6) > double(f.xy) * f.xy;
  };
  size_t seen = 0;
  for (size_t i = 0; i < needles.size(); ++i) {
    trainer::Footprint expected;
    if (tiles[i].size == 0 || !project(needles[i], camera, 0, expected)) continue;
    ++seen;
    EXPECT_TRUE(has_width(footprints[i])) << i;
    EXPECT_TRUE(has_width(expected)) << i;
  }
  EXPECT_GT(seen, 50u);
}

TEST(Drawing, LongSplatsNeedRoomOnlyWhereTheyAreSeen) {
  TestCard card;
  constexpr size_t kWidth = 640, kHeight = 480, kTiles = kWidth / kTile * kHeight / kTile;
  const float turn = std::atan2(float(kHeight), float(kWidth)) / 2;
  const Model diagonal = {
      {.rotation = {std::cos(turn), 0, 0, std::sin(turn)}, .scale = {0, -7, -7}, .opacity = 3}};
  Drawing drawing(card.list());
  SplatBlocks splats = card.must(SplatBlocks::make(card.device(), 1));
  card.must(splats.write(diagonal));
  card.must(drawing.make_room(1, kTiles, kWidth, kHeight));
  drawing.draw(splats, 1, camera_of(kWidth, kHeight), 0);
  const uint32_t needed = card.read<uint32_t>(drawing.needed, 1)[0];
  EXPECT_GE(needed, kWidth / kTile);
  EXPECT_LE(needed, kTiles / 10);
}

}  // namespace
}  // namespace trainer::card
