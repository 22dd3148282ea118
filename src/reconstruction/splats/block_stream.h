// Work on a large file in blocks: made on several cores, handed on one after the other, with a
// fixed number of them in memory.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane::reconstruction {

// About as many bytes as a block should have.
inline constexpr size_t kBlockBytes = 1 << 20;

using BlockStep = std::function<Result<>(uint64_t index, std::string& block)>;

// `make` fills the block (which still holds an older one) and may run on several threads at once.
// `take` gets the blocks in their order and never runs twice at once.
Result<> stream_blocks(uint64_t count, const CancelToken& cancel, const BlockStep& make,
                       const BlockStep& take);

}  // namespace torvane::reconstruction
