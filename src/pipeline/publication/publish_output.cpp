#include "pipeline/publication/publish_output.h"

#include "base/log.h"
#include "base/sha256.h"
#include "pipeline/publication/publication_check.h"
#include "pipeline/state/state_file.h"
#include "platform/files.h"
#include "platform/random.h"
#include "project/document.h"
#include "project/working_folders.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::pipeline {
namespace {

Result<Path> relative_to(const Path& project, const Path& file) {
  if (!is_inside(file, project)) return fail(Error::unsupported_path(file));
  return tidy(file).lexically_relative(tidy(project));
}

// Beside the destination, so that it can take its place at once.
Path copy_path(const Path& project, const PublicationTransaction& transaction) {
  const Path destination = transaction.destination(project);
  return destination.parent_path() / fmt::format(".publication-{}-{}.tmp",
                                                 transaction.transaction_id.text(),
                                                 destination.filename().native());
}

// A second name for the candidate, and for nothing else.
Result<> copy_candidate(const Path& candidate, const Path& copy, std::string_view sha256,
                        const CancelToken& cancel) {
  TRY(platform::link_or_copy_new(candidate, copy, cancel));
  if (TRY(sha256_file(copy, cancel)) != sha256)
    return fail("Publication candidate changed while it was being copied");
  return cancel.check();
}

Result<> commit(const Path& project, PublicationTransaction& transaction,
                const CancelToken& cancel) {
  TRY(require_verified_output(project, transaction, cancel));
  transaction.phase = PublicationPhase::kCommitted;
  if (!transaction.committed_at) transaction.committed_at = now();
  return save_publication_transaction(project, transaction);
}

Result<> record_installed(const Path& project, PublicationTransaction& transaction) {
  transaction.output_sha256 = transaction.candidate_sha256;
  transaction.phase = PublicationPhase::kOutputInstalled;
  return save_publication_transaction(project, transaction);
}

// final.ply may have taken the candidate's place just before the program ended.
Result<> recognise_installed(const Path& project, PublicationTransaction& transaction,
                             const CancelToken& cancel) {
  TRY(verify_installed_output(transaction.destination(project), transaction,
                              transaction.candidate_sha256, cancel));
  TRY(record_installed(project, transaction));
  return commit(project, transaction, cancel);
}

Result<> finish(const Path& project, PublicationTransaction& transaction,
                const CancelToken& cancel) {
  if (transaction.phase == PublicationPhase::kOutputInstalled)
    return commit(project, transaction, cancel);
  if (transaction.phase > PublicationPhase::kOutputInstalled)
    return require_verified_output(project, transaction, cancel);
  if (platform::path_exists(transaction.candidate(project)))
    return publish_final_output(project, transaction, cancel);
  return recognise_installed(project, transaction, cancel);
}

// Whatever it told is lost, unlike a record that tells of something else than this program knows.
bool is_unreadable(const Error& error) {
  return error.io_kind() || error.kind() == Error::Kind::kUnparsableOutput;
}

}  // namespace

Result<PublicationTransaction> prepare_publication(const Path& project,
                                                   const PublicationCandidate& candidate,
                                                   const CancelToken& cancel) {
  PublicationTransaction transaction{.transaction_id = platform::random_uuid(),
                                     .identity = candidate.identity,
                                     .destination_relative_path = "final.ply",
                                     .output = candidate.output,
                                     .started_at = now()};
  transaction.candidate_relative_path = TRY(relative_to(project, candidate.file));
  if (transaction.candidate_relative_path == transaction.destination_relative_path)
    return fail("Publication candidate and destination must be different files");
  const auto model = TRY(reconstruction::check_brush_output_ply(candidate.file));
  transaction.output.final_ply = transaction.destination(project);
  transaction.output.file_size = model.file_size;
  transaction.output.splat_count = model.splat_count;
  transaction.candidate_sha256 = TRY(sha256_file(candidate.file, cancel));
  TRY(validate_publication_transaction(transaction));
  TRY(save_publication_transaction(project, transaction));
  return transaction;
}

Result<> publish_final_output(const Path& project, PublicationTransaction& transaction,
                              const CancelToken& cancel) {
  TRY(validate_publication_transaction(transaction));
  const Path candidate = transaction.candidate(project);
  if (TRY(sha256_file(candidate, cancel)) != transaction.candidate_sha256)
    return fail("Publication candidate changed after it was prepared");
  const auto model = TRY(reconstruction::check_brush_output_ply(candidate));
  if (model.file_size != transaction.output.file_size ||
      model.splat_count != transaction.output.splat_count)
    return fail("Publication candidate no longer matches its prepared result summary");

  const Path destination = transaction.destination(project);
  const Path copy = copy_path(project, transaction);
  TRY(platform::remove_file(copy));  // of an attempt that was killed
  if (const auto copied = copy_candidate(candidate, copy, transaction.candidate_sha256, cancel);
      !copied) {
    (void)platform::remove_file(copy);
    return copied;
  }
  if (const auto installed = project::run_atomic_publication(copy, destination); !installed) {
    (void)platform::remove_file(copy);
    return installed;
  }
  TRY(platform::remove_file(copy));  // it stays where the destination was the same file already
  // From here on a cancel comes too late: the new model is there.
  TRY(verify_installed_output(destination, transaction, transaction.candidate_sha256, {}));
  TRY(record_installed(project, transaction));
  return commit(project, transaction, {});
}

Result<std::optional<PublicationTransaction>> finish_interrupted_publication(
    const Path& project, const CancelToken& cancel) {
  auto transaction = load_publication_transaction(project);
  if (!transaction && is_unreadable(transaction.error())) {
    log::warning("pipeline::publication", "publishing anew: {}", transaction.error().text());
    TRY(set_publication_aside(project));
    return std::nullopt;
  }
  if (!transaction) {
    log::warning("pipeline::publication", "{}", transaction.error().text());
    return incomplete_history_error();
  }
  if (!*transaction) return std::nullopt;
  const bool was_installed = (*transaction)->phase >= PublicationPhase::kOutputInstalled;
  const auto finished = finish(project, **transaction, cancel);
  if (finished) return *std::move(transaction);
  // A model that is gone or another one can't be proved by waiting; the project can make it again.
  // But a published model that somebody has changed since is theirs: it is not replaced, and one
  // that can't be read any more is kept.
  const Error& failure = finished.error();
  const bool is_damaged = failure.kind() == Error::Kind::kDamaged;
  const bool is_other = failure.kind() == Error::Kind::kProcessFailed && !was_installed;
  if (!failure.is_not_found() && !is_damaged && !is_other) return fail(failure);
  log::warning("pipeline::publication", "publishing anew: {}", failure.text());
  if (is_damaged && was_installed) TRY(project::set_aside((*transaction)->destination(project)));
  TRY(platform::remove_file(copy_path(project, **transaction)));
  TRY(set_publication_aside(project));
  return std::nullopt;
}

}  // namespace torvane::pipeline
