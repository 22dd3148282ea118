// Which splat model a file is, by its content.
#pragma once

#include <cstdint>
#include <string>

#include "base/cancel_token.h"
#include "base/paths.h"
#include "base/result.h"
#include "json/record.h"

namespace torvane::reconstruction {

struct GaussianIdentity {
  std::string sha256;  // of the whole file
  uint64_t splat_count = 0;
  uint32_t sh_degree = 0;

  bool operator==(const GaussianIdentity&) const = default;
  static const json::Type& json();
};

struct IdentifiedGaussian {
  GaussianIdentity identity;
  uint64_t file_size = 0;

  bool operator==(const IdentifiedGaussian&) const = default;
};

// Reads the whole file, and refuses one that is not complete and sound: every number finite, every
// splat with a rotation, and nothing behind the last one.
Result<IdentifiedGaussian> compute_gaussian_identity(const Path& path,
                                                     const CancelToken& cancel = {});

// Identifies a file that a training is to start from; a link is refused.
Result<IdentifiedGaussian> identify_initialization(const Path& path, const CancelToken& cancel);
// Fails unless the file is still the recorded one. For the moment before it is archived.
Result<> verify_initialization(const Path& path, const IdentifiedGaussian& recorded,
                               const CancelToken& cancel);

}  // namespace torvane::reconstruction
