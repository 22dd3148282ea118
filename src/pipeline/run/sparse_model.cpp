#include "pipeline/run/sparse_model.h"

#include "pipeline/state/gps_manifest.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {

Result<Path> current_sparse_model(const Run& run) {
  const auto& gps = run.state.gps;
  if (!gps_checkpoint_usable(gps)) return run.authoritative_model();
  const Path placed = gps_model_path(run.paths.colmap_dir);
  if (TRY(reconstruction::hash_sparse_model_files(placed, run.cancel())) != gps->output_identity)
    return incomplete_history_error();
  return placed;
}

}  // namespace torvane::pipeline
