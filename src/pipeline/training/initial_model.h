// The splats from which a training goes on, where the trainer finds them.
#pragma once

#include "pipeline/run/run.h"
#include "pipeline/training/initialization.h"

namespace torvane::pipeline {

// Puts them into the dataset as init.ply, with new ones where the model that they come from shows
// nothing. Nothing for a run that begins with its sparse points; what an earlier training began
// with is then moved away.
Result<std::optional<TrustedInitialization>> place_initialization(Run& run);

// Writes the splats to a new file, as GPS positions have placed the run's model.
Result<> write_placed_splats(const Path& splats, const reconstruction::Similarity& placement,
                             const Path& target, const CancelToken& cancel);

// Moves the files that trainings of this run began with out of the dataset, to a folder of their
// own in work/initialization-archive. For the time before the dataset is made anew, or is trained
// from the one that is kept. Fails, and moves nothing, while there are any that are not proved to
// be ours.
Result<> archive_owned_initialization(const Run& run,
                                      const std::optional<TrustedInitialization>& kept = {});

}  // namespace torvane::pipeline
