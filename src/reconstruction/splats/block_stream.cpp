#include "reconstruction/splats/block_stream.h"

#include "base/threads.h"

namespace torvane::reconstruction {
namespace {

constexpr size_t kGroup = 16;

}  // namespace

Result<> stream_blocks(uint64_t count, const CancelToken& cancel, const BlockStep& make,
                       const BlockStep& take) {
  // While one group of blocks is taken, the next one is made.
  std::array<std::string, kGroup> made, making;
  for (uint64_t begin = 0, taken = 0; taken < count; begin += kGroup) {
    const size_t to_make = std::min<uint64_t>(kGroup, count - std::min(begin, count));
    TRY(parallel_for(to_make + 1, cancel, [&](size_t i) -> Result<> {
      if (i > 0) return make(begin + i - 1, making[i - 1]);
      for (; taken < begin && taken < count; ++taken) TRY(take(taken, made[taken % kGroup]));
      return {};
    }));
    std::swap(made, making);
  }
  return {};
}

}  // namespace torvane::reconstruction
