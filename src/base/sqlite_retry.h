// What to do when an SQLite database that others may hold answers with a failure.
#pragma once

#include <chrono>

#include "base/cancel_token.h"

namespace torvane {

// After the answer "busy" or "locked": waits a moment and says whether to try again. That ends two
// seconds after the first such answer.
Result<bool> wait_for_sqlite_retry(std::chrono::steady_clock::time_point first_busy,
                                   const CancelToken& cancel);

// The database itself is unusable, as opposed to being held by others or out of reach.
bool means_unusable_file(const Error& error);

}  // namespace torvane
