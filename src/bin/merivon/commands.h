// Runs one command and prints its result.
#pragma once

#include "base/cancel_token.h"
#include "bin/merivon/command_line.h"

namespace torvane::merivon {

Result<> run_console_command(const Cli& cli, const CancelToken& interrupted);

}  // namespace torvane::merivon
