#include "reconstruction/mapping/features.h"

#include "base/text.h"
#include "media/pictures/image_projection.h"
#include "media/working_files.h"
#include "pipeline/recovery/working_database.h"
#include "pipeline/stages/adjusted_progress.h"
#include "pipeline/stages/feature_inputs.h"
#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "presets/quality_settings.h"
#include "reconstruction/mapping/feature_database.h"

namespace torvane::pipeline {
namespace {

// Pictures of one camera: COLMAP finds its focal length and distortion together.
struct CameraGroup {
  size_t source = 0;  // in the checkpoint's list
  size_t index = 0;   // among the source's groups
  std::vector<std::string> names;
};

Result<media::PictureSize> stored_size(const Run& run, const std::string& name) {
  return TRY(media::read_image_projection_info(run.paths.colmap_frames_dir / name)).stored_size;
}

// A video has one camera. Photos of different sizes can't be of the same: COLMAP would drop all but
// those of the first size.
Result<std::vector<CameraGroup>> group_by_camera(const Run& run) {
  std::vector<CameraGroup> groups;
  const std::vector<SourceCheckpoint>& sources = run.inputs().sources;
  for (size_t i = 0; i < sources.size(); ++i) {
    if (sources[i].id == kSourceProjectId) continue;
    std::map<std::pair<uint32_t, uint32_t>, std::vector<std::string>> by_size;
    for (const std::string& name : sources[i].names) {
      const auto size = sources[i].video ? media::PictureSize() : TRY(stored_size(run, name));
      by_size[{size.width, size.height}].push_back(name);
    }
    size_t index = 0;
    for (auto& [size, names] : by_size) groups.push_back({i, index++, std::move(names)});
  }
  return groups;
}

Result<> extract_group(Run& run, const CameraGroup& group) {
  const SourceCheckpoint& source = run.inputs().sources[group.source];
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
                                               .gpu = run.colmap_gpu(),
                                               .max_image_size = settings.sfm_max_image_size,
                                               .max_features = settings.automatic.sfm_max_features};
  if (use_masks) extraction.masks = run.paths.masks_dir;
  if (source.projection == VideoProjection::kEquirectangular) {
    extraction.panorama = TRY(stored_size(run, group.names.front()));
    const uint32_t widest = 2048 + 1024 * static_cast<uint32_t>(run.state.preset);
    extraction.max_image_size = std::min(extraction.panorama->width, widest);
  }
  return reconstruction::run_colmap_feature_extractor(extraction, run.engine_step("colmap.log"),
                                                      run.context);
}

Result<> record_cameras(Run& run) {
  const auto cameras = TRY(reconstruction::read_image_cameras(run.database()));
  for (SourceCheckpoint& source : run.inputs().sources) {
    std::set<uint32_t> ids;
    for (const std::string& name : source.names)
      if (const auto camera = cameras.find(name); camera != cameras.end())
        ids.insert(camera->second);
    source.camera_ids.assign(ids.begin(), ids.end());
  }
  return {};
}

}  // namespace

Result<> extract_features(Run& run) {
  run.report(PipelineStage::kExtractingFeatures, "正在提取画面信息", 0);
  // What an interrupted extraction has left can't be told from a complete one by COLMAP.
  if (platform::path_exists(run.database()))
    TRY(prepare_working_database(run, "incomplete_feature_database"));
  const std::vector<CameraGroup> groups = TRY(group_by_camera(run));
  uint64_t total = 0, done = 0;
  for (const CameraGroup& group : groups) total += group.names.size();
  const AdjustedProgress progress(run.context, [&](process::StepProgress& step) {
    if (step.unit != "images") return;
    step.current += done;
    step.total = total;
    step.fraction = static_cast<float>(step.current) / static_cast<float>(total);
  });
  for (const CameraGroup& group : groups) {
    TRY(run.cancel().check());
    TRY(extract_group(run, group));
    done += group.names.size();
  }
  return record_cameras(run);
}

}  // namespace torvane::pipeline
