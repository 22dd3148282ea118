#include "pipeline/training/initial_model.h"

#include "media/working_files.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/training/initialization_receipt.h"
#include "pipeline/training/uncovered_points.h"
#include "platform/files.h"
#include "platform/random.h"
#include "reconstruction/splats/export_view.h"

namespace torvane::pipeline {
namespace {

// Only while they are prepared.
constexpr const char* kPlacedSplats = "placed-initialization.ply";
constexpr const char* kGrownSplats = "grown-initialization.ply";

Result<> check_unchanged(const InitializationFile& file, const CancelToken& cancel) {
  const uint64_t size = TRY(platform::link_status(file.path)).size;
  return reconstruction::verify_initialization(
      file.path, {.identity = file.identity, .file_size = size}, cancel);
}

Result<> check_free(const Path& target) {
  const auto status = platform::link_status(target);
  if (status) return fail("initialization archive target already exists");
  if (status.error().is_not_found()) return {};
  return fail(status.error());
}

Result<> move_away(const Run& run, const std::vector<InitializationFile>& files) {
  const Path archive =
      run.paths.work_dir / "initialization-archive" / platform::random_uuid().text();
  TRY_CONTEXT(platform::create_folders(archive), "io_substep=create_initialization_archive");
  for (const InitializationFile& file : files) {
    const Path target = archive / file.path.filename();
    TRY_CONTEXT(check_unchanged(file, run.cancel()), "io_substep=revalidate_owned_file");
    TRY_CONTEXT(check_free(target), "io_substep=inspect_archive_target");
    TRY_CONTEXT(
        move_to_archive(
            file.path, target, run.cancel(), [](const RetryArchiveIo&) {}, platform::move_new),
        "io_substep=archive_owned_file");
  }
  return {};
}

// The splats as this run's model stands: it may have been placed by GPS positions.
Result<Path> prepare_splats(const Run& run, const GaussianSnapshotSeed& seed) {
  const Path source = run.paths.root / seed.relative_path;
  const auto found = TRY(reconstruction::identify_initialization(source, run.cancel()));
  if (found.identity.sha256 != seed.sha256) return initialization_provenance_error();
  const auto placement = gps_placement(run.state.gps);
  if (!placement) return source;
  const Path placed = run.paths.brush_dir / kPlacedSplats;
  TRY(platform::remove_file(placed));
  TRY(write_placed_splats(source, *placement, placed, run.cancel()));
  return placed;
}

Result<std::optional<TrustedInitialization>> place(Run& run) {
  const auto& plan = run.inputs().execution_plan;
  const auto* seed = plan ? std::get_if<GaussianSnapshotSeed>(&plan->training_seed.value) : nullptr;
  if (!seed) {
    TRY(archive_owned_initialization(run));
    return std::nullopt;
  }
  const Path target = run.dataset() / "init.ply", grown = run.paths.brush_dir / kGrownSplats;
  Path splats = TRY(prepare_splats(run, *seed));
  TRY(platform::remove_file(grown));
  const uint64_t new_splats =
      TRY(add_uncovered_points(splats, run.dataset() / "sparse/0", grown, run.cancel()));
  if (new_splats > 0) splats = grown;
  const TrustedInitialization trusted{
      .identity = TRY(reconstruction::identify_initialization(splats, run.cancel())).identity,
      .coordinate_frame_id = seed->coordinate_frame_id,
      .new_splats = new_splats};
  const std::vector<InitializationFile> expected = {{.path = target, .identity = trusted.identity}};
  if (TRY(scan_training_dataset(run.paths.root, run.dataset(), run.cancel())) == expected)
    return trusted;
  TRY(archive_owned_initialization(run));
  // First the receipt: a file without one would be a stranger's.
  TRY(save_training_initialization(run.paths, run.state, run.dataset(), {trusted.identity}));
  TRY(media::place_file(splats, target, run.cancel()));
  return trusted;
}

}  // namespace

Result<> write_placed_splats(const Path& splats, const reconstruction::Similarity& placement,
                             const Path& target, const CancelToken& cancel) {
  const reconstruction::ModelEdits edits{
      .transform = reconstruction::from_file_frame(placement.rotation, placement.scale,
                                                   placement.translation)};
  return TRY(reconstruction::ExportView::open(splats, edits, cancel)).write_new(target, cancel);
}

Result<> archive_owned_initialization(const Run& run,
                                      const std::optional<TrustedInitialization>& kept) {
  if (!platform::path_exists(run.dataset())) return {};
  const auto owned =
      TRY(read_initialization_receipt(run.paths, run.state, run.dataset(), run.cancel()));
  const auto files = TRY_CONTEXT(check_training_initialization_ownership(
                                     run.paths.root, run.dataset(), kept, owned, run.cancel()),
                                 "io_substep=validate_owned_files");
  if (!files.empty()) TRY(move_away(run, files));
  if (kept)
    return save_training_initialization(run.paths, run.state, run.dataset(), {kept->identity});
  // It would speak of files that are gone, and be wrong for the next dataset.
  return platform::remove_file(initialization_receipt_file(run.dataset()));
}

Result<std::optional<TrustedInitialization>> place_initialization(Run& run) {
  if (!run.state.reshoot) return std::nullopt;
  auto splats =
      TRY_CONTEXT(place(run), fmt::format("training_preparation_operation={}_initialization\n"
                                          "path_role=training_initialization",
                                          gps_placement(run.state.gps) ? "transform" : "copy"));
  for (const char* name : {kPlacedSplats, kGrownSplats})
    (void)platform::remove_file(run.paths.brush_dir / name);
  run.inputs().init_sh_degree.reset();
  if (splats) run.inputs().init_sh_degree = splats->identity.sh_degree;
  return splats;
}

}  // namespace torvane::pipeline
