#include "pipeline/stages/focal_preflight.h"

#include "media/photos/png_focal_length.h"
#include "pipeline/stages/source_cameras.h"
#include "platform/files.h"
#include "reconstruction/colmap/camera.h"

namespace torvane::pipeline {
namespace {

using media::FocalRecord;
using FocalRecords = std::vector<FocalRecord>;

Result<FocalRecords> find_focal_lengths(const FocalPreflight& preflight,
                                        const CancelToken& cancel) {
  const auto& [engines, paths, state, save, archive] = preflight;
  const media::WorkingImages images{.frames = paths.frames_dir,
                                    .colmap_images = paths.colmap_frames_dir,
                                    .masks = paths.masks_dir};
  FocalRecords records;
  for (const SourceCheckpoint& source : state.inputs->sources) {
    TRY(cancel.check());
    if (source.video || source.projection == VideoProjection::kEquirectangular) continue;
    const auto cameras = TRY(find_source_cameras(*state.inputs, source, paths, cancel));
    if (cameras.reused_camera) continue;
    for (size_t group = 0; group < cameras.groups.size(); ++group) {
      auto record = media::find_focal_length_for_colmap(engines.colmap, images,
                                                        cameras.groups[group], cancel);
      TRY(cancel.check());
      if (!record) continue;
      record->source_id = source.id;
      record->group_index = group;
      records.push_back(*std::move(record));
    }
  }
  return records;
}

// The work folders of all that rests on the features are to be archived.
void begin_change(PipelineStateFile& state, const FocalRecords& records) {
  state.inputs->temporary_png_focal_pending_records = records;
  restart_from_features(state);
  for (const char* folder : {"brush", "colmap"})
    if (std::ranges::count(state.retry_cache_pending, folder) == 0)
      state.retry_cache_pending.push_back(folder);
}

std::string describe(const FocalRecord& record) {
  return fmt::format(
      "[TemporaryPngFocal] enabled=true source={} group={} first={} focal={} xres={} unit={} "
      "camera_params={}",
      record.source_id, record.group_index, record.checkpoint.image_name, record.raw_focal_length,
      record.raw_x_resolution, record.unit,
      reconstruction::format_camera_params_csv(record.checkpoint.camera_params));
}

}  // namespace

Result<FocalRecords> run_focal_preflight(const FocalPreflight& preflight,
                                         process::RunContext& run) {
  const auto say = [&](std::string message) {
    run.report({.stage = PipelineStage::kExtractingFeatures, .message = std::move(message)});
  };
  PipelineStateFile& state = preflight.state;
  if (!state.inputs) return fail("Missing prepared inputs for focal policy");
  say("正在检查图片焦距信息");

  FocalRecords records;
  if (const auto& pending = state.inputs->temporary_png_focal_pending_records) {
    records = *pending;
  } else {
    records = TRY(find_focal_lengths(preflight, run.cancel));
    if (records.empty() || state.inputs->temporary_png_focal_records == records) return records;
    begin_change(state, records);
    TRY(preflight.save());
  }

  TRY(preflight.archive_outdated_work());
  TRY(run.cancel.check());
  for (const Path* folder : {&preflight.paths.colmap_dir, &preflight.paths.brush_dir})
    TRY(platform::create_folders(*folder));
  state.inputs->temporary_png_focal_records = records;
  state.inputs->temporary_png_focal_pending_records.reset();
  TRY(preflight.save());
  for (const FocalRecord& record : records) say(describe(record));
  return records;
}

std::optional<std::string> focal_camera_params(const FocalRecords& records,
                                               std::string_view source_id, uint64_t group) {
  const auto found = std::ranges::find_if(records, [&](const FocalRecord& record) {
    return record.source_id == source_id && record.group_index == group;
  });
  if (found == records.end()) return std::nullopt;
  return reconstruction::format_camera_params_csv(found->checkpoint.camera_params);
}

}  // namespace torvane::pipeline
