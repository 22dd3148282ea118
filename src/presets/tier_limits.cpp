#include "presets/tier_limits.h"

namespace torvane::presets {
namespace {

using enum BrushTrainingProfile;

constexpr TierLimits kTiers[] = {
    {.splat_coefficient = 0.2,
     .panorama_width = 2048,
     .panorama_profile = kFast,
     .panorama_splats = {{{24, 10000000}, {16, 7500000}, {12, 5000000}, {8, 2000000}}}},
    {.splat_coefficient = 0.4,
     .panorama_width = 3072,
     .panorama_profile = kBalanced,
     .panorama_splats = {{{24, 10000000}, {16, 7500000}, {12, 3000000}, {8, 2000000}}}},
    {.splat_coefficient = 0.5,
     .panorama_width = 4096,
     .panorama_profile = kHighLarge,
     .panorama_splats = {{{24, 10000000}, {16, 7500000}, {12, 5000000}, {8, 3000000}}}},
};
static_assert(std::size(kTiers) == enum_names(Quality()).size());

}  // namespace

const TierLimits& tier_limits(Quality tier) { return kTiers[static_cast<size_t>(tier)]; }

}  // namespace torvane::presets
