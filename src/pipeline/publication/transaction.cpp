#include "pipeline/publication/transaction.h"

#include "base/text.h"
#include "json/record.h"
#include "platform/random.h"
#include "project/document.h"
#include "project/working_folders.h"

namespace torvane::pipeline {
namespace {

Path transaction_file(const Path& project) { return project / "work/publish-transaction.json"; }

// On every system that the project may be taken to.
bool stays_in_project(const Path& relative) {
  if (relative.empty() || relative.is_absolute() || *relative.begin() == ".") return false;
  return std::ranges::all_of(
      tidy(relative), [](const Path& component) { return is_plain_component(component.native()); });
}

}  // namespace

JSON_RECORD(PublicationIdentity, optional("runId", &PublicationIdentity::run_id),
            required("attemptId", &PublicationIdentity::attempt_id),
            optional("sourceIdentity", &PublicationIdentity::source_identity),
            optional("configurationIdentity", &PublicationIdentity::configuration_identity));

JSON_RECORD(PublicationTransaction, required("version", &PublicationTransaction::version),
            required("transactionId", &PublicationTransaction::transaction_id),
            required("identity", &PublicationTransaction::identity),
            required("phase", &PublicationTransaction::phase),
            required("candidateRelativePath", &PublicationTransaction::candidate_relative_path),
            required("destinationRelativePath", &PublicationTransaction::destination_relative_path),
            required("candidateSha256", &PublicationTransaction::candidate_sha256),
            optional("outputSha256", &PublicationTransaction::output_sha256),
            required("output", &PublicationTransaction::output),
            required("startedAt", &PublicationTransaction::started_at),
            optional("committedAt", &PublicationTransaction::committed_at),
            optional("projectViewsReconciledAt",
                     &PublicationTransaction::project_views_reconciled_at),
            optional("reconciledAt", &PublicationTransaction::reconciled_at),
            optional("outputChangedAt", &PublicationTransaction::output_changed_at));

Result<> validate_publication_transaction(const PublicationTransaction& transaction) {
  constexpr size_t kDigestLength = 64;
  if (transaction.version != 1)
    return fail(fmt::format("Unsupported publication transaction version {}", transaction.version));
  for (const Path* path :
       {&transaction.candidate_relative_path, &transaction.destination_relative_path})
    if (!stays_in_project(*path)) return fail(Error::unsupported_path(*path));
  if (trim(transaction.identity.attempt_id).empty())
    return fail("Publication attempt identity is empty");
  if (transaction.candidate_sha256.size() != kDigestLength ||
      transaction.output_sha256.value_or(transaction.candidate_sha256).size() != kDigestLength)
    return fail("Publication fingerprint is malformed");
  return {};
}

Result<std::optional<PublicationTransaction>> load_publication_transaction(const Path& project) {
  auto transaction = json::read_file<PublicationTransaction>(transaction_file(project));
  if (!transaction && transaction.error().is_not_found()) return std::nullopt;
  TRY(validate_publication_transaction(TRY(transaction)));
  // A link may lead from there to somebody else's files.
  const Path folder = transaction->destination(project).parent_path();
  if (platform::path_exists(folder)) TRY(project::resolve_in_project(project, folder));
  return *std::move(transaction);
}

Result<> save_publication_transaction(const Path& project,
                                      const PublicationTransaction& transaction) {
  return project::save_json_document(transaction_file(project), transaction);
}

Result<> set_publication_aside(const Path& project) {
  const std::string name =
      fmt::format("publish-transaction.rebuild-required-{}.json", platform::random_uuid().text());
  return platform::move_replacing(transaction_file(project), project / "work" / name);
}

}  // namespace torvane::pipeline
