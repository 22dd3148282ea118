#include "commands/projects/estimate_runtime.h"

#include "commands/one_project.h"
#include "commands/settings/graphics_cards.h"
#include "json/record.h"
#include "pipeline/estimates/unfinished_run_estimate.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"

namespace torvane::commands {

JSON_RECORD(EstimateProjectRuntime, required("projectId", &EstimateProjectRuntime::project_id),
            optional("gpuSelection", &EstimateProjectRuntime::gpu_selection));

Result<pipeline::RuntimeEstimate> estimate_project_runtime(Services& services,
                                                           const EstimateProjectRuntime& request) {
  const auto project = TRY(project::load_indexed_project(TRY(read_project_id(request.project_id))));
  const auto state =
      TRY(pipeline::load_pipeline_state(project::build_project_paths(project.id, project.folder)));
  process::RunContext run{.cancel = services.closing};
  return pipeline::estimate_unfinished_run(
      services.engines, state, project.metadata.source_path.value_or(""),
      TRY(training_card(services, request.gpu_selection)), run);
}

}  // namespace torvane::commands
