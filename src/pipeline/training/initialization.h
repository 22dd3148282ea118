// From which splats a training begins. The trainer takes any splat file that it finds in its
// folder, so there must be none but the one that the run has put there: init.ply.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/cancel_token.h"
#include "reconstruction/splats/identity.h"

namespace torvane::pipeline {

// The model that a training is to go on from. Without one it begins with the sparse points.
struct TrustedInitialization {
  reconstruction::GaussianIdentity identity;
  std::string coordinate_frame_id;
  uint64_t new_splats = 0;  // of these, for what that model doesn't show
};

struct InitializationFile {
  Path path;
  reconstruction::GaussianIdentity identity;

  bool operator==(const InitializationFile&) const = default;
};

// What is kept about earlier trainings doesn't fit this one.
std::unexpected<Error> initialization_provenance_error();

// The path lies in the project, and no step to it is a link but `work` itself, which may lie on
// another disk. Missing steps pass.
Result<> resolve_initialization_path(const Path& project, const Path& path);

// The splat files in the dataset: init.ply, and init.warm-<id>.ply of older trainings. Links and
// all other PLY files are refused.
Result<std::vector<InitializationFile>> scan_training_dataset(const Path& project,
                                                              const Path& dataset,
                                                              const CancelToken& cancel);

// Before files are moved out of the dataset: those that are our own, by their identities. Fails
// when there are others, or when the trusted one is not in its place, where it stays.
Result<std::vector<InitializationFile>> check_training_initialization_ownership(
    const Path& project, const Path& dataset, const std::optional<TrustedInitialization>& trusted,
    const std::vector<reconstruction::GaussianIdentity>& owned, const CancelToken& cancel);

// Just before the trainer starts: it will begin with the trusted model, or with none.
Result<> verify_initialization_before_start(const Path& project, const Path& dataset,
                                            const std::optional<TrustedInitialization>& trusted,
                                            const CancelToken& cancel);

}  // namespace torvane::pipeline
