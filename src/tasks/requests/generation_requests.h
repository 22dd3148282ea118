// What agents and the desktop program's pages say when they ask about a generation and when they
// start one. A member that an agent's record doesn't know is refused: a misspelt answer must not
// count as none.
#pragma once

#include "pipeline/inputs/generation_inputs.h"
#include "pipeline/state/reshoot_recipe.h"
#include "presets/generation_policy.h"
#include "process/hardware.h"

namespace torvane::tasks {

// The user's answers to the questions that an inspection has raised about one capture.
struct CaptureAnswers {
  std::optional<VideoProjection> input_projection;
  std::optional<bool> small_images;  // so few are enough
  std::optional<ImageMatchingStrategy> image_order;
  std::optional<CameraRelation> camera_relation;

  bool operator==(const CaptureAnswers&) const = default;
  static const json::Type& json();
};

// All answers for several captures.
struct AllAnswers {
  std::map<std::string, CaptureAnswers> inputs;  // by the id of the capture
  std::optional<pipeline::ModelCondition> model_condition;

  CaptureAnswers about(const std::string& capture_id) const {
    const auto given = inputs.find(capture_id);
    return given == inputs.end() ? CaptureAnswers() : given->second;
  }

  bool operator==(const AllAnswers&) const = default;
  static const json::Type& json();
};

// All answers for a single path.
struct Answers {
  std::optional<VideoProjection> input_projection;
  std::optional<bool> small_images;
  std::optional<ImageMatchingStrategy> image_order;
  std::optional<pipeline::ModelCondition> model_condition;
  std::optional<CameraRelation> camera_relation;

  bool operator==(const Answers&) const = default;
  static const json::Type& json();
};

// "What would become of this path?"
struct InspectPath {
  Path input_path;
  Quality quality = Quality::kFast;
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<Uuid> base_project_id;  // of a finished project that is added to

  bool operator==(const InspectPath&) const = default;
  static const json::Type& json();
};

// "What would become of these captures?"
struct InspectCaptures {
  pipeline::GenerationInputs inputs;
  Quality quality = Quality::kFast;
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<Uuid> base_project_id;

  bool operator==(const InspectCaptures&) const = default;
  static const json::Type& json();
};

// "Make a model of them."
struct CreateFromCaptures {
  pipeline::GenerationInputs inputs;
  Quality quality = Quality::kFast;
  std::string client_request_id;  // the same id never starts a second task
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<Uuid> base_project_id;
  std::optional<Uuid> preflight_id;  // of the inspection that the answers belong to
  std::optional<std::string> input_source_identity;
  AllAnswers answers;
  std::optional<process::GpuSelection> gpu_selection;

  bool operator==(const CreateFromCaptures&) const = default;
  static const json::Type& json();
};

// "Make a model of this path."
struct CreateFromPath {
  std::optional<presets::GenerationPolicy> generation_policy;
  Path input_path;
  Quality quality = Quality::kFast;
  std::string client_request_id;
  std::optional<Uuid> base_project_id;
  std::optional<pipeline::ReshootOptions> reshoot_options;  // answers in their older form
  std::optional<Uuid> preflight_id;
  std::optional<std::string> input_source_identity;
  Answers answers;
  std::optional<process::GpuSelection> gpu_selection;

  bool operator==(const CreateFromPath&) const = default;
  static const json::Type& json();
};

// What the desktop program's pages say to add pictures to a finished project.
struct CatalogGenerationRequest {
  std::optional<presets::GenerationPolicy> generation_policy;
  std::optional<pipeline::ReshootOptions> reshoot_options;
  std::string base_project_id;
  Path reshoot_path;
  ReshootInputType input_type = ReshootInputType::kVideo;
  Path projects_root;
  std::optional<std::string> workspace_task_id;
  std::optional<Quality> quality;
  std::optional<bool> planner_enabled;
  std::optional<process::GpuSelection> gpu_selection;

  bool operator==(const CatalogGenerationRequest&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::tasks
