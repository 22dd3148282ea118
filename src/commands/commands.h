// All commands and events, and the one way to call a command.
#pragma once

#include <span>

#include "commands/command.h"

namespace torvane::commands {

std::span<const Command> all_commands();
std::span<const EventDescription> all_events();

// Runs the command to its end. Names are exact.
Answer answer_call(Services& services, const Call& call);

}  // namespace torvane::commands
