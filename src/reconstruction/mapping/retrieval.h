// Which pictures of a model look like new ones? For captures too large to match everything with
// everything.
#pragma once

#include "engines/colmap/command.h"

namespace torvane::reconstruction {

struct Retrieval {
  Path database;                           // with features of all these images
  std::vector<std::string> source_images;  // among which is searched
  std::vector<std::string> query_images;
  uint32_t candidates_each = 0;  // at most so many for each query image
};

struct CandidatePair {
  std::string query_image, source_image;
  bool operator==(const CandidatePair&) const = default;
};

// In the order in which COLMAP finds them, the most similar of each query image first. None where
// nothing looks alike, or images show nothing at all.
Result<std::vector<CandidatePair>> retrieve_colmap_source_candidates(
    const Retrieval& retrieval, const engines::EngineStep& step, process::RunContext& run);

}  // namespace torvane::reconstruction
