#include <cmath>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/card/card_backend.h"
#include "trainer/card/test_card.h"
#include "trainer/processor.h"
#include "trainer/test_scenes.h"
#include "trainer/trainer.h"

namespace trainer::card {
namespace {

// A whole training, with growth, exposures, random movement and partly transparent photos. What
// counts is how photos look that it hasn't seen.
TEST(HeldOutPhotos, LookAsGoodAsAfterTrainingOnTheProcessor) {
  constexpr int kWidth = 72, kHeight = 54;
  constexpr size_t kViews = 9, kTest = 4;
  const Model scene = some_splats(200, 0.6f);
  Renderer renderer;
  std::vector<Camera> cameras;
  std::vector<Picture> photos;
  for (size_t i = 0; i < kViews; ++i) {
    const float angle = 0.15f * (float(i) - kTest), c = std::cos(angle), s = std::sin(angle);
    cameras.push_back(camera_of(kWidth, kHeight));
    cameras.back().rotation = {c, 0, s, 0, 1, 0, -s, 0, c};
    cameras.back().position = {3 * s, 0, -3 * c};
    const Image& image = renderer.render(scene, cameras.back(), 1);
    photos.push_back(photo_of(image));
    for (int y = 0; y < kHeight; ++y) {
      for (int x = 0; x < kWidth; ++x) {
        photos.back().planes[Picture::kAlpha].push_back(uint8_t(255 * (1 - image.row(3, y)[x])));
      }
    }
    if (i % 2 == 1) {
      for (size_t plane = 0; plane < 3; ++plane) {
        for (uint8_t& value : photos.back().planes[plane]) value = uint8_t(value * 4 / 5);
      }
    }
  }
  StoredModel first{.splats = some_splats(100, 0.8f)};
  for (Splat& splat : first.splats) std::ranges::fill(splat.sh, 0.f);

  Options options;
  options.total_steps = 240, options.refine_every = 40;
  options.growth_stop = 160, options.growth_threshold = 0.0005f, options.max_splats = 400;
  options.noise = 20;
  const auto quality = [&](std::unique_ptr<Backend> backend) {
    Trainer trainer(options, first, 3, std::move(backend));
    while (trainer.steps() < options.total_steps) {
      const size_t view = trainer.steps() * 5 % kViews;
      const size_t seen = view == kTest ? 0 : view;
      TestCard::must(trainer.step(cameras[seen], photos[seen], seen));
      if (trainer.steps() % options.refine_every == 0) TestCard::must(trainer.refine());
    }
    EXPECT_GT(trainer.splats(), 150u);
    const Model model = TestCard::must(trainer.model());
    return judge(renderer.render(model, cameras[kTest], trainer.degree()), photos[kTest]).psnr;
  };
  const double expected = quality(std::make_unique<Processor>(first.splats, kViews));
  const double ours =
      quality(TestCard::must(CardBackend::open(TestCard::open(), first.splats, kViews)));
  EXPECT_GT(expected, 20);
  EXPECT_NEAR(ours, expected, 0.3);
}

}  // namespace
}  // namespace trainer::card
