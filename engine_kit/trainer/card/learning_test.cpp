#include "trainer/card/learning.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/card/moments.h"
#include "trainer/card/photo.h"
#include "trainer/card/test_card.h"
#include "trainer/renderer.h"
#include "trainer/test_scenes.h"

namespace trainer::card {
namespace {

// Any picture and its photo, for comparing alone.
struct Pair {
  Image image;
  Picture photo;
};
Pair some_pair(int width, int height, bool transparent, bool masked) {
  Pair pair{Image(width, height), {width, height, {}}};
  const auto wave = [&](int x, int y, double phase) {
    return 0.5 + 0.3 * std::sin(0.2 * x + phase) * std::cos(0.13 * y + phase) +
           0.1 * std::sin(1.7 * x * y + phase);
  };
  for (int y = 0; y < height; ++y) {
    for (int x = 0; x < width; ++x) {
      for (int c = 0; c < Image::kPlanes; ++c) pair.image.row(c, y)[x] = float(wave(x, y, c));
      for (size_t c = 0; c < 3; ++c) {
        pair.photo.planes[c].push_back(uint8_t(255 * wave(x, y, double(c) + 0.3)));
      }
      if (transparent) pair.photo.planes[Picture::kAlpha].push_back(uint8_t(x * y));
      if (masked) pair.photo.planes[Picture::kWeight].push_back(x < y ? 0 : uint8_t(255 - x));
    }
  }
  return pair;
}

Buffer on_card(TestCard& card, const Picture& photo) {
  std::vector<uint32_t> words(packed_words(photo));
  pack(photo, words);
  return card.buffer(words);
}

std::vector<float> in_planes(const Image& image) {
  std::vector<float> values;
  for (int plane = 0; plane < Image::kPlanes; ++plane) {
    for (int y = 0; y < image.height(); ++y) {
      const float* row = image.row(plane, y);
      values.insert(values.end(), row, row + image.width());
    }
  }
  return values;
}

// How far apart two lists are, as a part of their length.
template <class Values>
double distance(const Values& a, const Values& b) {
  double difference = 0, size = 0;
  for (size_t i = 0; i < a.size(); ++i) {
    difference += std::pow(double(a[i]) - double(b[i]), 2);
    size += std::pow(double(b[i]), 2);
  }
  return size > 0 ? std::sqrt(difference / size) : std::sqrt(difference);
}

TEST(Learning, ComparesAsTheProcessor) {
  TestCard card;
  struct Case {
    int width, height;
    bool transparent, masked;
  };
  for (const auto& [width, height, transparent, masked] :
       {Case{61, 45, false, false}, Case{61, 70, true, false}, Case{130, 33, false, true},
        Case{250, 140, true, true}, Case{1, 1, true, false}}) {
    const std::string name = fmt::format("{} x {} {} {}", width, height, transparent, masked);
    const auto [image, photo] = some_pair(width, height, transparent, masked);
    Gains gains = {0.8f, 1, 1.2f};
    Image expected;
    const float expected_loss = compare(image, photo, gains, expected);

    std::vector<std::array<float, 4>> pixels, exposures(3, {1, 1, 1, 0});
    for (int y = 0; y < height; ++y) {
      for (int x = 0; x < width; ++x) {
        pixels.push_back(
            {image.row(0, y)[x], image.row(1, y)[x], image.row(2, y)[x], image.row(3, y)[x]});
      }
    }
    exposures[1] = {0.8f, 1, 1.2f, 64};  // visits
    Drawing drawing(card.list());
    drawing.picture = card.buffer(pixels);
    Learning learning(card.list());
    card.must(learning.make_room(1, 1, size_t(width), size_t(height)));
    learning.exposures = card.buffer(exposures);
    learning.losses = card.buffer(std::vector<float>(4));
    const Buffer packed = on_card(card, photo);
    learning.compare(drawing, camera_of(width, height), {packed, transparent, 1, 3}, 2);

    EXPECT_NEAR(card.read<float>(learning.losses, 4)[2], expected_loss, 1e-5) << name;
    EXPECT_LT(distance(card.read<float>(learning.gradient, pixels.size() * 4), in_planes(expected)),
              1e-4)
        << name;
    // As Processor::learn_exposure() does.
    const auto learned = card.read<std::array<float, 4>>(learning.exposures, 3);
    for (size_t c = 0; c < 3; ++c) {
      const float change = std::pow(gains[c] / exposures[1][c], 0.25f), share = std::cbrt(change);
      EXPECT_NEAR(learned[1][c], exposures[1][c] * change / share, 1e-5) << name;
      EXPECT_NEAR(learned[0][c], 1 / share, 1e-5) << name;
    }
  }
}

// What a step changes is the gradient itself when the second moments are 1 already.
TEST(Learning, GradientsEqualTheProcessors) {
  TestCard card;
  struct Case {
    const char* name;
    Model model;
    int width, height, degree;
    bool transparent = false, masked = false;
  };
  Model wide = some_splats(1), hidden = some_splats(5);
  Model clear = some_splats(200), dark = clear, many = some_splats(300000, 0.015f);
  std::ranges::copy(std::array{0.8f, 1.f, 1.2f}, wide[0].scale);
  for (Splat& splat : hidden) splat.mean[2] = -10;
  // Where nothing is hidden, nothing is left out on either way.
  for (Splat& splat : clear) splat.opacity -= 2;
  for (Splat& splat : many) splat.opacity -= 3;
  for (Splat& splat : dark) splat.opacity -= 2, splat.sh[0] = splat.sh[1] = -2;
  for (const auto& [name, model, width, height, degree, transparent, masked] :
       {Case{"degree 0", clear, 61, 45, 0}, Case{"degree 1", clear, 61, 45, 1, true},
        Case{"degree 2", clear, 61, 45, 2, false, true},
        Case{"degree 3", clear, 64, 48, 3, true, true},
        Case{"one that fills the picture", wide, 400, 260, 0},
        Case{"long ones", long_splats(300, 2.5f), 500, 380, 0},
        Case{"none that is visible", hidden, 61, 45, 0}, Case{"black ones", dark, 61, 45, 1},
        Case{"many", many, 320, 200, 1}}) {
    const Camera camera = camera_of(width, height);
    const Picture photo = some_pair(width, height, transparent, masked).photo;
    Renderer renderer;
    Image slopes;
    Gains gains = {1, 1, 1};
    compare(renderer.render(model, camera, degree), photo, gains, slopes);
    Model expected(model.size());
    std::vector<float> expected_pulls(model.size());
    renderer.backward(model, slopes, [&](uint32_t i, const Splat& gradient, float pull) {
      expected[i] = gradient, expected_pulls[i] = pull;
    });

    Drawing drawing(card.list());
    Learning learning(card.list());
    constexpr size_t kPairs = 1 << 20;
    card.must(drawing.make_room(model.size(), kPairs, size_t(width), size_t(height)));
    card.must(learning.make_room(model.size(), kPairs, size_t(width), size_t(height)));
    learning.gradient = card.buffer(in_planes(slopes));
    card.must(learning.pulls.clear());
    SplatBlocks splats = card.must(SplatBlocks::make(card.device(), model.size()));
    SplatBlocks moments = card.must(SplatBlocks::make(card.device(), model.size()));
    card.must(splats.write(model));
    Splat ones;
    std::fill_n(values(ones), kSplatFloats, std::bit_cast<float>(pack_moments(0, 1)));
    card.must(moments.write(Model(model.size(), ones)));

    constexpr float kRate = 1000;
    Learning::Step step{.first_correction = 10, .second_correction = 1 / 0.999f};
    std::fill_n(values(step.rates), kSplatFloats, kRate);
    drawing.draw(splats, model.size(), camera, degree);
    learning.learn(drawing, camera, splats, moments, step);
    card.must(card.list().finish());
    Model learned(model.size());
    card.must(splats.read(learned));

    struct Kind {
      const char* name;
      int begin, end;
    };
    for (const auto& [kind, begin, end] : {Kind{"mean", 0, 3},
                                           {"rotation", 3, 7},
                                           {"scale", 7, 10},
                                           {"opacity", 10, 11},
                                           {"color", 11, 14},
                                           {"detail", 14, 59}}) {
      std::vector<float> ours, theirs;
      for (size_t i = 0; i < model.size(); ++i) {
        for (int k = begin; k < end; ++k) {
          ours.push_back((values(model[i])[k] - values(learned[i])[k]) / kRate);
          theirs.push_back(values(expected[i])[k]);
        }
      }
      EXPECT_LT(distance(ours, theirs), 1e-3) << name << ": " << kind;
    }
    EXPECT_LT(distance(card.read<float>(learning.pulls, model.size()), expected_pulls), 1e-3)
        << name;
  }
}

}  // namespace
}  // namespace trainer::card
