// Second step from pictures to a sparse model: COLMAP finds the points that pictures share, and
// makes sure that they fit one view from two places.
#pragma once

#include "engines/colmap/command.h"

namespace torvane::reconstruction {

struct Matching {
  Path database;
  std::optional<uint32_t> gpu;  // a card that COLMAP may use
  // Looks again between two pictures, where the points that they share put the others. Finds far
  // more in photos that were taken far apart.
  bool guided = false;
};

// Every picture with every other.
Result<> run_colmap_exhaustive_matcher(const Matching& matching, const engines::EngineStep& step,
                                       process::RunContext& run);

// A video's frame is compared with so many of those that follow it.
inline constexpr size_t kFollowingFrames = 10;

// Every picture with those that follow it. Loop detection also finds the places to which a long
// walk comes back; it is left out, with a warning, where the engine lacks its vocabulary tree.
Result<> run_colmap_sequential_matcher(const Matching& matching, bool loop_detection,
                                       const engines::EngineStep& step, process::RunContext& run);

// The pairs of a list: two names in each line, with a space between them.
Result<> run_colmap_matches_importer(const Matching& matching, const Path& pairs,
                                     const engines::EngineStep& step, process::RunContext& run);

// Each picture of the list with those that look most like it.
Result<> run_colmap_vocab_tree_matcher(const Matching& matching, const Path& image_list,
                                       uint32_t similar_images, const engines::EngineStep& step,
                                       process::RunContext& run);

// Finds the places to which a long walk comes back: each picture of the list with the 50 that look
// most like it. Left out, with a warning, where the engine lacks its vocabulary tree.
Result<> run_colmap_loop_matcher(const Matching& matching, const Path& image_list,
                                 const engines::EngineStep& step, process::RunContext& run);

// A matcher that finds nothing reports success. Whoever goes on from matches asks here whether
// there are any at all; the failure tells the user why not, and what to do. `step` is the
// matcher's.
Result<> check_verified_matches(const Path& database, const engines::EngineStep& step);

}  // namespace torvane::reconstruction
