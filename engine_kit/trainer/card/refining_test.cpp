#include "trainer/card/refining.h"

#include <limits>

#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/card/moments.h"
#include "trainer/card/test_card.h"
#include "trainer/processor.h"
#include "trainer/test_scenes.h"

namespace trainer::card {
namespace {

TEST(Refining, EqualsTheProcessors) {
  TestCard card;
  constexpr size_t kBlock = 256;
  Model model = some_splats(500);
  model[1].opacity = -6;
  model[2].sh[40] = std::numeric_limits<float>::quiet_NaN();
  model[3].mean[0] = std::numeric_limits<float>::infinity();
  std::ranges::fill(model[4].rotation, 0.f);
  // Into holes and behind the end, within blocks and from one to another.
  Refinement refinement{.count = 546};
  for (uint32_t i = 10; i < 60; ++i) refinement.divided.push_back({i, i < 14 ? i - 9 : 486 + i});
  for (uint32_t i = 400; i < 440; ++i) refinement.divided.push_back({i, i + 146});
  for (uint32_t i = 0; i < 40; ++i) refinement.moved.push_back({i + 546, i + 100});

  SplatBlocks splats = card.must(SplatBlocks::make(card.device(), model.size(), kBlock));
  SplatBlocks moments = card.must(SplatBlocks::make(card.device(), model.size(), kBlock));
  card.must(splats.write(model));
  Model words(model.size());
  for (size_t i = 0; i < words.size(); ++i) {
    const float both = std::bit_cast<float>(pack_moments(-1, float(i)));
    std::fill_n(values(words[i]), kSplatFloats, both);
  }
  card.must(moments.write(words));

  Processor processor(model, 1);
  Refining refining(card.device(), card.list());
  const Buffer pulls = card.buffer(std::vector<float>(model.size()));
  const std::vector<float> marked = card.must(refining.pulls(splats, model.size(), pulls));
  EXPECT_EQ(marked, card.must(processor.pulls()));
  EXPECT_THAT(std::span(marked).first(6), testing::ElementsAre(0, -1, -1, -1, -1, 0));

  card.must(processor.refine(refinement));
  card.must(refining.refine(splats, moments, refinement));
  const Model expected = card.must(processor.model());
  Model refined(expected.size());
  card.must(splats.read(refined));
  for (size_t i = 0; i < refined.size(); ++i) {
    for (int k = 0; k < 59; ++k) {
      ASSERT_NEAR(values(refined[i])[k], values(expected[i])[k], 1e-5) << i << ", " << k;
    }
  }
  Model kept(refinement.count);
  card.must(moments.read(kept));
  const auto moment = [&](size_t i) { return std::bit_cast<uint32_t>(kept[i].sh[47]); };
  EXPECT_EQ(moment(9), pack_moments(-1, 9));
  for (const size_t half : {12, 3, 59, 545}) {
    EXPECT_EQ(moment(half), pack_moments(0, half == 3 ? 12 : half == 545 ? 59 : float(half)));
  }
  EXPECT_EQ(moment(105), pack_moments(0, 405));
}

}  // namespace
}  // namespace trainer::card
