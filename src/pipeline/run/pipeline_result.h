// What a finished generation has given.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "json/type.h"

namespace torvane::pipeline {

struct PipelineResult {
  std::string project_id;
  Path project_path;
  Path final_ply;
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  uint64_t input_images = 0;
  uint64_t registered_images = 0;
  double registered_ratio = 0;  // 0 without input images
  uint64_t points3d = 0;
  uint64_t duration_ms = 0;
  Time completed_at;
  std::optional<std::string> warning;
  Path logs_directory;

  bool operator==(const PipelineResult&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
