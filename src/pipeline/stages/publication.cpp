#include "pipeline/stages/publication.h"

#include "base/sha256.h"
#include "pipeline/publication/publication_check.h"
#include "pipeline/publication/publication_record.h"
#include "pipeline/publication/publish_output.h"
#include "pipeline/recovery/finished_work.h"
#include "pipeline/reshoot/connection_proof.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

Result<> finish(Run& run, const PublicationTransaction& transaction) {
  run.result = TRY(record_publication(run.paths, run.state, run.project, transaction));
  remove_finished_work(run.paths);
  run.report(PipelineStage::kExporting,
             fmt::format("已发布 {} 个 Splat", transaction.output.splat_count), 1);
  run.report(PipelineStage::kCompleted, "全部处理完成", 1);
  return {};
}

}  // namespace

Result<> record_connection_proof(Run& run, const Path& sparse_model,
                                 const std::optional<std::string>& candidate_sha256) {
  auto proof = TRY(verify_reshoot_connection(run.state, sparse_model, run.cancel()));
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
    TRY(record_connection_proof(run, TRY(current_sparse_model(run)),
                                TRY(sha256_file(run.candidate, run.cancel()))));

  const PublicationCandidate candidate{
      .file = run.candidate,
      .identity = {.attempt_id = run.candidate.parent_path().filename()},
      .output = validated};
  PublicationTransaction transaction =
      TRY(prepare_publication(run.paths.root, candidate, run.cancel()));
  TRY(publish_final_output(run.paths.root, transaction, run.cancel()));
  return finish(run, transaction);
}

Result<bool> recover_publication(Run& run) {
  const auto found = load_publication_transaction(run.paths.root);
  if (found && !*found) return false;
  run.report(PipelineStage::kExporting, "正在恢复结果发布", 0);
  const auto transaction = TRY(finish_interrupted_publication(run.paths.root, run.cancel()));
  if (!transaction) return false;
  TRY(finish(run, *transaction));
  return true;
}

}  // namespace torvane::pipeline
