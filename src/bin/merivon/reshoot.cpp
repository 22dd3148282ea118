#include "bin/merivon/reshoot.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "pipeline/project_list/project_summary.h"
#include "pipeline/reshoot/base_project/new_project.h"
#include "project/project_documents.h"
#include "wording/dictionary.h"

namespace torvane::merivon {
namespace {

bool has_camera_relation(const pipeline::CaptureInput& capture) {
  return capture.projection == VideoProjection::kEquirectangular || capture.camera_relation;
}

// "--camera-relation same: Same", a line for each answer, in the words in which the window asks.
Error unanswered(FailureName name, std::string_view option, std::string_view question,
                 std::span<const std::string_view> answers, std::string_view message) {
  std::vector<std::string> lines;
  for (const std::string_view answer : answers) {
    const std::string key = fmt::format("{}.{}", question, answer);
    lines.push_back(
        fmt::format("{} {}: {}", option, answer, wording::localized_text(key, 0).english));
  }
  return named(name, Error::message(std::string(message)).with_advice(join(lines, "\n")));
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
  if (!std::ranges::all_of(captures.inputs.items, has_camera_relation))
    return fail(unanswered(FailureName::kCameraRelation, "--camera-relation", "reshoot.camera",
                           enum_names(CameraRelation()),
                           "CONFIRMATION_REQUIRED: --camera-relation is required for every "
                           "ordinary source"));
  console.run.report({.message = "Looking at the finished project"});
  const Uuid& id = *request.base_project;
  // One that was copied into the projects root joins the catalog when that is looked through.
  if (!project::load_indexed_project(id)) TRY(pipeline::build_project_overview());
  auto source = pipeline::validate_base_project(id, console.run.cancel);
  if (!source)
    return fail(about_project(source.error(), id).with_context("source project " + id.text()));
  pipeline::ConfirmedReshoot project{.source = *std::move(source)};
  project.inspection = TRY(pipeline::inspect_reshoot_source(project.source));
  if (!request.model_condition)
    return fail(unanswered(FailureName::kModelCondition, "--model-condition", "reshoot.condition",
                           enum_names(pipeline::ModelCondition()),
                           "CONFIRMATION_REQUIRED: --model-condition is required"));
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
