#include "pipeline/state/work_paths.h"

namespace torvane::pipeline {

media::WorkingImages prepared_images(const project::ProjectPaths& paths,
                                     std::optional<uint32_t> preparation_policy) {
  return {.frames = paths.frames_dir,
          .colmap_images = paths.colmap_frames_dir,
          .masks = paths.masks_dir,
          .preparation_policy = preparation_policy};
}

Path database_path(const project::ProjectPaths& paths) { return paths.colmap_dir / "database.db"; }

std::vector<Path> database_sidecars(const Path& database) {
  std::vector<Path> files;
  for (const char* suffix : {"-wal", "-journal", "-shm"})
    files.emplace_back(database.native() + suffix);
  return files;
}

Path authoritative_model(const project::ProjectPaths& paths) {
  return paths.colmap_dir / "authoritative";
}

Path dataset_folder(const project::ProjectPaths& paths) { return paths.brush_dir / "dataset"; }

Path training_folder(const project::ProjectPaths& paths, const PipelineStateFile& state) {
  const ReshootRecipe* recipe = reshoot_recipe(state);
  return paths.brush_dir /
         fmt::format("collection-training-{}", recipe ? recipe->training_fallbacks : 0);
}

}  // namespace torvane::pipeline
