// Files from the web.
#pragma once

#include <functional>

#include "base/cancel_token.h"

namespace torvane::net {

struct Download {
  std::string url;  // http or https, whose certificate has to be good
  Path file;        // is replaced; after a failure it holds what has come
  uint64_t limit = 0;
  std::function<void(uint64_t received)> progress = [](uint64_t) {};
};

// A cancel is heard within a second, also while nothing comes.
Result<> download(const Download& download, const CancelToken& cancel);

}  // namespace torvane::net
