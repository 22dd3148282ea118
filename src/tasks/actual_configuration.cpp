#include "tasks/actual_configuration.h"

#include <set>

#include "json/json.h"

namespace torvane::tasks {
namespace {

using json::Object;
using json::Value;

Value copy(const Value& from, std::string_view pointer) {
  const Value* found = from.at(pointer);
  return found ? *found : Value();
}

bool is_true(const Value* value) { return value && value->boolean() && *value->boolean(); }
bool is_positive(const Value* value) { return value && value->number() > 0; }
bool is_text(const Value* value, std::string_view text) {
  return value && value->string() && *value->string() == text;
}

bool was_retried(const Value& state) {
  const Value* policy = state.find("generationPolicy");
  return policy && policy->object() &&
         (is_true(state.at("/brushTraining/oomRetryStarted")) ||
          is_positive(state.at("/reshoot/recipe/reconstructionFallbacks")) ||
          is_positive(state.at("/reshoot/recipe/trainingFallbacks")));
}

// Without the lists that grow with the number of pictures.
Value short_inputs(const Value& state) {
  Value inputs = copy(state, "/inputs");
  if (!inputs.object()) return inputs;
  for (const char* name : {"recoverySources", "temporaryPngFocalRecords",
                           "temporaryPngFocalPendingRecords", "captures"})
    inputs.erase(name);
  Value* sources = inputs.find("sources");
  if (!sources || !sources->array()) return inputs;
  for (Value& source : *sources->array()) {
    if (!source.object()) continue;
    const Value* bridges = source.find("bridgeFrames");
    source.set("bridgeFrameCount",
               bridges && bridges->array() ? Value(bridges->array()->size()) : Value());
    for (const char* name : {"originals", "panoramaRecords", "bridgeFrames"}) source.erase(name);
    if (Value* frames = source.find("frames"); frames && frames->object()) {
      frames->erase("selectedFrames");
      frames->erase("candidateFrames");
    }
  }
  return inputs;
}

// One for all captures that are part of the model; null where they differ.
Value input_projection(const Value& state) {
  const auto known = [](const Value* projection) {
    const bool is_known =
        is_text(projection, "equirectangular") || is_text(projection, "perspective");
    return is_known ? *projection : Value();
  };
  const Value* sources = state.at("/inputs/sources");
  if (sources && sources->array()) {
    const Value* common = nullptr;
    for (const Value& source : *sources->array()) {
      const Value* projection = source.find("projection");
      if (!is_positive(source.find("adopted")) || !projection || !projection->string()) continue;
      if (common && *common != *projection) return {};
      common = projection;
    }
    return known(common);
  }
  const Value* panorama = state.find("panorama");
  if (panorama && panorama->object()) return "equirectangular";
  return known(state.find("videoProjection"));
}

Value matching_strategy(const Value& state) {
  if (is_text(state.find("inputType"), "video")) return "sequential";
  const Value* strategy = state.find("imageMatchingStrategy");
  return strategy ? *strategy : Value("exhaustive");
}

}  // namespace

Value summarize_state(const Value& state) {
  const auto from = [&](std::string_view pointer) { return copy(state, pointer); };
  return Object{
      {"quality", from("/preset")},
      {"planner_enabled", from("/plannerEnabled")},
      {"resolution_policy_version", from("/resolutionPolicyVersion")},
      {"resolution_plan", from("/resolutionPlan")},
      {"brush_training", from("/brushTraining")},
      {"frame_plan", Object{{"sampling_fps", from("/frames/samplingFps")},
                            {"estimated_frames", from("/frames/estimatedFrames")},
                            {"extracted_frames", from("/frames/extractedFrames")},
                            {"mask_count", from("/frames/maskCount")}}},
      {"generation_policy", from("/generationPolicy")},
      {"automatically_retried", was_retried(state)},
      {"reshoot_recipe", from("/reshoot/recipe")},
      {"inputs", short_inputs(state)},
      {"input_projection", input_projection(state)},
      {"image_matching_strategy", matching_strategy(state)},
      {"gps",
       Object{{"status", from("/gps/status")}, {"reference_valid", from("/gps/referenceValid")}}},
      {"backfill", Object{{"status", from("/bridgeBackfill/status")},
                          {"initial_frames", from("/frames/initialExtractedFrames")},
                          {"actual_frames", from("/frames/extractedFrames")},
                          {"total_frame_budget", from("/frames/rescueMaxFrames")}}},
  };
}

}  // namespace torvane::tasks
