// Runs one command.
#pragma once

#include "base/cancel_token.h"
#include "bin/merivon/command_line.h"

namespace torvane::merivon {

// Gives what belongs on standard output: a JSON document or a line of text.
Result<std::string> run_console_command(const Cli& cli, const CancelToken& interrupted);

}  // namespace torvane::merivon
