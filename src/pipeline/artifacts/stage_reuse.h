// Before a run goes on: which finished stages are really there? All of this is asked of states with
// inputs.
#pragma once

#include "pipeline/artifacts/stage_manifests.h"

namespace torvane::pipeline {

// A stage counts as finished when its files are still those of the manifest that was kept of it,
// and all stages before it do. The others lose their flags, and the folders of what can't be
// trusted are named for the archive. True when the state has changed and has to be saved. Changes
// that wait beside the database have to be settled before.
Result<bool> validate_generation_artifacts(const project::ProjectPaths& paths,
                                           PipelineStateFile& state, const std::string& attempt_id,
                                           const CancelToken& cancel,
                                           const platform::FileDigests& digests = {});

// A finished model of the trainer that was never published and still is what its stage has left.
Result<std::optional<Path>> find_reusable_trainer_candidate(const project::ProjectPaths& paths,
                                                            const PipelineStateFile& state,
                                                            const CancelToken& cancel);

// The rules under which pictures were prepared are the same everywhere in the state.
Result<> check_saved_policy_versions(const PipelineStateFile& state);

}  // namespace torvane::pipeline
