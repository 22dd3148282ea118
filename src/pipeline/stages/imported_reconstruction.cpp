#include <set>

#include "media/working_files.h"
#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapInput;
using reconstruction::ValidatedColmapInput;

// What the training needs to know of the model's 360° pictures, to cut them into flat ones.
Result<std::vector<media::FrameOrigin>> describe_panoramas(
    const Run& run, const reconstruction::ColmapSparseModel& model,
    const PreparedCapture& pictures) {
  std::set<std::string_view> panoramas;
  for (const reconstruction::ColmapImage& image : model.images) {
    const auto& camera = *std::ranges::find(model.cameras, image.camera_id,
                                            &reconstruction::ColmapCameraRecord::camera_id);
    if (camera.is_equirectangular()) panoramas.insert(image.name);
  }
  std::vector<media::FrameOrigin> records;
  for (size_t i = 0; i < pictures.names.size(); ++i) {
    const std::string& name = pictures.names[i];
    if (!panoramas.contains(name)) continue;
    const std::string digest = TRY(run.digests.of(run.paths.frames_dir / name, run.cancel()));
    records.push_back({.prepared_name = name,
                       .batch_id = pictures.id,
                       .source_name = name,
                       .source_sha256 = digest,
                       .source_index = i});
  }
  return records;
}

// The model's pictures as the only capture of the run.
Result<PreparedCapture> place_pictures(const Run& run, const ColmapInput& input,
                                       const ValidatedColmapInput& found) {
  const uint64_t count = found.image_names.size();
  PreparedCapture source{
      .id = "colmap",
      .identity = found.identity,
      .projection = found.uses_equirectangular ? VideoProjection::kEquirectangular
                                               : VideoProjection::kPerspective,
      .names = found.image_names,
      .frames = media::FrameState{
          .estimated_frames = count, .extracted_frames = count, .initial_extracted_frames = count}};
  for (const std::string& name : found.image_names) {
    TRY(run.cancel().check());
    source.originals.push_back(TRY(reconstruction::resolve_contained_file(input.images, name)));
    for (const Path& folder : {run.paths.frames_dir, run.paths.colmap_frames_dir}) {
      TRY(platform::create_folders((folder / name).parent_path()));
      TRY(media::place_file(source.originals.back(), folder / name, run.cancel()));
    }
  }
  return source;
}

}  // namespace

Result<> take_imported_reconstruction(Run& run) {
  const auto* request = std::get_if<ReconstructionInput>(&run.inputs().request.value);
  if (!request) return {};
  InputCheckpoint& inputs = run.inputs();
  inputs.imported_reconstruction = true;
  run.state.features_complete = run.state.matching_complete = true;
  if (inputs.prepared && run.state.reconstruction_complete) {
    PreparedCapture& known = inputs.sources.front();
    if (known.projection == VideoProjection::kPerspective || !known.panorama_records.empty())
      return {};
    // An earlier version has left them out.
    known.panorama_records = TRY(describe_panoramas(
        run, TRY(reconstruction::load_validated_sparse_model(run.authoritative_model())), known));
    return {};
  }
  run.report(PipelineStage::kExtractingFrames,
             "使用导入的重建结果，跳过特征提取、图像匹配和相机重建。");
  const ColmapInput& input = request->input;
  const ValidatedColmapInput found =
      TRY(reconstruction::validate_reusable_colmap_input(input, run.cancel()));
  const auto model = TRY(reconstruction::load_validated_sparse_model(input.model));
  inputs.sources = {TRY(place_pictures(run, input, found))};
  inputs.sources.front().panorama_records =
      TRY(describe_panoramas(run, model, inputs.sources.front()));
  TRY(reconstruction::write_colmap_model_binary(model, run.authoritative_model()));
  // With its database others can be added to the project later.
  if (found.database_fits) TRY(media::copy_file(*input.database, run.database(), run.cancel()));
  inputs.reshoot_eligible = found.database_fits;
  run.state.frames = inputs.sources.front().frames;
  inputs.prepared = run.state.reconstruction_complete = true;
  return {};
}

}  // namespace torvane::pipeline
