// The folders in which a run works, before it does.
#pragma once

#include "pipeline/recovery/preparation_log.h"

namespace torvane::pipeline {

// Makes them this project's own (project/working_folders.h). The log tells what had to go.
Result<> restore_run_folders(const Run& run, PreparationLog& log);

}  // namespace torvane::pipeline
