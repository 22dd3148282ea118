// Which splats of a model are left after the user's edits. One bit for each splat, so that a model
// of any size can be read in the order in which its edited form has them.
#pragma once

#include <functional>
#include <optional>
#include <string_view>
#include <vector>

#include "reconstruction/splats/editing.h"
#include "reconstruction/splats/splat_file.h"
#include "reconstruction/splats/transform_plan.h"

namespace torvane::reconstruction {

// Is told how many splats of how many are done; never twice at once.
using SplatProgress = std::function<void(uint64_t done, uint64_t total)>;

class KeptSplats {
 public:
  // The deletion bitmap has a bit for each splat. Those at infinity are never left: a single one
  // would take the space of all others from formats that measure places by the model's size.
  static Result<KeptSplats> find(const SplatFile& model, const GaussianTransformPlan& plan,
                                 const std::optional<GaussianCrop>& crop,
                                 std::optional<std::string_view> deleted, const CancelToken& cancel,
                                 const SplatProgress& progress);

  uint64_t count() const { return before_.back(); }
  // A run of kept splats that lie side by side in the model, first to last.
  struct Run {
    uint64_t first;
    uint64_t count;
  };
  // Begins with the kept splat of this number; at most so many.
  Run run_from(uint64_t kept_index, uint64_t limit) const;

 private:
  explicit KeptSplats(uint64_t splat_count);
  void count_words();

  std::vector<uint64_t> words_;   // a bit for each splat, the lowest first
  std::vector<uint64_t> before_;  // kept splats before each word, and at the end their number
};

}  // namespace torvane::reconstruction
