#include "pipeline/stages/publication.h"

#include "base/sha256.h"
#include "pipeline/publication/publish_output.h"
#include "pipeline/publication/published_output.h"
#include "pipeline/reshoot/connection_proof.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/state/source_messages.h"
#include "project/project_documents.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

uint64_t run_duration_ms(const project::ProjectMetadata& project, Time end) {
  const auto span = end - project.started_at.value_or(end);
  return std::max<int64_t>(std::chrono::floor<std::chrono::milliseconds>(span).count(), 0);
}

// The project's documents and the run's result, once the model is installed.
Result<> record_publication(Run& run, const PublicationTransaction& transaction) {
  const project::ProjectOutput& output = transaction.output;
  run.state.brush_complete = true;
  run.state.stage = PipelineStage::kCompleted;
  run.state.validated_output = output;
  project::ProjectMetadata& project = run.project;
  project.status = ProjectSummaryStatus::kCompleted;
  project.completed_at = transaction.committed_at;
  project.duration_ms =
      project.duration_ms.value_or(0) + run_duration_ms(project, *project.completed_at);
  project.failure_message.reset();
  project.output = output;
  TRY(save_pipeline_state(run.paths, run.state));
  TRY(project::save_project_metadata(run.paths, project));
  TRY(reconcile_project_views(run.paths.root, transaction.transaction_id));

  run.report(PipelineStage::kExporting, fmt::format("已发布 {} 个 Splat", output.splat_count), 1);
  run.report(PipelineStage::kCompleted, "全部处理完成", 1);
  run.result = PipelineResult{.project_id = run.paths.id.text(),
                              .project_path = run.paths.root,
                              .final_ply = output.final_ply,
                              .file_size = output.file_size,
                              .splat_count = output.splat_count,
                              .input_images = output.input_images,
                              .registered_images = output.registered_images,
                              .registered_ratio = output.registered_ratio,
                              .points3d = output.points3d,
                              .duration_ms = *project.duration_ms,
                              .completed_at = *project.completed_at,
                              .warning = partial_material_warning(run.inputs()),
                              .logs_directory = run.paths.logs_dir};
  return {};
}

}  // namespace

Result<> record_connection_proof(Run& run, const std::optional<std::string>& candidate_sha256) {
  auto proof =
      TRY(verify_reshoot_connection(run.state, TRY(current_sparse_model(run)), run.cancel()));
  if (!proof) return {};
  if (!run.state.reshoot) return incomplete_history_error();
  proof->candidate_sha256 = candidate_sha256;
  run.state.reshoot->connection_proof = std::move(proof);
  return save_pipeline_state(run.paths, run.state);
}

Result<> publish(Run& run) {
  run.report(PipelineStage::kExporting, "正在校验并发布 final.ply", 0);
  const project::ProjectOutput& validated = *run.state.validated_output;
  const auto found = TRY(reconstruction::check_brush_output_ply(run.candidate));
  if (found.file_size != validated.file_size || found.splat_count != validated.splat_count)
    return fail("Validated candidate output has changed");
  if (run.project.reshoot && !run.state.reshoot && !run.inputs().prepared)
    return incomplete_history_error();
  if (run.state.reshoot)
    TRY(record_connection_proof(run, TRY(sha256_file(run.candidate, run.cancel()))));

  const PublicationCandidate candidate{
      .file = run.candidate,
      .identity = {.attempt_id = run.candidate.parent_path().filename()},
      .output = validated};
  PublicationTransaction transaction =
      TRY(prepare_publication(run.paths.root, candidate, run.cancel()));
  TRY(publish_final_output(run.paths.root, transaction, run.cancel()));
  return record_publication(run, transaction);
}

Result<bool> recover_publication(Run& run) {
  if (!TRY(load_publication_transaction(run.paths.root))) return false;
  run.report(PipelineStage::kExporting, "正在恢复结果发布", 0);
  const auto transaction = TRY(finish_interrupted_publication(run.paths.root, run.cancel()));
  if (!transaction) return false;
  TRY(record_publication(run, *transaction));
  return true;
}

}  // namespace torvane::pipeline
