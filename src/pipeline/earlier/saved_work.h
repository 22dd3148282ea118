// What an earlier version has left in a project: it kept no proofs of its files, so that they have
// to prove each other.
//
// Whatever is missing, damaged or doesn't fit is an error as normalize_artifact_result() takes it
// for a stage that has to run again. Nothing is written.
#pragma once

#include "base/cancel_token.h"
#include "base/result.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// COLMAP's database knows these pictures and no others, each with its features and a camera of its
// size, and each has the same size in all working folders.
Result<> check_saved_features(const project::ProjectPaths& paths,
                              const std::vector<std::string>& names, const CancelToken& cancel);

// The sparse model in the folder was made from that database.
Result<> check_saved_model(const project::ProjectPaths& paths, const Path& model,
                           const CancelToken& cancel);

}  // namespace torvane::pipeline
