#include "pipeline/training/initialization_receipt.h"

#include "json/record.h"
#include "pipeline/training/initialization.h"
#include "project/document.h"

namespace torvane::pipeline {
namespace {

using reconstruction::GaussianIdentity;

constexpr size_t kMostOwned = 16;
constexpr uint64_t kLargestReceipt = 65'536;

Result<std::vector<GaussianIdentity>> read_receipt(const Path& file,
                                                   const InitializationBinding& expected) {
  const auto status = platform::link_status(file);
  if (!status && status.error().is_not_found()) return std::vector<GaussianIdentity>();
  if (!TRY(status).is_regular() || status->size > kLargestReceipt)
    return initialization_provenance_error();
  auto receipt = TRY(json::read_file<InitializationReceipt>(file));
  // Dataset and placement may have changed since: the files are ours all the same.
  if (receipt.version != 1 || receipt.binding.source_sha256 != expected.source_sha256 ||
      receipt.binding.coordinate_frame_id != expected.coordinate_frame_id)
    return initialization_provenance_error();
  return std::move(receipt.owned);
}

}  // namespace

JSON_RECORD(InitializationBinding, nullable("source_sha256", &InitializationBinding::source_sha256),
            nullable("coordinate_frame_id", &InitializationBinding::coordinate_frame_id),
            nullable("transform", &InitializationBinding::transform),
            nullable("dataset_identity", &InitializationBinding::dataset_identity));

JSON_RECORD(InitializationReceipt, required("version", &InitializationReceipt::version),
            required("binding", &InitializationReceipt::binding),
            required("owned", &InitializationReceipt::owned));

Path initialization_receipt_file(const Path& dataset) {
  return dataset / ".kestrano-initialization.json";
}

Result<InitializationBinding> expected_initialization_binding(const PipelineStateFile& state) {
  InitializationBinding binding;
  if (const ReshootRecipe* recipe = reshoot_recipe(state)) {
    binding.source_sha256 = recipe->init_sha256;
    binding.coordinate_frame_id = recipe->init_georeference;
  }
  if (const auto placement = gps_placement(state.gps))
    binding.transform = TRY(json::to_value(*placement));
  const engines::BrushTrainingCheckpoint& training = state.brush_training;
  binding.dataset_identity =
      training.dataset_identity ? training.dataset_identity : training.legacy_dataset_identity;
  return binding;
}

Result<std::vector<GaussianIdentity>> read_initialization_receipt(
    const project::ProjectPaths& paths, const PipelineStateFile& state, const Path& dataset,
    const CancelToken& cancel) {
  TRY(resolve_initialization_path(paths.root, initialization_receipt_file(dataset)));
  const InitializationBinding expected = TRY(expected_initialization_binding(state));
  auto owned = TRY(read_receipt(initialization_receipt_file(dataset), expected));
  for (const auto& file : TRY(scan_training_dataset(paths.root, dataset, cancel)))
    if (file.identity.sha256 == state.brush_training.legacy_initialization_sha256 ||
        (!expected.transform && file.identity.sha256 == expected.source_sha256))
      owned.push_back(file.identity);
  std::ranges::stable_sort(owned, {}, &GaussianIdentity::sha256);
  owned.erase(std::ranges::unique(owned).begin(), owned.end());
  if (owned.size() > kMostOwned) return initialization_provenance_error();
  return owned;
}

Result<> save_training_initialization(const project::ProjectPaths& paths,
                                      const PipelineStateFile& state, const Path& dataset,
                                      std::vector<reconstruction::GaussianIdentity> owned) {
  const Path file = initialization_receipt_file(dataset);
  TRY(resolve_initialization_path(paths.root, file));
  InitializationReceipt receipt{.owned = std::move(owned)};
  receipt.binding = TRY(expected_initialization_binding(state));
  return project::save_json_document(file, receipt);
}

}  // namespace torvane::pipeline
