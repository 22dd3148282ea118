#include "reconstruction/mapping/matching.h"

#include "pipeline/stages/stages.h"

namespace torvane::pipeline {

Result<> match_pictures(Run& run) {
  run.report(PipelineStage::kMatching, "正在匹配图像", 0);
  return reconstruction::run_colmap_exhaustive_matcher(
      {.database = run.database(), .gpu = run.colmap_gpu()}, run.engine_step("colmap.log"),
      run.context);
}

}  // namespace torvane::pipeline
