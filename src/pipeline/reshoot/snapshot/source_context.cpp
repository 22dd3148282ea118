#include "pipeline/reshoot/snapshot/source_context.h"

#include "json/file.h"

namespace torvane::pipeline {
namespace {

FrozenBaseCapture batch_of(const PreparedCapture& source) {
  return {.id = source.id,
          .identity = source.identity,
          .names = source.names,
          .projection = source.projection,
          .camera_ids = source.camera_ids,
          .panorama_records = source.panorama_records,
          .video = source.video.has_value(),
          .ordinary_image_preparation_version = source.ordinary_image_preparation_version,
          .true_colours = source.true_colours};
}

}  // namespace

Result<FrozenBaseContext> describe_base_project(const project::ProjectPaths& paths,
                                                const project::ProjectMetadata& metadata,
                                                const PipelineStateFile& state,
                                                std::string source_identity,
                                                const CancelToken& cancel) {
  FrozenBaseContext context{.source_identity = std::move(source_identity),
                            .names = picture_names(state.inputs->sources),
                            .reshoot_eligible = state.inputs->reshoot_eligible,
                            .generation_policy = state.generation_policy,
                            .configuration = state.configuration,
                            .gps = state.gps,
                            .transform = metadata.transform};
  for (const PreparedCapture& source : state.inputs->sources) {
    std::ranges::copy(source.panorama_records, std::back_inserter(context.panorama_records));
    if (source.id == kBaseProjectId) {
      const auto earlier = TRY(load_reshoot_snapshot_v3(paths, cancel));
      std::ranges::copy(earlier.source_batches, std::back_inserter(context.source_batches));
    } else {
      context.source_batches.push_back(batch_of(source));
    }
  }
  return context;
}

Result<FrozenBaseContext> read_source_context(const Path& snapshot) {
  auto context = TRY(json::read_file<FrozenBaseContext>(snapshot / kSnapshotContext));
  std::set<std::string_view> in_batches;
  for (const FrozenBaseCapture& batch : context.source_batches)
    in_batches.insert(batch.names.begin(), batch.names.end());
  if (in_batches != std::set<std::string_view>(context.names.begin(), context.names.end()))
    return snapshot_mapping_error();
  return context;
}

Result<FrozenBaseContext> load_reshoot_snapshot_v3(const project::ProjectPaths& paths,
                                                   const CancelToken& cancel) {
  const Path folder = paths.work_dir / kReshootSnapshotFolder;
  const ReshootSnapshotV3 snapshot = TRY(validate_reshoot_snapshot(folder));
  if (TRY(snapshot_content_identity(snapshot)) != snapshot.content_identity)
    return fail("Reshoot snapshot content identity does not match its manifest");
  const SnapshotAsset* context = find_asset(snapshot, kSnapshotContext);
  if (!context) return snapshot_mapping_error();
  TRY(verify_asset(folder, *context, cancel));
  return read_source_context(folder);
}

}  // namespace torvane::pipeline
