// COLMAP's database of a project after something has gone wrong: settled by SQLite itself where it
// can be, else given up with all that was made from it.
#pragma once

#include "pipeline/recovery/preparation_log.h"

namespace torvane::pipeline {

enum class DatabaseRecovery { kNotNeeded, kRecovered, kRebuildRequired };

// Lets SQLite finish or undo what an interrupted program has left beside the database, and compares
// the result with what the state knows of it. Another program's lock is a failure: nothing is given
// up because of it.
Result<DatabaseRecovery> recover_working_database(Run& run, PreparationLog& log);

// Gives up the database for this reason, archives what belongs to it and makes new folders.
Result<> prepare_working_database(Run& run, std::string reason);

// What COLMAP begins with in a run that adds captures to a project, from the run's snapshot of it:
// it goes to the archive with the other files of COLMAP. Other runs have none.
Result<> restore_source_base(const Run& run);

// Archives a database that an earlier run has given up; else nothing happens.
Result<> apply_pending_database_recovery(Run& run, PreparationLog& log);

}  // namespace torvane::pipeline
