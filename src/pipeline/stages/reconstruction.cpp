#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/mapping/mapper.h"
#include "reconstruction/mapping/mapper_output.h"

namespace torvane::pipeline {

Result<> reconstruct(Run& run) {
  run.report(PipelineStage::kReconstructing, "正在还原拍摄场景", 0);
  const Path output = run.paths.colmap_dir / "sparse-attempt-0";
  TRY(platform::remove_tree(output));
  TRY(reconstruction::run_colmap_mapper(
      {.database = run.database(), .images = run.paths.colmap_frames_dir, .output = output},
      {.version = run.state.ba_policy_version, .gpu = run.colmap_gpu()},
      run.engine_step("colmap.log"), run.context));
  const auto model = TRY(reconstruction::find_mapper_model(output, run.cancel()));
  if (!model) return fail("稀疏重建没有可用的注册图像或三维点");
  return reconstruction::write_colmap_model_binary(
      TRY(reconstruction::load_validated_sparse_model(model->folder)), run.authoritative_model());
}

// Which sources joined is not looked at yet: whatever the mapper has placed is accepted.
Result<> accept_reconstruction(Run&) { return {}; }

}  // namespace torvane::pipeline
