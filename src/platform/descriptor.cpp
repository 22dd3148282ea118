#include "platform/descriptor.h"

#include <unistd.h>

namespace torvane::platform {

void Descriptor::reset() {
  if (is_open()) ::close(release());
}

}  // namespace torvane::platform
