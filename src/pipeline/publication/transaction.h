// The record of a publication, work/publish-transaction.json. It says how far the project's
// final.ply is on its way from the old model to the new one, so that whatever stops the program, a
// later run can finish the publication or prove that it has happened.
//
//   prepared                the candidate is known by its digest; final.ply may be either model
//   outputInstalled         final.ply is the new model
//   committed               ... which was read again and proved
//   projectViewsReconciled  state.json and project.json say so, too
//   reconciled              and so does the task's record
#pragma once

#include "project/project_metadata.h"

namespace torvane::pipeline {

struct PublicationIdentity {
  std::optional<Uuid> run_id;
  std::string attempt_id;  // of the training that made the model
  std::optional<std::string> source_identity;
  std::optional<std::string> configuration_identity;

  static const json::Type& json();
};

struct PublicationTransaction {
  uint32_t version = 1;
  Uuid transaction_id;
  PublicationIdentity identity;
  PublicationPhase phase = PublicationPhase::kPrepared;
  Path candidate_relative_path;  // both in the project's folder
  Path destination_relative_path;
  std::string candidate_sha256;
  std::optional<std::string> output_sha256;  // of final.ply, once it is installed
  project::ProjectOutput output;
  Time started_at;
  std::optional<Time> committed_at;
  std::optional<Time> project_views_reconciled_at;
  std::optional<Time> reconciled_at;
  // What the system said of final.ply (FileStatus::changed) when it was read again and proved.
  std::optional<Time> output_changed_at;

  Path candidate(const Path& project) const { return project / candidate_relative_path; }
  Path destination(const Path& project) const { return project / destination_relative_path; }
  static const json::Type& json();
};

// Paths that leave the project's folder are refused, too.
Result<> validate_publication_transaction(const PublicationTransaction& transaction);

// A valid one; nothing where there is no file.
Result<std::optional<PublicationTransaction>> load_publication_transaction(const Path& project);
Result<> save_publication_transaction(const Path& project,
                                      const PublicationTransaction& transaction);
// Keeps a record that can't be acted upon out of the way, so that the model is published anew.
Result<> set_publication_aside(const Path& project);

}  // namespace torvane::pipeline
