// Brings a trained model into the place of the project's final.ply. Whenever that stops, be it by a
// crash or a full disk, final.ply is the old or the new model, whole.
#pragma once

#include "base/cancel_token.h"
#include "pipeline/publication/transaction.h"

namespace torvane::pipeline {

// What is to become final.ply. The result summary holds everything but the model's own facts.
struct PublicationCandidate {
  Path file;  // in the project's folder
  PublicationIdentity identity;
  project::ProjectOutput output;
};

// Proves the candidate and writes the transaction's record. Nothing else has changed yet.
Result<PublicationTransaction> prepare_publication(const Path& project,
                                                   const PublicationCandidate& candidate,
                                                   const CancelToken& cancel);

// From a prepared transaction to a committed one.
Result<> publish_final_output(const Path& project, PublicationTransaction& transaction,
                              const CancelToken& cancel);

// Finishes what an earlier run has left: the committed transaction. Nothing when there is none, or
// when its model can't be had any more and has to be published anew; the record then lies aside,
// and so does a final.ply that is damaged. One that somebody has changed since is a failure.
Result<std::optional<PublicationTransaction>> finish_interrupted_publication(
    const Path& project, const CancelToken& cancel);

}  // namespace torvane::pipeline
