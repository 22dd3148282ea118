// Steps of COLMAP that write to the run's database.
#pragma once

#include "engines/colmap/command.h"

namespace torvane::reconstruction {

// Runs the subcommand in the database's folder. However it ends, what it has finished is in the
// database afterwards, and nothing waits beside it.
Result<> run_on_colmap_database(const Path& database, const std::vector<std::string>& arguments,
                                const engines::EngineStep& step, process::RunContext& run);

}  // namespace torvane::reconstruction
