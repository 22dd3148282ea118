// A quick look at a PLY file that the trainer has written or that is about to be published: it
// reads the header only, and is less strict than ply.h.
#pragma once

#include <cstdint>
#include <optional>

#include "base/paths.h"
#include "base/result.h"

namespace torvane::reconstruction {

struct TrainerOutput {
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  std::optional<uint32_t> sh_degree;  // absent when the f_rest_ properties make no whole degree
};

// The file has a header with the properties of a splat model and at least one splat, and is long
// enough for all of them.
Result<TrainerOutput> check_brush_output_ply(const Path& path);

}  // namespace torvane::reconstruction
