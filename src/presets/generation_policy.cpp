#include "presets/generation_policy.h"

#include <cmath>

#include "json/record.h"

namespace torvane::presets {

JSON_RECORD(GenerationPolicy, kRefuseUnknown, defaulted("version", &GenerationPolicy::version),
            defaulted("autoRetryEnabled", &GenerationPolicy::auto_retry_enabled),
            nullable("frameSamplingRatio", &GenerationPolicy::frame_sampling_ratio),
            nullable("frameSamplingFps", &GenerationPolicy::frame_sampling_fps));

Result<> validate_generation_policy(const GenerationPolicy& policy) {
  const auto& [version, auto_retry, ratio, fps] = policy;
  const bool sampling_valid = fps ? version >= 4 && !ratio && std::isfinite(*fps) && *fps >= 0.1
                                  : !ratio || (*ratio >= 0.001 && *ratio <= 1);
  if (version < 1 || version > 7 || !sampling_valid) return fail("Invalid generation policy");
  return {};
}

Result<GenerationPolicy> current_policy(GenerationPolicy policy) {
  TRY(validate_generation_policy(policy));
  policy.version = GenerationPolicy().version;
  return policy;
}

}  // namespace torvane::presets
