// One short piece of work after another on all cores.
#pragma once

#include <cstddef>
#include <functional>

namespace trainer {

// Calls work(0) to work(count - 1), on the calling thread and on helpers that stay around for the
// next call. Returns when the last piece is done; a helper that the system lets wait holds nobody
// up. An exception in the work is thrown again here. Only one thread may call this at a time.
void in_parallel(size_t count, const std::function<void(size_t)>& work);

}  // namespace trainer
