// What a running engine uses of the machine, measured every two seconds.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

#include "base/cancel_token.h"
#include "base/time.h"
#include "json/record.h"

namespace torvane::process {

struct GpuResources {
  std::string uuid;
  std::string name;
  std::optional<float> utilization_percent;
  std::optional<uint64_t> memory_used_mib;
  std::optional<uint64_t> memory_total_mib;
  static const json::Type& json();
};

struct ProcessResources {
  uint32_t process_id = 0;
  Time sampled_at;
  std::optional<float> cpu_percent;  // of the whole machine
  std::optional<uint64_t> memory_bytes;
  std::vector<GpuResources> gpus;
  std::string gpu_status = "unavailable";  // or "available", "unsupported": no nvidia-smi
  static const json::Type& json();
};

// Samples from a thread of its own until it goes out of scope. It never fails; what can't be read
// stays empty.
class ResourceSampler {
 public:
  ResourceSampler(uint32_t process_id, std::function<void(const ProcessResources&)> observer);
  ~ResourceSampler();

 private:
  CancelToken stop_;
  std::jthread thread_;
};

// The devices in the output of nvidia-smi's usage query; nothing when it is not of that form.
std::optional<std::vector<GpuResources>> parse_nvidia_smi_usage(std::string_view text);

}  // namespace torvane::process
