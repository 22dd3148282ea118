// The commands of COLMAP 4.2 that the kit speaks, with their options.
#pragma once

#include <span>
#include <string_view>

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

}  // namespace colmap
