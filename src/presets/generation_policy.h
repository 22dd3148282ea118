// What a generation was asked to do about frames and retries.
#pragma once

#include <cstdint>
#include <optional>

#include "base/result.h"
#include "json/type.h"

namespace torvane::presets {

struct GenerationPolicy {
  uint32_t version = 7;  // 1 to 7; each version has its own rules for frames
  bool auto_retry_enabled = true;
  std::optional<double> frame_sampling_ratio;  // share of the video's frames; the older form
  std::optional<double> frame_sampling_fps;    // from version 4 on

  bool operator==(const GenerationPolicy&) const = default;
  static const json::Type& json();
};

// "Invalid generation policy" when the version or a sampling value is out of range.
Result<> validate_generation_policy(const GenerationPolicy& policy);

// Puts the wishes of an earlier policy into today's rules, for a new task.
Result<GenerationPolicy> current_policy(GenerationPolicy policy);

}  // namespace torvane::presets
