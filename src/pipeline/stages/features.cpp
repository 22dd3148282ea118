#include "reconstruction/mapping/features.h"

#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "presets/quality_settings.h"

namespace torvane::pipeline {

Result<> extract_features(Run& run) {
  run.report(PipelineStage::kExtractingFeatures, "正在提取画面信息", 0);
  TRY(platform::remove_file(run.database()));
  const auto settings = presets::automatic_quality_settings(run.state.preset);
  for (size_t i = 0; i < run.inputs().sources.size(); ++i) {
    const Path list = run.paths.colmap_dir / fmt::format("source-{}-group-0.txt", i);
    std::string names;
    for (const std::string& name : run.inputs().sources[i].names) names += name + '\n';
    TRY(platform::remove_file(list));
    TRY(platform::write_new_file(list, names));
    TRY(reconstruction::run_colmap_feature_extractor(
        {.database = run.database(),
         .images = run.paths.colmap_frames_dir,
         .image_list = list,
         .gpu = run.colmap_gpu(),
         .max_image_size = settings.sfm_max_image_size,
         .max_features = settings.automatic.sfm_max_features},
        run.engine_step("colmap.log"), run.context));
  }
  return {};
}

}  // namespace torvane::pipeline
