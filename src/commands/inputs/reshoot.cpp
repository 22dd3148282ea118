#include "commands/inputs/reshoot.h"

#include "commands/settings/graphics_cards.h"
#include "json/record.h"
#include "pipeline/reshoot/base_project/same_camera.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"

namespace torvane::commands {
namespace {

Result<Uuid> base_project_id(const std::string& text) {
  if (const auto id = Uuid::parse(text)) return *id;
  return fail("原项目 ID 无效");
}

// Of a project that takes no captures.
Result<pipeline::BaseProjectInspection> refused(const project::IndexedProject& project,
                                                const Error& reason) {
  pipeline::BaseProjectInspection seen{.project_id = project.id,
                                       .project_name = project.metadata.name,
                                       .quality = project.metadata.quality,
                                       .eligible = false,
                                       .reason = reason.text(),
                                       .imported = project.metadata.imported.has_value(),
                                       .reason_facts = reason.facts()};
  if (seen.imported || is_named(reason, FailureName::kUnfinishedSource)) return seen;
  const auto paths = project::build_project_paths(project.id, project.folder);
  seen.planner_enabled = TRY(pipeline::load_pipeline_state(paths)).planner_enabled;
  return seen;
}

// The recipe that adds to projects today.
constexpr uint32_t kRecipe = 2;

}  // namespace

JSON_RECORD(InspectReshootSource, required("projectId", &InspectReshootSource::project_id),
            optional("recipeVersion", &InspectReshootSource::recipe_version));
JSON_RECORD(ProbeReshootInput, required("projectId", &ProbeReshootInput::project_id),
            required("path", &ProbeReshootInput::path),
            required("inputType", &ProbeReshootInput::input_type),
            optional("recipeVersion", &ProbeReshootInput::recipe_version),
            optional("quality", &ProbeReshootInput::quality),
            optional("generationPolicy", &ProbeReshootInput::generation_policy),
            optional("videoAnalysis", &ProbeReshootInput::video_analysis));

Result<pipeline::BaseProjectInspection> inspect_reshoot_source(
    Services& services, const InspectReshootSource& question) {
  const Uuid id = TRY(base_project_id(question.project_id));
  const project::IndexedProject project = TRY(project::load_indexed_project(id));
  auto inspection = question.recipe_version == kRecipe
                        ? pipeline::inspect_base_project(id, services.closing)
                        : pipeline::check_reshoot_eligibility(id, services.closing);
  if (inspection || inspection.error().is_cancelled()) return inspection;
  return refused(project, inspection.error());
}

Result<pipeline::ReshootInputProbe> probe_reshoot_input(Services& services,
                                                        const ProbeReshootInput& question) {
  const Uuid id = TRY(base_project_id(question.project_id));
  const auto card = TRY(training_card(services));
  const pipeline::ReshootProbeRequest request{
      .base_project_id = id,
      .path = question.path,
      .input_type = question.input_type,
      .quality = question.quality.value_or(Quality::kBalanced),
      .policy = question.generation_policy.value_or(presets::GenerationPolicy()),
      .card = card};
  TRY(presets::validate_generation_policy(request.policy));
  TRY(pipeline::recall_video(question.video_analysis, question.path));
  process::RunContext run{.cancel = services.closing};
  return question.recipe_version == kRecipe
             ? pipeline::analyze_reshoot_materials(services.engines, request, run)
             : pipeline::check_reshoot_resolution(services.engines, request, run);
}

}  // namespace torvane::commands
