// A model without what its colours owe to the direction they are seen from: three quarters of its
// bytes, for which a viewer of very large ones has no room. It is made while it is written.
#pragma once

#include "reconstruction/splats/splat_file.h"

namespace torvane::reconstruction {

class FlatModel {
 public:
  static Result<FlatModel> open(const Path& source);

  uint64_t size() const;
  Result<> write_to(const platform::File& file) const;

 private:
  explicit FlatModel(SplatFile source);

  SplatFile source_;
  std::vector<size_t> kept_;  // offsets of the properties that stay, in a record of the source
  std::string header_;
};

}  // namespace torvane::reconstruction
