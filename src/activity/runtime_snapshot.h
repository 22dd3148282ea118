// The live picture of a running engine.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "process/resources.h"

namespace torvane::activity {

struct TrainingRuntime {
  std::optional<uint64_t> iteration;
  std::optional<uint64_t> total;
  uint64_t start_iter = 0;  // where this training took up
  uint32_t lod = 0;         // the trainer's level of detail
  std::optional<double> steps_per_second;
  std::optional<double> remaining_seconds;
  std::optional<uint64_t> splat_count;
  std::optional<double> psnr;
  std::optional<double> ssim;

  static const json::Type& json();
};

struct RuntimeSnapshot {
  uint32_t process_id = 0;  // 0 until the engine runs
  std::string phase;        // "starting", "running", "training", "stopped" ...
  Time updated_at;
  uint64_t last_output_age_ms = 0;
  std::optional<TrainingRuntime> training;
  std::optional<std::string> device;
  std::optional<std::string> backend;
  std::map<std::string, std::string> config;  // as the engine reported it
  std::optional<process::ProcessResources> resources;

  static const json::Type& json();
};

}  // namespace torvane::activity
