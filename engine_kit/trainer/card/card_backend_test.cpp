#include "trainer/card/card_backend.h"

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/card/test_card.h"
#include "trainer/processor.h"
#include "trainer/test_scenes.h"

namespace trainer::card {
namespace {

// The same steps on both.
TEST(CardBackend, TrainsAsTheProcessor) {
  const Model model = some_splats(300);
  const Camera camera = camera_of(100, 75);
  Renderer renderer;
  const Picture photo = photo_of(renderer.render(some_splats(400), camera, 0));
  const auto card = TestCard::must(CardBackend::open(TestCard::open(), model, 1));
  Processor processor(model, 1);
  Splat rates;
  std::fill_n(values(rates), kSplatFloats, 0.003f);
  std::vector<float> ours, expected;
  for (uint32_t i = 0; i < 20; ++i) {
    const Step step{camera, photo, 0, int(i / 5), i + 1, rates, 0.001f, 1000 * i};
    ours.push_back(TestCard::must(card->step(step)));
    expected.push_back(*processor.step(step));
  }
  // The card tells the loss of the step before the last.
  for (size_t i = 2; i < ours.size(); ++i) EXPECT_NEAR(ours[i] / expected[i - 2], 1, 0.01) << i;
  const auto quality = [&](const Model& learned) {
    return judge(renderer.render(learned, camera, 3), photo).psnr;
  };
  EXPECT_NEAR(quality(TestCard::must(card->model())), quality(*processor.model()), 0.1);
}

}  // namespace
}  // namespace trainer::card
