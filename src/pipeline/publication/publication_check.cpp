#include "pipeline/publication/publication_check.h"

#include "base/failure_name.h"
#include "base/sha256.h"
#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "project/project_model.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

Error foreign_model(std::string message) {
  return named(FailureName::kForeignModel, Error::message(std::move(message)));
}

// What is wrong with the file; nothing when it is the one.
Result<std::optional<Error>> find_mismatch(const Path& file,
                                           const PublicationTransaction& transaction,
                                           std::string_view sha256, const CancelToken& cancel) {
  const auto found = TRY(reconstruction::check_brush_output_ply(file));
  const project::ProjectOutput& output = transaction.output;
  if (found.file_size != output.file_size || found.splat_count != output.splat_count)
    return foreign_model("Published final.ply does not match its committed result summary");
  if (TRY(sha256_file(file, cancel)) != sha256)
    return foreign_model("Published final.ply does not belong to this publication attempt");
  return std::nullopt;
}

Result<PublishedOutput> verify(const Path& project, const PublicationTransaction& transaction,
                               const CancelToken& cancel) {
  if (!transaction.output_sha256) {
    return PublishedOutput{
        .state = PublishedState::kMismatch,
        .failure = Error::message("Committed publication is missing its output fingerprint")};
  }
  const auto mismatch = find_mismatch(transaction.destination(project), transaction,
                                      *transaction.output_sha256, cancel);
  if (!mismatch && mismatch.error().is_not_found())
    return PublishedOutput{
        .state = PublishedState::kMissing,
        .failure = Error::io(IoKind::kNotFound, "Published final.ply is missing")};
  if (!mismatch && mismatch.error().kind() == Error::Kind::kDamaged)
    return PublishedOutput{.state = PublishedState::kDamaged, .failure = mismatch.error()};
  if (auto found = TRY(mismatch))
    return PublishedOutput{.state = PublishedState::kMismatch, .failure = std::move(found)};
  return PublishedOutput{.state = PublishedState::kVerified, .transaction = transaction};
}

Result<PublicationTransaction> load_committed(const Path& project, const Uuid& transaction_id,
                                              const char* too_early) {
  auto transaction = TRY(load_publication_transaction(project));
  if (!transaction) return fail("Publication transaction is missing");
  if (transaction->transaction_id != transaction_id)
    return fail("Publication transaction identity changed before reconciliation");
  if (transaction->phase < PublicationPhase::kCommitted) return fail(too_early);
  TRY(require_verified_output(project, *transaction, {}));
  return *std::move(transaction);
}

}  // namespace

Result<PublishedOutput> check_published_output(const Path& project, const CancelToken& cancel) {
  const auto transaction = TRY(load_publication_transaction(project));
  if (!transaction || transaction->phase < PublicationPhase::kCommitted) return PublishedOutput{};
  return verify(project, *transaction, cancel);
}

Result<PublishedOutput> prove_published_output(const Path& project, const CancelToken& cancel) {
  auto transaction = TRY(load_publication_transaction(project));
  if (!transaction || transaction->phase < PublicationPhase::kCommitted) return PublishedOutput{};
  const auto model = platform::file_status(transaction->destination(project));
  const auto& known = transaction->output_changed_at;
  const bool untouched = model && model->size == transaction->output.file_size &&
                         (known ? model->changed == *known
                                : model->changed <= transaction->committed_at.value_or(Time()));
  if (untouched)
    return PublishedOutput{.state = PublishedState::kVerified, .transaction = transaction};

  PublishedOutput output = TRY(verify(project, *transaction, cancel));
  if (output.state != PublishedState::kVerified) return output;
  transaction->output_changed_at = model->changed;
  // Where nothing can be written it is read again next time.
  (void)save_publication_transaction(project, *transaction);
  return output;
}

Result<bool> verify_project_output(const Path& project, const project::ProjectMetadata& metadata,
                                   const CancelToken& cancel) {
  if (project::is_used_in_place(metadata))
    return project::external_source_is_unchanged(*metadata.imported);
  if (metadata.imported) return project::model_agrees_with_record(project, metadata);
  const auto published = check_published_output(project, cancel);
  TRY(cancel.check());
  if (!published) return false;
  if (published->state != PublishedState::kNone)
    return published->state == PublishedState::kVerified;
  // Without a record of any publication the project may have been finished before there were any.
  const auto transaction = load_publication_transaction(project);
  if (!transaction || *transaction) return false;
  const auto state = TRY(load_pipeline_state(project::build_project_paths(metadata.id, project)));
  return state.stage == PipelineStage::kCompleted && state.brush_complete &&
         project::model_agrees_with_record(project, metadata);
}

Result<> verify_installed_output(const Path& file, const PublicationTransaction& transaction,
                                 std::string_view sha256, const CancelToken& cancel) {
  if (const auto mismatch = TRY(find_mismatch(file, transaction, sha256, cancel)))
    return fail(*mismatch);
  return {};
}

Result<> require_verified_output(const Path& project, const PublicationTransaction& transaction,
                                 const CancelToken& cancel) {
  const PublishedOutput output = TRY(verify(project, transaction, cancel));
  return output.failure ? fail(*output.failure) : Result<>();
}

Result<> reconcile_project_views(const Path& project, const Uuid& transaction_id) {
  PublicationTransaction transaction = TRY(load_committed(
      project, transaction_id, "Project views cannot be reconciled before publication commits"));
  if (transaction.phase != PublicationPhase::kCommitted) return {};
  transaction.phase = PublicationPhase::kProjectViewsReconciled;
  if (!transaction.project_views_reconciled_at) transaction.project_views_reconciled_at = now();
  return save_publication_transaction(project, transaction);
}

Result<> reconcile_publication(const Path& project, const Uuid& transaction_id) {
  PublicationTransaction transaction = TRY(load_committed(
      project, transaction_id, "Publication cannot be reconciled before its result is committed"));
  transaction.phase = PublicationPhase::kReconciled;
  if (!transaction.reconciled_at) transaction.reconciled_at = now();
  return save_publication_transaction(project, transaction);
}

}  // namespace torvane::pipeline
