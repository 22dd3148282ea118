// Random bytes of the system, good enough for keys.
#pragma once

#include <span>

#include "base/uuid.h"

namespace torvane::platform {

void fill_random(std::span<uint8_t> bytes);
Uuid random_uuid();

}  // namespace torvane::platform
