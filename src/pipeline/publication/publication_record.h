// How a project's documents learn of its published model.
#pragma once

#include "pipeline/publication/transaction.h"
#include "pipeline/run/pipeline_result.h"
#include "pipeline/state/state_file.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// Saves both documents with the committed model as the end of the latest run. Repeating it after a
// crash changes nothing more.
Result<PipelineResult> record_publication(const project::ProjectPaths& paths,
                                          PipelineStateFile& state,
                                          project::ProjectMetadata& project,
                                          const PublicationTransaction& transaction);

// What the documents of a finished project say of its model.
PipelineResult published_result(const project::ProjectPaths& paths, const PipelineStateFile& state,
                                const project::ProjectMetadata& project);

}  // namespace torvane::pipeline
