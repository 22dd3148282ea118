#include "process/resources.h"

#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "platform/child_process.h"
#include "platform/files.h"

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
         .arguments = {"--query-gpu=uuid,name,utilization.gpu,memory.used,memory.total",
                       "--format=csv,noheader,nounits"},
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
                                 std::function<void(const ProcessResources&)> observer)
    : thread_(start_worker([stop = stop_, process_id, observer = std::move(observer)] {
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
      })) {}

ResourceSampler::~ResourceSampler() { stop_.cancel(); }

std::optional<Path> find_nvidia_smi() {
  const char* folders = std::getenv("PATH");
  for (std::string_view folder : split(folders ? folders : "", ':')) {
    const Path program = Path(folder) / "nvidia-smi";
    if (!folder.empty() && platform::is_file(program)) return program;
  }
  return std::nullopt;
}

std::optional<std::vector<GpuResources>> parse_nvidia_smi_usage(std::string_view text) {
  std::vector<GpuResources> gpus;
  for (std::string_view line : lines(text)) {
    if (trim(line).empty()) continue;
    std::vector<std::string_view> fields = split(line, ',');
    for (std::string_view& field : fields) field = trim(field);
    if (fields.size() < 5 || !fields[0].starts_with("GPU-")) return std::nullopt;
    const std::span all(fields);
    const auto numbers = all.last(3);
    GpuResources gpu{.uuid = std::string(fields[0]),
                     .name = join(all.subspan(1, all.size() - 4), ", "),
                     .utilization_percent = parse_number<float>(numbers[0]),
                     .memory_used_mib = parse_number<uint64_t>(numbers[1]),
                     .memory_total_mib = parse_number<uint64_t>(numbers[2])};
    if (gpu.utilization_percent &&
        !(*gpu.utilization_percent >= 0 && *gpu.utilization_percent <= 100))
      gpu.utilization_percent.reset();
    gpus.push_back(std::move(gpu));
  }
  if (gpus.empty()) return std::nullopt;
  return gpus;
}

}  // namespace torvane::process
