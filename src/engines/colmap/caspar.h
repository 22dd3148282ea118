// Caspar is COLMAP's bundle adjustment on a graphics card. It is used only after this program has
// seen it work, with this COLMAP on this card.
#pragma once

#include "base/cancel_token.h"
#include "process/hardware.h"

namespace torvane::engines {

struct BaBackendDecision {
  std::string reason;
  process::BaBackendEligibility eligibility = process::BaBackendEligibility::kCeres;
  uint32_t gpu_index = 0;  // with kCasparEligible

  bool uses_gpu() const { return eligibility == process::BaBackendEligibility::kCasparEligible; }
};

// Tries it, once for each program and card. `gpu_index` is the card that COLMAP may use, if any;
// without one nothing is started.
BaBackendDecision check_caspar_capability(const std::optional<uint32_t>& gpu_index,
                                          const Path& colmap, const CancelToken& cancel);
// A mapper run with it has failed: the check answers "no" from now on.
void disable_caspar(uint32_t gpu_index, const Path& colmap, std::string failure);

// The options with which the mapper does as decided. Each of its smaller adjustments stays on the
// processor; only the global one can go to the card.
void append_mapper_ba_args(std::vector<std::string>& arguments, const BaBackendDecision& decision);

// Why the mapper with this help text can't be told to use it, if it can't.
std::optional<std::string> check_mapper_caspar_options(std::string_view help);

}  // namespace torvane::engines
