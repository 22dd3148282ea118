#include "pipeline/artifacts/dataset_manifest.h"

#include "pipeline/artifacts/training_dataset.h"
#include "pipeline/state/work_paths.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {

Result<ArtifactManifest> build_training_dataset_manifest(const project::ProjectPaths& paths,
                                                         std::string attempt_id,
                                                         std::string upstream_identity,
                                                         const CancelToken& cancel) {
  const Path dataset = dataset_folder(paths);
  const LoadedDataset loaded = TRY(load_training_dataset(dataset, cancel));
  std::vector<Path> hashed = TRY(reconstruction::locate_colmap_model_files(dataset / "sparse/0"));
  hashed.push_back(dataset / kDatasetDescription);

  std::vector<ArtifactFile> files;
  for (const Path& file : hashed)
    files.push_back(TRY(fingerprint_artifact_file(paths.root, file, true, cancel)));
  for (const auto& image : loaded.model.images)
    files.push_back(
        TRY(fingerprint_artifact_file(paths.root, dataset / "images" / image.name, false, cancel)));
  return build_artifact_manifest(std::move(attempt_id), std::move(upstream_identity),
                                 loaded.model.images.size(), {}, std::move(files));
}

}  // namespace torvane::pipeline
