#include "pipeline/training/initial_model.h"

#include "media/working_files.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/training/initialization_receipt.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::pipeline {
namespace {

Result<> move_away(const Run& run, const std::vector<InitializationFile>& files) {
  const Path archive =
      run.paths.work_dir / "initialization-archive" / platform::random_uuid().text();
  TRY(platform::create_folders(archive));
  for (const InitializationFile& file : files) {
    const uint64_t size = TRY(platform::link_status(file.path)).size;
    TRY(reconstruction::verify_initialization(
        file.path, {.identity = file.identity, .file_size = size}, run.cancel()));
    TRY(move_to_archive(file.path, archive / file.path.filename(), run.cancel(),
                        platform::move_new));
  }
  return {};
}

Result<std::optional<TrustedInitialization>> place(Run& run) {
  const auto& plan = run.inputs().execution_plan;
  const auto* seed = plan ? std::get_if<GaussianSnapshotSeed>(&plan->training_seed.value) : nullptr;
  const Path target = run.dataset() / "init.ply";
  if (!seed) {
    TRY(archive_owned_initialization(run));
    return std::nullopt;
  }
  const Path source = run.paths.root / seed->relative_path;
  TrustedInitialization splats{
      .identity = TRY(reconstruction::identify_initialization(source, run.cancel())).identity,
      .coordinate_frame_id = seed->coordinate_frame_id};
  if (splats.identity.sha256 != seed->sha256) return initialization_provenance_error();
  const std::vector<InitializationFile> expected = {{.path = target, .identity = splats.identity}};
  if (TRY(scan_training_dataset(run.paths.root, run.dataset(), run.cancel())) == expected)
    return splats;
  TRY(archive_owned_initialization(run));
  // First the receipt: a file without one would be a stranger's.
  TRY(save_training_initialization(run.paths, run.state, run.dataset(), {splats.identity}));
  TRY(media::place_file(source, target, run.cancel()));
  return splats;
}

}  // namespace

Result<> archive_owned_initialization(const Run& run) {
  if (!platform::path_exists(run.dataset())) return {};
  const auto owned =
      TRY(read_initialization_receipt(run.paths, run.state, run.dataset(), run.cancel()));
  const auto files = TRY(check_training_initialization_ownership(run.paths.root, run.dataset(), {},
                                                                 owned, run.cancel()));
  if (!files.empty()) TRY(move_away(run, files));
  // It would speak of files that are gone, and be wrong for the next dataset.
  return platform::remove_file(initialization_receipt_file(run.dataset()));
}

Result<std::optional<TrustedInitialization>> place_initialization(Run& run) {
  if (!run.state.reshoot) return std::nullopt;
  auto splats = TRY_CONTEXT(place(run),
                            "training_preparation_operation=prepare_initialization\n"
                            "path_role=training_initialization");
  run.inputs().init_sh_degree.reset();
  if (splats) run.inputs().init_sh_degree = splats->identity.sh_degree;
  return splats;
}

}  // namespace torvane::pipeline
