#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {

Result<> prepare_training_dataset(Run& run) {
  run.report(PipelineStage::kTrainingSplats, "正在准备训练图片", 0);
  TRY(platform::remove_tree(run.dataset()));
  TRY(platform::create_folders(run.dataset() / "images"));
  const auto model = TRY(reconstruction::load_validated_sparse_model(run.authoritative_model()));
  for (const auto& image : model.images)
    TRY(platform::link_or_copy_new(run.paths.frames_dir / image.name,
                                   run.dataset() / "images" / image.name, run.cancel()));
  return reconstruction::write_colmap_model_binary(model, run.dataset() / "sparse/0");
}

}  // namespace torvane::pipeline
