#include "pipeline/stages/features.h"

#include "base/text.h"
#include "media/panorama_sizes.h"
#include "media/pictures/image_projection.h"
#include "media/working_files.h"
#include "pipeline/recovery/working_database.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/stages/feature_inputs.h"
#include "pipeline/stages/focal_lengths.h"
#include "pipeline/stages/source_cameras.h"
#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "presets/reconstruction_settings.h"
#include "process/adjusted_progress.h"
#include "reconstruction/mapping/feature_database.h"
#include "reconstruction/mapping/features.h"

namespace torvane::pipeline {
namespace {

// Of captures that are added to a finished project.
void assign_camera(const Run& run, PreparedCapture& source, const SourceCameras& cameras) {
  if (cameras.groups.empty()) return;
  source.camera_assignment = CameraAssignment{.reused_camera_id = cameras.reused_camera};
  run.report(PipelineStage::kExtractingFeatures, cameras.reused_camera ? "补拍相机设置：沿用原设置"
                                                 : cameras.unlike
                                                     ? "补拍相机设置：条件不兼容，独立处理"
                                                     : "补拍相机设置：独立处理");
}

Result<std::vector<CameraGroup>> group_by_camera(Run& run) {
  std::vector<CameraGroup> groups;
  std::vector<PreparedCapture>& sources = run.inputs().sources;
  for (size_t i = 0; i < sources.size(); ++i) {
    SourceCameras cameras =
        TRY(find_source_cameras(run.inputs(), sources[i], run.paths, run.cancel()));
    if (find_base_project(sources)) assign_camera(run, sources[i], cameras);
    for (size_t k = 0; k < cameras.groups.size(); ++k)
      groups.push_back({i, k, std::move(cameras.groups[k]), cameras.reused_camera});
  }
  return groups;
}

}  // namespace

Result<> record_cameras(Run& run) {
  const auto cameras = TRY(reconstruction::read_image_cameras(run.database()));
  for (PreparedCapture& source : run.inputs().sources) {
    std::set<uint32_t> ids;
    for (const std::string& name : source.names)
      if (const auto camera = cameras.find(name); camera != cameras.end())
        ids.insert(camera->second);
    source.camera_ids.assign(ids.begin(), ids.end());
  }
  return {};
}

Result<> extract_group_features(Run& run, const CameraGroup& group) {
  const PreparedCapture& source = run.inputs().sources[group.source];
  const bool use_masks =
      TRY(check_feature_inputs({.images = run.paths.colmap_frames_dir,
                                .masks = run.paths.masks_dir,
                                .names = group.names,
                                .masks_required = source.frames && source.frames->has_alpha},
                               run.cancel()));
  const Path list =
      run.paths.colmap_dir / fmt::format("source-{}-group-{}.txt", group.source, group.index);
  TRY(media::write_working_file(list, join(group.names, "\n") + "\n"));

  const auto settings = presets::automatic_quality_settings(run.state.preset);
  reconstruction::FeatureExtraction extraction{.database = run.database(),
                                               .images = run.paths.colmap_frames_dir,
                                               .image_list = list,
                                               .existing_camera = group.reused_camera,
                                               .gpu = run.colmap_gpu(),
                                               .max_image_size = settings.sfm_max_image_size,
                                               .max_features = settings.automatic.sfm_max_features};
  if (const auto& focal_lengths = run.inputs().temporary_png_focal_records)
    extraction.camera_params = focal_camera_params(*focal_lengths, source.id, group.index);
  if (use_masks) extraction.masks = run.paths.masks_dir;
  if (source.projection == VideoProjection::kEquirectangular) {
    const Path first = run.paths.colmap_frames_dir / group.names.front();
    extraction.panorama = TRY(media::read_image_projection_info(first)).stored_size;
    extraction.max_image_size =
        media::panorama_feature_width(extraction.panorama->width, run.state.preset);
  }
  run.context.report({.source = source.id});
  return reconstruction::run_colmap_feature_extractor(extraction, run.colmap_step(), run.context);
}

Result<> extract_features(Run& run) {
  run.report(PipelineStage::kExtractingFeatures, "正在提取画面信息", 0);
  // What an interrupted extraction has left can't be told from a complete one by COLMAP.
  if (platform::path_exists(run.database()))
    TRY(prepare_working_database(run, "incomplete_feature_database"));
  // The source project's pictures are known already.
  if (run.state.reshoot) {
    TRY(media::copy_file(base_database(run.paths), run.database(), run.cancel()));
    TRY(reconstruction::take_over_lenses(run.database(), base_model(run.paths)));
  }
  const std::vector<CameraGroup> groups = TRY(group_by_camera(run));
  uint64_t total = 0, done = 0;
  for (const CameraGroup& group : groups) total += group.names.size();
  const process::AdjustedProgress progress(run.context, [&](process::StepProgress& step) {
    if (step.unit != "images") return;
    process::count_in_whole(step, done, total);
    step.message = fmt::format("正在分析画面（{}/{}）", step.current, total);
  });
  for (const CameraGroup& group : groups) {
    TRY(run.cancel().check());
    TRY(extract_group_features(run, group));
    const uint64_t count = group.names.size();
    run.context.report({.stage = PipelineStage::kExtractingFeatures,
                        .current = count,  // and those before it
                        .unit = "images"});
    done += count;
  }
  run.context.report({.source = ""});
  return record_cameras(run);
}

}  // namespace torvane::pipeline
