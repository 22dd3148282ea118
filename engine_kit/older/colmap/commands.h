// The commands of COLMAP 4.2 that the kit speaks, with their options.
#pragma once

#include <span>
#include <string_view>

namespace colmap {

// What a command writes, which is then put into the form of 4.2.
enum class Files { kDatabase, kModels };

struct Command {
  std::string_view name;
  Files files;
  std::string_view options[3];      // lists; see commands.cpp
  std::string_view use_gpu_option;  // 3.8 uses the graphics card unless this is 0
};

std::span<const Command> commands();

}  // namespace colmap
