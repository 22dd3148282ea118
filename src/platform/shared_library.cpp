#include "platform/shared_library.h"

#include <dlfcn.h>

namespace torvane::platform {

void* library_function(const Path& library, const char* name) {
  void* const loaded = ::dlopen(library.c_str(), RTLD_NOW | RTLD_LOCAL);
  return loaded ? ::dlsym(loaded, name) : nullptr;
}

}  // namespace torvane::platform
