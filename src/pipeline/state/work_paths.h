// Where a run's work lies in its project, below the folders that ProjectPaths names.
#pragma once

#include "media/working_images.h"
#include "pipeline/state/state_file.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// The pictures of all captures, with COLMAP's images and masks. The policy is WorkingImages' own.
media::WorkingImages prepared_images(const project::ProjectPaths& paths,
                                     std::optional<uint32_t> preparation_policy = {});

// COLMAP's, with the features and the matches of the pictures.
Path database_path(const project::ProjectPaths& paths);
// What SQLite may leave beside a database when its program is killed.
std::vector<Path> database_sidecars(const Path& database);

// The sparse model that everything after the reconstruction is made from.
Path authoritative_model(const project::ProjectPaths& paths);

// The trainer's pictures and cameras.
Path dataset_folder(const project::ProjectPaths& paths);
// Into which the trainer writes its model; each fallback has a folder of its own.
Path training_folder(const project::ProjectPaths& paths, const PipelineStateFile& state);

}  // namespace torvane::pipeline
