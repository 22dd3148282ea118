// The parameters of a start request in the one form in which tasks keep and compare them: an object
// whose generation policy is always there and of the current version. Members that are not named
// here pass through.
#pragma once

#include <cstdint>
#include <optional>

#include "base/service_error.h"
#include "json/value.h"
#include "presets/generation_policy.h"

namespace torvane::tasks {

using RequestParameters = std::optional<json::Value>;

// Puts wishes into today's rules. INVALID_ARGUMENT when they are out of range.
ServiceResult<presets::GenerationPolicy> current_policy(const presets::GenerationPolicy& wishes);

// Refuses a policy out of range. The policy decides whether a reshoot may fall back.
ServiceResult<json::Value> normalize_request_generation_policy(const RequestParameters& request);

// Without a value the member is taken out. After a failure the parameters are as they were.
ServiceResult<> set_request_camera_grouping_version(RequestParameters& request,
                                                    std::optional<uint32_t> version);
ServiceResult<> set_request_image_preparation_version(RequestParameters& request,
                                                      std::optional<uint32_t> version);

// Without the versions of the rules in force: two equal requests made before and after an update
// are still equal.
RequestParameters strip_policy_versions(RequestParameters request);

}  // namespace torvane::tasks
