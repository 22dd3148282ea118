// What the trainer tells of itself in the lines that it writes.
#pragma once

#include <optional>
#include <string_view>

#include "activity/engine_runtime.h"

namespace torvane::engines {

// Changes the live state by what the line tells: phase, device, settings, steps, splats, quality.
// The state's mutex is held by the caller.
void read_trainer_line(activity::EngineRuntimeState& state, std::string_view line,
                       activity::Instant now);

// The graphics card that the trainer has begun to work on.
std::optional<std::string_view> parse_trainer_device_line(std::string_view line);

// How large the model is now.
struct SplatCount {
  std::optional<uint64_t> iteration;  // absent before the first step
  uint64_t splats = 0;

  bool operator==(const SplatCount&) const = default;
};
std::optional<SplatCount> parse_splat_count_line(std::string_view line);

// The model would have grown beyond so many splats, had there been more memory.
std::optional<uint32_t> parse_memory_limit_line(std::string_view line);

// The training has ended, or its model was written or could not be.
bool parse_trainer_completion_line(std::string_view line);

}  // namespace torvane::engines
