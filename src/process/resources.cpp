#include "process/resources.h"

#include "base/numbers.h"
#include "base/threads.h"
#include "platform/child_process.h"
#include "process/nvidia_smi.h"

namespace torvane::process {
namespace {

using Clock = std::chrono::steady_clock;
using namespace std::chrono_literals;

class Sampling {
 public:
  explicit Sampling(uint32_t process_id)
      : process_id_(process_id), nvidia_smi_(find_nvidia_smi()) {}

  ProcessResources next(const CancelToken& stop) {
    ProcessResources sample{.process_id = process_id_, .sampled_at = now()};
    const auto time = Clock::now();
    const auto usage = platform::process_usage(static_cast<int>(process_id_));
    if (usage) {
      sample.memory_bytes = usage->memory_bytes;
      if (before_) {
        const std::chrono::duration<float> used = usage->processor_time - before_->processor_time;
        const std::chrono::duration<float> passed = time - measured_;
        const float processors = std::max(1u, std::thread::hardware_concurrency());
        sample.cpu_percent = std::clamp(100 * used / passed / processors, 0.0f, 100.0f);
      }
    }
    before_ = usage;
    measured_ = time;
    read_gpus(sample, stop);
    return sample;
  }

 private:
  void read_gpus(ProcessResources& sample, const CancelToken& stop) const {
    if (!nvidia_smi_) {
      sample.gpu_status = "unsupported";
      return;
    }
    std::string output;
    const auto ended = platform::run_child(
        {.executable = *nvidia_smi_,
         .arguments = nvidia_smi_query("uuid,name,utilization.gpu,memory.used,memory.total"),
         .time_limit = 2s},
        stop, {.output = [&](platform::Stream stream, std::string_view bytes) {
          if (stream == platform::Stream::kOutput) output += bytes;
        }});
    if (!ended || !ended->success()) return;
    if (auto gpus = parse_nvidia_smi_usage(output)) {
      sample.gpus = *std::move(gpus);
      sample.gpu_status = "available";
    }
  }

  const uint32_t process_id_;
  const std::optional<Path> nvidia_smi_;
  std::optional<platform::ProcessUsage> before_;
  Clock::time_point measured_;
};

}  // namespace

JSON_RECORD(GpuResources, required("uuid", &GpuResources::uuid),
            required("name", &GpuResources::name),
            nullable("utilizationPercent", &GpuResources::utilization_percent),
            nullable("memoryUsedMib", &GpuResources::memory_used_mib),
            nullable("memoryTotalMib", &GpuResources::memory_total_mib));

JSON_RECORD(ProcessResources, required("processId", &ProcessResources::process_id),
            required("sampledAt", &ProcessResources::sampled_at),
            nullable("cpuPercent", &ProcessResources::cpu_percent),
            nullable("memoryBytes", &ProcessResources::memory_bytes),
            required("gpus", &ProcessResources::gpus),
            required("gpuStatus", &ProcessResources::gpu_status));

ResourceSampler::ResourceSampler(uint32_t process_id,
                                 std::function<void(const ProcessResources&)> observer) {
  auto sample_all_along = [stop = stop_, process_id, observer = std::move(observer)] {
    Sampling sampling(process_id);
    auto tick = Clock::now();
    while (!stop.cancelled()) {
      const ProcessResources sample = sampling.next(stop);
      if (stop.cancelled()) return;
      observer(sample);
      // Ticks that a slow reading has missed are skipped.
      do tick += 2s;
      while (tick <= Clock::now());
      stop.wait_for(tick - Clock::now());
    }
  };
  try {
    thread_ = start_worker(std::move(sample_all_along));
  } catch (const std::system_error&) {
    // The system gives no more threads. The engine runs without samples.
  }
}

ResourceSampler::~ResourceSampler() { stop_.cancel(); }

std::optional<std::vector<GpuResources>> parse_nvidia_smi_usage(std::string_view text) {
  const auto rows = nvidia_smi_rows(text, 3);
  if (!rows || rows->empty()) return std::nullopt;
  std::vector<GpuResources> gpus;
  for (const NvidiaSmiRow& row : *rows) {
    if (!row.first.starts_with("GPU-")) return std::nullopt;
    GpuResources gpu{.uuid = std::string(row.first),
                     .name = row.name,
                     .utilization_percent = parse_number<float>(row.rest[0]),
                     .memory_used_mib = parse_number<uint64_t>(row.rest[1]),
                     .memory_total_mib = parse_number<uint64_t>(row.rest[2])};
    if (gpu.utilization_percent &&
        !(*gpu.utilization_percent >= 0 && *gpu.utilization_percent <= 100))
      gpu.utilization_percent.reset();
    gpus.push_back(std::move(gpu));
  }
  return gpus;
}

}  // namespace torvane::process
