#include "mcp/inspection.h"

#include <deque>

#include "base/sha256.h"
#include "json/json.h"
#include "pipeline/inputs/authorized_paths.h"
#include "pipeline/inputs/capture_screening.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/inputs/request_validation.h"
#include "pipeline/reshoot/base_project/confirmation.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::mcp {
namespace {

using json::Value;
using pipeline::BaseProjectInspection;

// The latest inspections, so that an agent that asks again goes on where it was.
class KnownInspections {
 public:
  Inspection remember(Inspection inspection) {
    const std::lock_guard lock(mutex_);
    const auto known = std::ranges::find(inspections_, inspection.identity, &Inspection::identity);
    if (known != inspections_.end()) return *known;
    if (inspections_.size() == 64) inspections_.pop_front();
    inspections_.push_back(inspection);
    return inspection;
  }

 private:
  std::mutex mutex_;
  std::deque<Inspection> inspections_;
};

Result<std::string> identity_of(const Inspection& inspection) {
  json::Array captures, files;
  for (const auto& capture : inspection.captures) captures.push_back(TRY(json::to_value(capture)));
  for (const auto& analysis : inspection.analyses) files.emplace_back(analysis.identity);
  const auto& project = inspection.project;
  const Value policy = TRY(json::to_value(inspection.policy));
  const Value all =
      json::Array{std::move(captures), name_of(inspection.quality), policy,
                  project ? Value(project->source_identity) : Value(), std::move(files)};
  return sha256_text(TRY(json::compact_text(all)));
}

ServiceResult<BaseProjectInspection> inspect_project(const AgentContext& context, const Uuid& id) {
  const auto source = TRY(pipeline::validate_base_project(id, context.cancel));
  TRY(pipeline::authorize_base_project(source, context.input_roots));
  return TRY(pipeline::inspect_reshoot_source(source));
}

// No link in the folder leads out of it, not even to another folder that agents may read.
ServiceResult<> check_selected_folder(const Path& folder) {
  for (const std::string& name : TRY(platform::list_folder(folder)))
    if (!is_inside(TRY(platform::real_path(folder / name)), folder))
      return fail("PATH_NOT_AUTHORIZED",
                  "Redirected image escapes the selected input directory: " + shown(folder / name));
  return {};
}

}  // namespace

ServiceResult<Inspection> inspect(const AgentContext& context,
                                  const tasks::InspectCaptures& request) {
  static KnownInspections known;
  pipeline::GenerationInputs inputs = request.inputs;
  if (!std::holds_alternative<pipeline::CaptureInputs>(inputs.value))
    return std::unexpected(Error::of(Error::Kind::kColmapDisabled));
  TRY(pipeline::authorize_request_paths(inputs, context.input_roots));
  TRY(pipeline::refuse_colmap_inputs(inputs));
  TRY(pipeline::make_input_paths_absolute(inputs));

  Inspection found{.preflight_id = platform::random_uuid(),
                   .policy = request.generation_policy.value_or(presets::GenerationPolicy()),
                   .captures = std::get<pipeline::CaptureInputs>(inputs.value).items,
                   .quality = request.quality};
  found.policy = TRY(presets::current_policy(found.policy));
  if (request.base_project_id)
    found.project = TRY(inspect_project(context, *request.base_project_id));
  process::RunContext run = context.caller().context();
  for (const auto& capture : found.captures) {
    found.analyses.push_back(
        TRY(pipeline::look_at_capture(context.engines, capture, found.quality, found.policy, run)));
  }
  found.identity = TRY(identity_of(found));
  return known.remember(std::move(found));
}

ServiceResult<Inspection> inspect(const AgentContext& context, const tasks::InspectPath& request) {
  const Path path = TRY(pipeline::authorize_material_path(request.input_path, context.input_roots));
  TRY(pipeline::screen_material_paths({path}));
  if (platform::is_folder(path)) TRY(check_selected_folder(path));
  Inspection found =
      TRY(inspect(context, tasks::InspectCaptures{.inputs = pipeline::single_input(path),
                                                  .quality = request.quality,
                                                  .generation_policy = request.generation_policy,
                                                  .base_project_id = request.base_project_id}));
  found.identity = found.analyses[0].identity;
  found.single_path = true;
  return found;
}

}  // namespace torvane::mcp
