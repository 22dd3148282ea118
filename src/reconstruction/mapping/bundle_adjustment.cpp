#include "reconstruction/mapping/bundle_adjustment.h"

#include "presets/current_config.h"
#include "reconstruction/mapping/caspar_inputs.h"
#include "reconstruction/mapping/feature_database.h"

namespace torvane::reconstruction {

using engines::BaBackendDecision;
using engines::check_caspar_capability;

BaBackendDecision adjust_on_processor(std::string_view reason) {
  return {.reason = fmt::format("BA: Ceres CPU; {}", reason)};
}

Result<BaBackendDecision> choose_mapper_ba_backend(const MapperCommand& command, const Path& colmap,
                                                   const CancelToken& cancel) {
  const BaPolicy& policy = command.adjustment;
  if (command.gps_pose_priors)
    return adjust_on_processor(
        "Caspar does not support GPS pose priors; all position constraints retained");
  if (command.panorama)
    return adjust_on_processor(
        "Caspar does not support EQUIRECTANGULAR cameras; all panorama observations retained");
  if (!policy.version)
    return adjust_on_processor("saved legacy BA scope keeps this route on Ceres");
  if (!policy.automatic_optimization)
    return adjust_on_processor("automatic optimization is disabled");

  if (!policy.gpu) return adjust_on_processor(check_caspar_capability({}, colmap, cancel).reason);

  if (const auto fit = check_caspar_mapper_inputs(command); !fit)
    return adjust_on_processor(fit.error().detail());
  const auto totals = read_database_totals(command.database);
  if (!totals)
    return adjust_on_processor("database statistics unavailable: " + totals.error().detail());
  const presets::CasparConfig least = presets::current_pipeline_config()->caspar;
  const std::string found =
      fmt::format("keypoints={}, verified_matches={}", totals->keypoints, totals->verified_matches);
  if (totals->keypoints < least.minimum_keypoints ||
      totals->verified_matches < least.minimum_verified_matches)
    return adjust_on_processor(fmt::format(
        "dataset below Caspar threshold ({}, required keypoints>={}, verified_matches>={})", found,
        least.minimum_keypoints, least.minimum_verified_matches));

  BaBackendDecision decision = check_caspar_capability(policy.gpu, colmap, cancel);
  TRY(cancel.check());
  if (!decision.uses_gpu()) return adjust_on_processor(decision.reason);
  decision.reason = fmt::format("BA: local Ceres, global Caspar GPU {}; execution probe passed; {}",
                                decision.gpu_index, found);
  return decision;
}

}  // namespace torvane::reconstruction
