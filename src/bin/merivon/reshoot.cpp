#include "bin/merivon/reshoot.h"

#include "bin/merivon/questions.h"
#include "pipeline/project_list/project_summary.h"
#include "pipeline/reshoot/base_project/new_project.h"
#include "project/project_documents.h"

namespace torvane::merivon {
namespace {

// The first of them asks; the others would come next.
Error unanswered(std::span<const FailureName> questions, std::string message) {
  return named(questions[0], Error::coded("CONFIRMATION_REQUIRED", std::move(message)))
      .with_advice(options_for(questions, questions[0]));
}

// The user knows the project by its folder.
Error about_project(const Error& error, const Uuid& id) {
  const auto project = project::load_indexed_project(id);
  return project ? error.about(project->folder) : error;
}

}  // namespace

Result<Reshoot> prepare_reshoot(const Generate& request, const Captures& captures,
                                const Console& console) {
  if (!request.base_project) return Reshoot();
  const auto open = open_questions(request, captures);
  if (std::ranges::count(open, FailureName::kCameraRelation) > 0)
    return fail(unanswered(open,
                           "--camera-relation is required for every "
                           "ordinary source"));
  console.run.report({.message = "Looking at the finished project"});
  const Uuid& id = *request.base_project;
  // One that was copied into the projects root joins the catalog when that is looked through.
  if (!project::load_indexed_project(id)) TRY(pipeline::build_project_overview());
  auto source = pipeline::validate_base_project(id, console.run.cancel);
  if (!source) return fail(about_project(source.error(), id));
  pipeline::ConfirmedReshoot project{.source = *std::move(source)};
  project.inspection = TRY(pipeline::inspect_reshoot_source(project.source));
  if (!request.model_condition) return fail(unanswered(open, "--model-condition is required"));
  TRY(pipeline::check_new_captures(console.engines, project, {captures.inputs}, console.run));
  auto input_identity = TRY(pipeline::combined_input_identity(captures.inputs));
  return Reshoot{pipeline::ReshootOptions{.condition = *request.model_condition,
                                          .allow_fallback = captures.policy.auto_retry_enabled,
                                          .source_identity = project.inspection.source_identity,
                                          .input_identity = std::move(input_identity),
                                          .projection = project.inspection.projection},
                 project.inspection.source_image_count};
}

}  // namespace torvane::merivon
