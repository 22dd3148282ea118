#include "pipeline/training/initialization_receipt.h"

#include "json/record.h"
#include "pipeline/training/initialization.h"
#include "project/document.h"

namespace torvane::pipeline {

JSON_RECORD(InitializationBinding, nullable("source_sha256", &InitializationBinding::source_sha256),
            nullable("coordinate_frame_id", &InitializationBinding::coordinate_frame_id),
            nullable("transform", &InitializationBinding::transform),
            nullable("dataset_identity", &InitializationBinding::dataset_identity));

JSON_RECORD(InitializationReceipt, required("version", &InitializationReceipt::version),
            required("binding", &InitializationReceipt::binding),
            required("owned", &InitializationReceipt::owned));

Result<InitializationBinding> expected_initialization_binding(const PipelineStateFile& state) {
  InitializationBinding binding;
  if (state.reshoot && state.reshoot->recipe) {
    binding.source_sha256 = state.reshoot->recipe->init_sha256;
    binding.coordinate_frame_id = state.reshoot->recipe->init_georeference;
  }
  if (state.gps && state.gps->status == "complete" && state.gps->transform)
    binding.transform = TRY(json::to_value(*state.gps->transform));
  const engines::BrushTrainingCheckpoint& training = state.brush_training;
  binding.dataset_identity =
      training.dataset_identity ? training.dataset_identity : training.legacy_dataset_identity;
  return binding;
}

Result<> save_training_initialization(const project::ProjectPaths& paths,
                                      const PipelineStateFile& state, const Path& dataset,
                                      std::vector<reconstruction::GaussianIdentity> owned) {
  const Path file = dataset / ".kestrano-initialization.json";
  TRY(resolve_initialization_path(paths.root, file));
  InitializationReceipt receipt{.owned = std::move(owned)};
  receipt.binding = TRY(expected_initialization_binding(state));
  return project::save_json_document(file, receipt);
}

}  // namespace torvane::pipeline
