// Earlier versions kept all that they knew of a failure in its message, on lines of its own.
#pragma once

#include "base/error.h"

namespace torvane::wording {

// Takes that out of the message, where nothing stands beside it yet. False when something does.
bool take_facts(std::string& message, std::optional<FailureFacts>& facts);

}  // namespace torvane::wording
