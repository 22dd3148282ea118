#include "presets/config.h"

#include <fmt/format.h>

#include <limits>

namespace torvane::presets {
namespace {

constexpr double kAboveZero = std::numeric_limits<double>::denorm_min();
constexpr double kAnyCount = std::numeric_limits<uint32_t>::max();

// An object of the document, named by the way to it.
struct Block {
  std::string path;

  Result<> range(std::string_view member, double value, double least, double most) const {
    if (value >= least && value <= most) return {};
    return fail(fmt::format("{}.{} is out of range", path, member));
  }
};

Result<> check_shared(const SharedConfig& shared) {
  const Block block{"shared"};
  TRY(block.range("brushRefineEvery", shared.brush_refine_every, 1, 100000));
  TRY(block.range("minimumFrames", shared.minimum_frames, 2, 100000));
  TRY(block.range("minimumRegistrationRatio", shared.minimum_registration_ratio, 0, 1));
  TRY(block.range("goodRegistrationRatio", shared.good_registration_ratio, 0, 1));
  TRY(block.range("bridgeTriggerRatio", shared.bridge_trigger_ratio, 0, 1));
  if (shared.minimum_registration_ratio > shared.good_registration_ratio)
    return fail("shared.minimumRegistrationRatio must not exceed shared.goodRegistrationRatio");
  return {};
}

Result<> check_high_vram(const HighVramConfig& vram) {
  const Block block{"highVram"};
  TRY(block.range("standardMinimumMiB", vram.standard_minimum_mib, 1, kAnyCount));
  TRY(block.range("largeMinimumMiB", vram.large_minimum_mib, 1, kAnyCount));
  if (vram.standard_minimum_mib >= vram.large_minimum_mib)
    return fail("highVram.standardMinimumMiB must be below highVram.largeMinimumMiB");
  return {};
}

bool may_begin_with(Quality tier, BrushTrainingProfile profile) {
  using enum BrushTrainingProfile;
  if (tier == Quality::kHigh)
    return profile == kHighLow || profile == kHighStandard || profile == kHighLarge;
  return profile == kFast || profile == kBalanced;
}

Result<> check_quality(Quality tier, const QualityConfig& quality) {
  const auto& manual = quality.automatic_optimization_off;
  const Block off{fmt::format("qualities.{}.automaticOptimizationOff", name_of(tier))};
  TRY(off.range("frameRatio", manual.frame_ratio, kAboveZero, 1));
  TRY(off.range("totalSteps", manual.total_steps, 1, 1000000));
  TRY(off.range("maxResolution", manual.max_resolution, 64, 8192));

  const auto& automatic = quality.automatic_optimization_on;
  const Block on{fmt::format("qualities.{}.automaticOptimizationOn", name_of(tier))};
  TRY(on.range("initialFps", automatic.initial_fps, kAboveZero, 1000));
  TRY(on.range("rescueMaxFps", automatic.rescue_max_fps, automatic.initial_fps, 1000));
  TRY(on.range("sfmMaxFeatures", automatic.sfm_max_features, 256, 65536));
  if (!may_begin_with(tier, automatic.initial_brush_profile))
    return fail(fmt::format("Invalid initial trainer profile for quality {}", name_of(tier)));
  return {};
}

Result<> check_densification(const Block& owner,
                             const std::optional<BrushDensificationPreset>& densification,
                             uint32_t total_steps) {
  if (!densification) return {};
  const Block block{owner.path + ".densification"};
  const double most = std::numeric_limits<float>::max();
  TRY(block.range("growthGradThreshold", densification->growth_grad_threshold, kAboveZero, most));
  TRY(block.range("growthSelectFraction", densification->growth_select_fraction, kAboveZero, most));
  return block.range("growthStopIter", densification->growth_stop_iter, 0, total_steps);
}

Result<> check_profile_values(BrushTrainingProfile name, const BrushProfileConfig& profile) {
  const Block block{fmt::format("brushProfiles.{}", name_of(name))};
  TRY(block.range("workingMaxEdge", profile.working_max_edge, 64, 8192));
  TRY(block.range("sfmMaxImageSize", profile.sfm_max_image_size, 64, 4096));
  TRY(block.range("maxResolution", profile.max_resolution, 64, profile.working_max_edge));
  TRY(block.range("totalSteps", profile.total_steps, 1, 1000000));
  TRY(block.range("maxSplats", profile.max_splats.value_or(1), 1, kAnyCount));
  return check_densification(block, profile.densification, profile.total_steps);
}

bool comes_back(const BrushProfilesConfig& profiles, BrushTrainingProfile start) {
  auto next = profiles[start].oom_fallback;
  for (size_t steps = 0; next && *next != start && steps < std::size(kBrushTrainingProfileNames);
       ++steps)
    next = profiles[*next].oom_fallback;
  return next == start;
}

bool needs_less(const BrushProfileConfig& fallback, const BrushProfileConfig& profile) {
  return fallback.max_splats &&
         (!profile.max_splats || *fallback.max_splats < *profile.max_splats) &&
         fallback.max_resolution <= profile.max_resolution;
}

Result<> check_profiles(const BrushProfilesConfig& profiles) {
  using enum BrushTrainingProfile;
  constexpr BrushTrainingProfile kAll[] = {kLegacy,       kFast,      kBalanced,     kHighLow,
                                           kHighStandard, kHighLarge, kHighEmergency};
  for (auto name : kAll) TRY(check_profile_values(name, profiles[name]));
  for (auto name : {kHighLow, kHighStandard, kHighLarge, kHighEmergency})
    if (!profiles[name].max_splats) return fail("High profiles must define maxSplats");
  for (auto name : kAll)
    if (comes_back(profiles, name))
      return fail(fmt::format("Trainer profile fallbacks form a cycle at {}", name_of(name)));
  for (auto name : kAll) {
    const auto fallback = profiles[name].oom_fallback;
    if (fallback && !needs_less(profiles[*fallback], profiles[name]))
      return fail(fmt::format("Trainer profile {} falls back to a larger profile", name_of(name)));
  }
  return {};
}

Result<> check_recipe(Quality tier, const PanoramaBrushRecipe& recipe) {
  const Block block{fmt::format("panoramaTraining.{}", name_of(tier))};
  TRY(block.range("totalSteps", recipe.total_steps, 1, 10000000));
  TRY(block.range("maxSplats", recipe.max_splats, 1, 10000000));
  TRY(block.range("maxSplatsWithoutOptimization", recipe.max_splats_without_optimization, 1,
                  10000000));
  TRY(block.range("refineEvery", recipe.refine_every, 1, kAnyCount));
  return check_densification(block, recipe.densification, recipe.total_steps);
}

// In the order of the document.
Result<> check(const PipelineOptimizationConfig& config) {
  constexpr Quality kTiers[] = {Quality::kFast, Quality::kBalanced, Quality::kHigh};
  TRY(check_shared(config.shared));
  TRY(check_high_vram(config.high_vram));
  for (Quality tier : kTiers) TRY(check_quality(tier, config.qualities[tier]));
  TRY(check_profiles(config.brush_profiles));
  for (Quality tier : kTiers) TRY(check_recipe(tier, config.panorama_training[tier]));
  return {};
}

}  // namespace

Result<PipelineConfig> parse_pipeline_config(std::string_view text, json::Unknown unknown) {
  auto document = TRY(json::read<json::Value>(text));
  // Looked at first, because a document of another version may differ everywhere.
  const json::Value* member = document.find("schemaVersion");
  const auto* version = member ? std::get_if<uint64_t>(&member->data()) : nullptr;
  if (version && *version != 1)
    return fail(fmt::format("Unsupported pipeline optimization schema version: {}", *version));
  auto config = TRY(json::read<PipelineOptimizationConfig>(text, unknown));
  TRY(check(config));
  config.document = std::move(document);
  return std::make_shared<const PipelineOptimizationConfig>(std::move(config));
}

}  // namespace torvane::presets
