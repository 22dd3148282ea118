#include "pipeline/stages/focal_lengths.h"

#include "media/photos/png_focal_length.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/recovery/working_database.h"
#include "pipeline/stages/source_cameras.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/discarded_work.h"
#include "pipeline/state/run_documents.h"
#include "platform/files.h"
#include "reconstruction/colmap/camera.h"

namespace torvane::pipeline {
namespace {

using media::FocalRecord;
using FocalRecords = std::vector<FocalRecord>;

// One for each group of photos that COLMAP needs to be told of.
Result<FocalRecords> read_focal_lengths(const Run& run) {
  const media::WorkingImages images = prepared_images(run.paths);
  FocalRecords records;
  for (const PreparedCapture& source : run.inputs().sources) {
    TRY(run.cancel().check());
    if (source.video || source.projection == VideoProjection::kEquirectangular) continue;
    const auto cameras = TRY(find_source_cameras(run.inputs(), source, run.paths, run.cancel()));
    if (cameras.reused_camera) continue;
    for (size_t group = 0; group < cameras.groups.size(); ++group) {
      auto record = media::find_focal_length_for_colmap(run.engines.colmap, images,
                                                        cameras.groups[group], run.cancel());
      TRY(run.cancel().check());
      if (!record) continue;
      record->source_id = source.id;
      record->group_index = group;
      records.push_back(*std::move(record));
    }
  }
  return records;
}

// All that rests on features of other focal lengths is to be archived. A run that ends meanwhile
// leaves the records waiting, and the next one completes the change.
void begin_change(PipelineStateFile& state, FocalRecords records) {
  state.inputs->temporary_png_focal_pending_records = std::move(records);
  restart_from_features(state);
  for (const char* folder : {"brush", "colmap"}) queue_for_archive(state, folder);
}

Result<> complete_change(Run& run) {
  PreparationLog log(run);
  TRY(archive_retry_caches(run, log));
  TRY(restore_source_base(run));
  for (const Path& folder : {run.paths.colmap_dir, run.paths.brush_dir})
    TRY(platform::create_folders(folder));
  InputCheckpoint& inputs = run.inputs();
  inputs.temporary_png_focal_records =
      std::exchange(inputs.temporary_png_focal_pending_records, {});
  return save_pipeline_state(run.paths, run.state);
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

Result<> find_focal_lengths(Run& run) {
  InputCheckpoint& inputs = run.inputs();
  if (inputs.imported_reconstruction) return {};
  run.report(PipelineStage::kExtractingFeatures, "正在检查图片焦距信息");
  if (!inputs.temporary_png_focal_pending_records) {
    FocalRecords found = TRY(read_focal_lengths(run));
    // Those of earlier photos tell nothing about the ones that are to be worked on now.
    if (found.empty() && !run.state.features_complete) inputs.temporary_png_focal_records.reset();
    if (found.empty() || inputs.temporary_png_focal_records == found) return {};
    begin_change(run.state, std::move(found));
    TRY(save_pipeline_state(run.paths, run.state));
  }
  TRY(complete_change(run));
  for (const FocalRecord& record : *inputs.temporary_png_focal_records)
    run.report(PipelineStage::kExtractingFeatures, describe(record));
  return {};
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
