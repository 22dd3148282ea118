#include "reconstruction/splats/block_stream.h"

#include <gtest/gtest.h>

namespace torvane::reconstruction {
namespace {

TEST(BlockStream, HandsOnInOrderWhatIsMadeInAny) {
  for (const uint64_t count : {0, 1, 500}) {
    uint64_t expected = 0;
    EXPECT_TRUE(stream_blocks(
        count, {},
        [](uint64_t index, std::string& block) -> Result<> {
          if (index % 7 == 0) std::this_thread::sleep_for(std::chrono::microseconds(200));
          block = std::to_string(index);
          return {};
        },
        [&](uint64_t index, std::string& block) -> Result<> {
          EXPECT_EQ(index, expected++);
          EXPECT_EQ(block, std::to_string(index));
          return {};
        }));
    EXPECT_EQ(expected, count);
  }
}

TEST(BlockStream, EndsWithTheFailureOfEitherSide) {
  const auto step = [](uint64_t failing, bool throwing = false) -> BlockStep {
    return [=](uint64_t index, std::string&) -> Result<> {
      if (index == failing && throwing) throw std::bad_alloc();
      if (index == failing) return fail("failed");
      return {};
    };
  };
  const BlockStep fine = step(UINT64_MAX);
  EXPECT_EQ(stream_blocks(100, {}, step(50), fine).error().detail(), "failed");
  EXPECT_EQ(stream_blocks(100, {}, fine, step(50)).error().detail(), "failed");
  EXPECT_EQ(stream_blocks(100, {}, step(50, true), fine).error().detail(), "std::bad_alloc");

  const CancelToken cancel;
  const BlockStep cancelling = [&](uint64_t index, std::string&) -> Result<> {
    if (index == 50) cancel.cancel();
    return {};
  };
  EXPECT_TRUE(stream_blocks(1000000, cancel, fine, cancelling).error().is_cancelled());
}

}  // namespace
}  // namespace torvane::reconstruction
