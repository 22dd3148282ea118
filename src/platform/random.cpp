#include "platform/random.h"

#include <sys/random.h>

#include <cerrno>
#include <cstdlib>

namespace torvane::platform {

void fill_random(std::span<uint8_t> bytes) {
  while (!bytes.empty()) {
    const ssize_t count = ::getrandom(bytes.data(), bytes.size(), 0);
    if (count > 0) {
      bytes = bytes.subspan(count);
    } else if (errno != EINTR) {
      std::abort();  // a key made of anything else would be worse
    }
  }
}

Uuid random_uuid() {
  std::array<uint8_t, 16> bytes;
  fill_random(bytes);
  return Uuid::from_random(bytes);
}

}  // namespace torvane::platform
