#pragma once

#include "project/project_paths.h"

namespace torvane::pipeline {

// Removes what no later run reads once the model is published: the archives, and the mapper's
// models beside the one that counts. That fails no run: what stays only takes space.
void remove_finished_work(const project::ProjectPaths& paths);

}  // namespace torvane::pipeline
