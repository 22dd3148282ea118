// Is the final.ply on the disk the one that was published? Asked by everyone who shows or goes on
// from a result.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/publication/transaction.h"

namespace torvane::pipeline {

enum class PublishedState {
  kNone,  // no publication was committed
  kMissing,
  kDamaged,   // no model can be read from it any more
  kMismatch,  // somebody has put another model there
  kVerified,
};

struct PublishedOutput {
  PublishedState state = PublishedState::kNone;
  std::optional<Error> failure;                       // unless it is verified, or none is there
  std::optional<PublicationTransaction> transaction;  // of the verified model
};

// Reads the whole model.
Result<PublishedOutput> check_published_output(const Path& project, const CancelToken& cancel = {});

// The same for a look at many projects: only a model that somebody has touched since it was last
// proved is read again. That it was proved is remembered in the publication's record.
Result<PublishedOutput> prove_published_output(const Path& project, const CancelToken& cancel);

// The project has a finished result, and it is still there. Also for projects that are older than
// publications, and for imported models.
Result<bool> verify_project_output(const Path& project, const project::ProjectMetadata& metadata,
                                   const CancelToken& cancel = {});

// Size and splats are those of the transaction's result, and the content has this digest.
Result<> verify_installed_output(const Path& file, const PublicationTransaction& transaction,
                                 std::string_view sha256, const CancelToken& cancel);
// final.ply is the installed one, by the digest that the transaction recorded then.
Result<> require_verified_output(const Path& project, const PublicationTransaction& transaction,
                                 const CancelToken& cancel);

// Records that the project's documents, or the task's record too, tell of the committed model.
// Repeated calls keep the first time.
Result<> reconcile_project_views(const Path& project, const Uuid& transaction_id);
Result<> reconcile_publication(const Path& project, const Uuid& transaction_id);

}  // namespace torvane::pipeline
