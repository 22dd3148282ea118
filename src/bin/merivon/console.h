// What every command is given, and what it gives back.
#pragma once

#include "bin/merivon/progress_line.h"
#include "engines/engine_paths.h"

namespace torvane::merivon {

struct Console {
  engines::EnginePaths engines;
  process::RunContext& run;
  ProgressLine& progress;
};

struct Output {
  std::string document;     // for standard output: a JSON document or a line of text
  std::string remark = {};  // for the person who reads along, on standard error
};

}  // namespace torvane::merivon
