// Runs one command.
#pragma once

#include "bin/merivon/command_line.h"
#include "bin/merivon/console.h"

namespace torvane::merivon {

Result<Output> run_console_command(const Cli& cli, const CancelToken& interrupted);

}  // namespace torvane::merivon
