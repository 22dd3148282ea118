// Which splat model a file is, by its content.
#pragma once

#include <cstdint>
#include <string>

#include "json/record.h"

namespace torvane::reconstruction {

struct GaussianIdentity {
  std::string sha256;  // of the whole file
  uint64_t splat_count = 0;
  uint32_t sh_degree = 0;

  bool operator==(const GaussianIdentity&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::reconstruction
