#include "bin/merivon/reshoot.h"

#include "pipeline/reshoot/source/new_project.h"

namespace torvane::merivon {
namespace {

bool has_camera_relation(const pipeline::MaterialInput& capture) {
  return capture.projection == VideoProjection::kEquirectangular || capture.camera_relation;
}

}  // namespace

Result<Reshoot> prepare_reshoot(const Generate& request, const Captures& captures,
                                const Console& console) {
  if (!request.source_project) return Reshoot();
  if (!std::ranges::all_of(captures.materials.items, has_camera_relation))
    return fail("CONFIRMATION_REQUIRED: --camera-relation is required for every ordinary source");
  console.run.report({.message = "looking at the finished project"});
  pipeline::ConfirmedReshoot project;
  project.source = TRY_CONTEXT(
      pipeline::validate_reshoot_source_snapshot(*request.source_project, console.run.cancel),
      "source project " + request.source_project->text());
  project.inspection = TRY(pipeline::inspect_reshoot_source(project.source));
  if (!request.model_condition) return fail("CONFIRMATION_REQUIRED: --model-condition is required");
  TRY(pipeline::check_new_captures(console.engines, project, {captures.materials}, console.run));
  auto input_identity = TRY(pipeline::combined_input_identity(captures.materials));
  return Reshoot{pipeline::ReshootOptions{.condition = *request.model_condition,
                                          .allow_fallback = captures.policy.auto_retry_enabled,
                                          .source_identity = project.inspection.source_identity,
                                          .input_identity = std::move(input_identity),
                                          .projection = project.inspection.projection},
                 project.inspection.source_image_count};
}

}  // namespace torvane::merivon
