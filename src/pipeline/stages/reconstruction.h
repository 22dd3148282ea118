// The mapper's work for a run, and what is kept of it.
#pragma once

#include "pipeline/run/run.h"
#include "reconstruction/mapping/mapper_command.h"

namespace torvane::pipeline {

// Where the mapper leaves its models. Each attempt by another plan has a folder of its own.
Path mapper_output(const Run& run);

// What the mapper is asked to do by the run's plan. Its lists are written beside the database.
Result<reconstruction::MapperCommand> mapper_command(Run& run);

// The slower plan that takes the place of one that has failed, where the user allowed that: once in
// a run. The state has to be saved before the new attempt begins.
bool take_reconstruction_fallback(Run& run);

}  // namespace torvane::pipeline
