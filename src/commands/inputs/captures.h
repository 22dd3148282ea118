// Captures before a model is made of them: what they are, and how long it will take.
#pragma once

#include "commands/services.h"
#include "pipeline/estimates/captures_estimate.h"
#include "pipeline/inputs/capture_questions.h"

namespace torvane::commands {

struct CapturesQuestion {
  pipeline::GenerationInputs inputs;
  Quality quality = Quality::kBalanced;
  std::optional<presets::GenerationPolicy> generation_policy;
  // Of the finished project that the captures are added to: they take their time, too.
  std::optional<uint64_t> source_image_count;
  std::optional<process::GpuSelection> gpu_selection;  // for the time that it takes
  bool is_added = false;  // to a finished project, which raises other questions
  static const json::Type& json();
};

struct CapturesInspection {
  std::vector<pipeline::CaptureAnalysis> captures;  // those that can be used
  std::optional<json::Value> colmap;                // reconstructions are looked at elsewhere
  std::map<std::string, std::string> errors;        // why the others can't, by their ids
  std::map<std::string, FailureFacts> error_facts;
  std::map<std::string, std::vector<pipeline::CaptureQuestion>> questions;  // by the captures' ids
  std::map<std::string, std::string> titles;  // of those that a phone has sent
  static const json::Type& json();
};
Result<CapturesInspection> inspect_material_inputs(Services& services,
                                                   const CapturesQuestion& question);

// Nothing when no capture can be used. Without a chosen card it counts with the usual one.
Result<std::optional<pipeline::RuntimeEstimate>> estimate_material_inputs(
    Services& services, const CapturesQuestion& question);

struct CaptureGpsQuestion {
  pipeline::CaptureInput item;
  std::string identity;
  static const json::Type& json();
};
struct ImageGpsQuestion {
  Path path;
  std::string source_identity;
  static const json::Type& json();
};
// The photos know enough places for a model in true scale.
Result<bool> detect_material_gps(Services& services, const CaptureGpsQuestion& question);
// The photo knows where it was taken.
Result<bool> detect_image_gps(Services& services, const ImageGpsQuestion& question);

}  // namespace torvane::commands
