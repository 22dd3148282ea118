// The commands and their records as TypeScript.
#pragma once

#include "commands/commands.h"

namespace torvane::page_types {

struct Typescript {
  std::string records;   // interfaces and unions
  std::string commands;  // functions
};

// Fails when two records would have the same name.
Result<Typescript> describe_for_pages(std::span<const commands::Command> commands,
                                      std::span<const commands::EventDescription> events);

}  // namespace torvane::page_types
