// What an earlier version has left in a project: it kept no proofs of its files, so that they have
// to prove each other.
//
// What is missing, damaged or doesn't fit is an error that usable() and holds() know. Nothing is
// written.
#pragma once

#include "pipeline/artifacts/file_fingerprints.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

// COLMAP's database knows these pictures and no others, each with its features and a camera of its
// size, and each has the same size in all working folders.
Result<> check_saved_features(const project::ProjectPaths& paths,
                              const std::vector<std::string>& names, const CancelToken& cancel);

// The database knows which pictures show the same things.
Result<> check_saved_matches(const project::ProjectPaths& paths);

// The sparse model in the folder was made from that database.
Result<> check_saved_model(const project::ProjectPaths& paths, const Path& model,
                           const CancelToken& cancel);

// What was found, or nothing when it has to be made again. Other failures stay.
template <class T>
Result<std::optional<T>> usable(Result<T> found, const CancelToken& cancel) {
  // A picture that can't be read.
  if (!found && found.error().kind() == Error::Kind::kInvalidVideo) return std::nullopt;
  return normalize_artifact_result(std::move(found), cancel);
}
inline Result<bool> holds(const Result<>& checked, const CancelToken& cancel) {
  const Result<bool> result = checked ? Result<bool>(true) : fail(checked.error());
  return TRY(usable(result, cancel)).value_or(false);
}

}  // namespace torvane::pipeline
