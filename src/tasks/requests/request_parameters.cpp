#include "tasks/requests/request_parameters.h"

#include "base/result.h"
#include "json/json.h"

namespace torvane::tasks {
namespace {

using json::Value;
using presets::GenerationPolicy;

ServiceResult<GenerationPolicy> requested_policy(const Value& request) {
  const Value* saved = request.find("generationPolicy");
  if (!saved || saved->is_null()) {
    const Value* fallback = request.at("/reshootOptions/allowFallback");
    const bool* allowed = fallback ? fallback->boolean() : nullptr;
    return GenerationPolicy{.auto_retry_enabled = !allowed || *allowed};
  }
  return tasks::current_policy(TRY(json::from_value<GenerationPolicy>(*saved)));
}

ServiceResult<> set_member(RequestParameters& request, std::string_view name,
                           std::optional<Value> value) {
  if (!request && !value) return {};
  if (request && !request->object())
    return fail("INVALID_DATA", "Invalid saved generation parameters");
  if (!request) request = json::Object();
  if (value) {
    request->set(name, std::move(*value));
  } else {
    request->erase(name);
  }
  return {};
}

}  // namespace

ServiceResult<GenerationPolicy> current_policy(const GenerationPolicy& wishes) {
  auto policy = presets::current_policy(wishes);
  if (!policy) return fail("INVALID_ARGUMENT", policy.error().detail());
  return *policy;
}

ServiceResult<Value> normalize_request_generation_policy(const RequestParameters& request) {
  Value normal = request.value_or(json::Object());
  if (!normal.object()) return fail("INVALID_ARGUMENT", "Invalid generation parameters");
  const GenerationPolicy policy = TRY(requested_policy(normal));
  normal.set("generationPolicy", TRY(json::to_value(policy)));
  if (Value* options = normal.find("reshootOptions")) {
    if (options->is_null()) {
      normal.erase("reshootOptions");
    } else if (options->object()) {
      options->set("allowFallback", policy.auto_retry_enabled);
    }
  }
  return normal;
}

ServiceResult<> set_request_camera_grouping_version(RequestParameters& request,
                                                    std::optional<uint32_t> version) {
  return set_member(request, "cameraGroupingPolicyVersion", version);
}

ServiceResult<> set_request_image_preparation_version(RequestParameters& request,
                                                      std::optional<uint32_t> version) {
  return set_member(request, "ordinaryImagePreparationVersion", version);
}

RequestParameters strip_policy_versions(RequestParameters request) {
  if (request) {
    request->erase("cameraGroupingPolicyVersion");
    request->erase("ordinaryImagePreparationVersion");
  }
  return request;
}

}  // namespace torvane::tasks
