// The part of COLMAP 4.2's command line that the kit speaks, and what 3.8 calls the same things.
#pragma once

#include <map>
#include <span>
#include <string>
#include <string_view>

#include "base/result.h"
#include "front/program.h"

namespace colmap {

// What a command works on, and so what has to be put into the form of the other version.
enum class Files { kDatabase, kModels, kModel, kUndistorted };

struct Command {
  std::string_view name;
  Files files;
  std::string_view options[3];      // lists; see commands.cpp
  std::string_view use_gpu_option;  // 3.8 uses the graphics card unless this is 0
};

std::span<const Command> commands();

using Options = std::map<std::string, std::string, std::less<>>;  // by name, without "--"

std::string help(const Command& command);

// The options as they were given, or what is wrong with them.
torvane::Result<Options> parse_options(const Command& command, const front::Arguments& arguments);

// The command line for 3.8, or what it cannot do.
torvane::Result<front::Arguments> arguments_for_3_8(const Command& command, const Options& options);

}  // namespace colmap
