#include "gmock/gmock.h"
#include "gtest/gtest.h"
#include "trainer/card/layout.h"
#include "trainer/card/shaders.h"
#include "trainer/card/test_card.h"

namespace trainer::card {
namespace {

TEST(KernelList, ScansRows) {
  TestCard card;
  constexpr uint32_t kRows = 3, kLength = 700;
  std::vector<uint32_t> values(kRows * kLength, 1), totals(kRows);
  values[kLength] = 5;
  values[2 * kLength + 400] = values[2 * kLength + 401] = values[2 * kLength + 402] = 1 << 30;
  const Buffer size = card.buffer(std::vector{Size(kLength * kItems)});
  const Buffer rows = card.buffer(values), sums = card.buffer(totals);
  card.list().run(shaders::scan, kRows, {&size, &rows, &sums});
  EXPECT_THAT(card.read<uint32_t>(sums, kRows), testing::ElementsAre(700, 704, 1 << 30));
  const auto scanned = card.read<uint32_t>(rows, values.size());
  EXPECT_EQ(scanned[kLength - 1], 699);
  EXPECT_EQ(scanned[kLength], 0);
  EXPECT_EQ(scanned[kLength + 1], 5);
  EXPECT_EQ(scanned[2 * kLength + 300], 300);
}

}  // namespace
}  // namespace trainer::card
