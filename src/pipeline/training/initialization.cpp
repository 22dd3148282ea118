#include "pipeline/training/initialization.h"

#include "base/sha256.h"
#include "base/text.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

using platform::FileKind;
using reconstruction::GaussianIdentity;
using Files = std::vector<InitializationFile>;

std::unexpected<Error> contract_failure(std::string_view reason) {
  return fail(fmt::format("Brush initialization contract: {}", reason));
}

bool is_complete(const GaussianIdentity& identity) {
  return identity.splat_count != 0 && identity.sh_degree <= 3 && is_sha256(identity.sha256);
}

Result<> check_complete(const std::optional<TrustedInitialization>& trusted) {
  if (!trusted || (is_complete(trusted->identity) && !trim(trusted->coordinate_frame_id).empty()))
    return {};
  return contract_failure("initialization identity is incomplete");
}

bool is_initialization_name(std::string_view name) {
  if (name == "init.ply") return true;
  constexpr std::string_view kWarm = "init.warm-", kEnd = ".ply";
  return name.starts_with(kWarm) && name.ends_with(kEnd) &&
         name.size() == kWarm.size() + 36 + kEnd.size() &&
         Uuid::parse(name.substr(kWarm.size(), 36));
}

Result<> scan_folder(const Path& folder, bool is_dataset, const CancelToken& cancel, Files& found) {
  for (const std::string& name : TRY(platform::list_folder(folder))) {
    TRY(cancel.check());
    const Path path = folder / name;
    const FileKind kind = TRY(platform::link_status(path)).kind;
    if (kind == FileKind::kLink) return fail("redirected entry in training dataset");
    if (kind == FileKind::kFolder) {
      TRY(scan_folder(path, false, cancel, found));
    } else if (is_dataset && is_initialization_name(name)) {
      const auto model = TRY(reconstruction::identify_initialization(path, cancel));
      found.push_back({.path = path, .identity = model.identity});
    } else if (equal_ignoring_case(path.extension().native(), ".ply")) {
      return fail("unrecognized PLY in training dataset");
    }
  }
  return {};
}

}  // namespace

std::unexpected<Error> initialization_provenance_error() {
  return fail("Training initialization provenance is missing or incompatible");
}

Result<> resolve_initialization_path(const Path& project, const Path& path) {
  if (!project.is_absolute() || !is_inside(path, project)) return initialization_provenance_error();
  Path step = tidy(project);
  Path rest = tidy(path).lexically_relative(step);
  if (rest == ".") rest.clear();
  auto next = rest.begin();
  while (true) {
    const auto status = platform::link_status(step);
    if (!status && !status.error().is_not_found()) return fail(status.error());
    if (status && status->kind == FileKind::kLink && !same_path(step, project / "work"))
      return initialization_provenance_error();
    if (next == rest.end()) return {};
    step /= *next++;
  }
}

Result<Files> scan_training_dataset(const Path& project, const Path& dataset,
                                    const CancelToken& cancel) {
  TRY(resolve_initialization_path(project, dataset));
  if (!platform::is_folder(dataset)) return fail("redirected or invalid dataset directory");
  Files found;
  TRY(scan_folder(dataset, true, cancel, found));
  return found;
}

Result<Files> check_training_initialization_ownership(
    const Path& project, const Path& dataset, const std::optional<TrustedInitialization>& trusted,
    const std::vector<GaussianIdentity>& owned, const CancelToken& cancel) {
  TRY(check_complete(trusted));
  Files ours;
  bool found = !trusted;
  for (InitializationFile& file : TRY(scan_training_dataset(project, dataset, cancel))) {
    const bool is_trusted = trusted && file.identity == trusted->identity;
    if (is_trusted && file.path == dataset / "init.ply") {
      found = true;
    } else if (is_trusted || std::ranges::find(owned, file.identity) != owned.end()) {
      ours.push_back(std::move(file));
    } else {
      return contract_failure("initialization file ownership is unproven");
    }
  }
  if (!found) return contract_failure("trusted initialization is missing or changed");
  return ours;
}

Result<> verify_initialization_before_start(const Path& project, const Path& dataset,
                                            const std::optional<TrustedInitialization>& trusted,
                                            const CancelToken& cancel) {
  TRY(check_complete(trusted));
  const auto files = scan_training_dataset(project, dataset, cancel);
  if (!files)
    return fail(files.error().with_io_context(
        "training_preparation_operation=prepare_initialization\n"
        "path_role=training_initialization\nio_substep=verify_before_start"));
  Files expected;
  if (trusted) expected.push_back({.path = dataset / "init.ply", .identity = trusted->identity});
  if (*files != expected)
    return contract_failure("visible initialization does not match the saved route");
  return {};
}

}  // namespace torvane::pipeline
