#include "engines/graphics_cards/acceleration.h"

#include <algorithm>
#include <mutex>

#include "base/threads.h"
#include "engines/engine_manifest.h"
#include "engines/health_log.h"

namespace torvane::engines {
namespace {

using process::AccelerationRequirements;
using process::ColmapAccelerationStatus;
using process::GpuDetectionState;
using process::GpuDeviceInfo;
using Reason = process::AccelerationReasonCode;
using namespace std::chrono_literals;

std::optional<VersionPair> driver(const GpuDeviceInfo& device) {
  return parse_version_pair(device.driver_version);
}
std::optional<VersionPair> capability(const GpuDeviceInfo& device) {
  return parse_version_pair(device.compute_capability);
}

// The first of those with the highest version that `matches` accepts.
template <class Matches, class Version>
const GpuDeviceInfo* best(const std::vector<GpuDeviceInfo>& devices, Matches matches,
                          Version version) {
  const GpuDeviceInfo* found = nullptr;
  for (const GpuDeviceInfo& device : devices)
    if (matches(device) && (!found || version(device) > version(*found))) found = &device;
  return found;
}

struct FailureWords {
  Reason code;
  GpuDetectionState state;
  std::string_view text;
};
FailureWords words_of(NvidiaSmiFailure failure) {
  switch (failure) {
    case NvidiaSmiFailure::kNotFound:
      return {Reason::kNvidiaSmiNotFound, GpuDetectionState::kUnavailable,
              "未检测到 NVIDIA 驱动，已使用 CPU"};
    case NvidiaSmiFailure::kFailed:
      return {Reason::kProbeFailed, GpuDetectionState::kTemporarilyUnavailable,
              "NVIDIA 显卡检测失败，已使用 CPU"};
    case NvidiaSmiFailure::kTimeout:
      return {Reason::kProbeTimeout, GpuDetectionState::kTemporarilyUnavailable,
              "NVIDIA 显卡检测超时，已使用 CPU"};
    case NvidiaSmiFailure::kNoGpu:
      return {Reason::kNoNvidiaGpu, GpuDetectionState::kUnavailable,
              "未检测到 NVIDIA 显卡，已使用 CPU"};
    case NvidiaSmiFailure::kInvalidOutput:
      break;
  }
  return {Reason::kComputeCapabilityUnknown, GpuDetectionState::kTemporarilyUnavailable,
          "无法读取显卡驱动或 Compute Capability，已使用 CPU"};
}

// The last good answer of this program.
class Cache {
 public:
  std::optional<ColmapAccelerationStatus> read() {
    std::lock_guard lock(mutex_);
    if (std::chrono::steady_clock::now() - taken_ > 600s) return std::nullopt;
    return status_;
  }
  void keep(const ColmapAccelerationStatus& status) {
    std::lock_guard lock(mutex_);
    status_ = status;
    taken_ = std::chrono::steady_clock::now();
  }
  std::timed_mutex& detection() { return detection_; }

 private:
  std::mutex mutex_;
  std::timed_mutex detection_;
  std::optional<ColmapAccelerationStatus> status_;
  std::chrono::steady_clock::time_point taken_;
};
Cache& cache() {
  static Cache instance;
  return instance;
}

}  // namespace

bool meets(const GpuDeviceInfo& device, const AccelerationRequirements& minimum) {
  const auto has = driver(device), can = capability(device);
  return has && can && has >= parse_version_pair(minimum.minimum_driver_version) &&
         can >= parse_version_pair(minimum.minimum_compute_capability);
}

ColmapAccelerationStatus validate_acceleration_requirement(
    const std::vector<GpuDeviceInfo>& devices, const AccelerationRequirements& requirements) {
  const auto& [minimum_driver, minimum_capability] = requirements;
  ColmapAccelerationStatus status{.detection_state = GpuDetectionState::kUnavailable,
                                  .requirements = requirements};
  const auto conclude = [&](Reason code, const GpuDeviceInfo& device, std::string reason) {
    status.reason_code = code;
    status.device = device;
    status.reason = std::move(reason);
    return status;
  };
  const auto driver_is_new = [&](const GpuDeviceInfo& device) {
    const auto version = driver(device);
    return version && version >= parse_version_pair(minimum_driver);
  };

  const auto is_ready = [&](const GpuDeviceInfo& device) { return meets(device, requirements); };
  const auto rank = [](const GpuDeviceInfo& device) {
    return std::pair(capability(device), -static_cast<int64_t>(device.index));
  };
  if (const GpuDeviceInfo* ready = best(devices, is_ready, rank)) {
    status.backend = process::ColmapBackend::kGpu;
    status.detection_state = GpuDetectionState::kReady;
    status.detected_nvidia_device_count = devices.size();
    return conclude(Reason::kGpuReady, *ready,
                    fmt::format("已启用 {}（驱动 {}，Compute Capability {}）", ready->name,
                                ready->driver_version, ready->compute_capability));
  }
  const auto is_weak = [&](const GpuDeviceInfo& device) {
    return driver_is_new(device) && capability(device);
  };
  if (const GpuDeviceInfo* weak = best(devices, is_weak, capability)) {
    return conclude(Reason::kComputeCapabilityTooLow, *weak,
                    fmt::format("{} 的 Compute Capability {} 低于最低要求 {}，已使用 CPU",
                                weak->name, weak->compute_capability, minimum_capability));
  }
  if (const auto unknown = std::ranges::find_if(devices, driver_is_new); unknown != devices.end()) {
    return conclude(Reason::kComputeCapabilityUnknown, *unknown,
                    fmt::format("无法读取 {} 的 Compute Capability，已使用 CPU", unknown->name));
  }
  if (const GpuDeviceInfo* old = best(devices, driver, driver)) {
    return conclude(Reason::kDriverTooOld, *old,
                    fmt::format("NVIDIA 驱动 {} 低于最低要求 {}，已使用 CPU", old->driver_version,
                                minimum_driver));
  }
  return conclude(Reason::kDriverVersionUnknown, devices.front(),
                  "无法读取 NVIDIA 驱动版本，已使用 CPU");
}

ColmapAccelerationStatus fallback_to_last_valid_detection(
    NvidiaSmiFailure failure, const AccelerationRequirements& requirements,
    const std::optional<ColmapAccelerationStatus>& last) {
  const FailureWords words = words_of(failure);
  if (!last) {
    return {.detection_state = words.state,
            .reason_code = words.code,
            .reason = std::string(words.text),
            .requirements = requirements};
  }
  ColmapAccelerationStatus status = *last;
  status.detection_state = GpuDetectionState::kTemporarilyUnavailable;
  status.reason_code = words.code;
  status.reason =
      fmt::format("NVIDIA 显卡暂时无法检测；继续显示本次运行中最近一次有效结果。{}", words.text);
  return status;
}

ColmapAccelerationStatus detect_acceleration(const AccelerationRequirements& requirements,
                                             GpuDetectionMode mode, const CancelToken& cancel) {
  std::unique_lock detection(cache().detection(), std::defer_lock);
  if (mode == GpuDetectionMode::kUseCache) {
    if (const auto known = cache().read()) return *known;
    if (!detection.try_lock())
      return fallback_to_last_valid_detection(NvidiaSmiFailure::kFailed, requirements, {});
    if (const auto known = cache().read()) return *known;
  } else {
    auto turn = lock_unless_cancelled(cache().detection(), cancel);
    if (!turn) return fallback_to_last_valid_detection(NvidiaSmiFailure::kFailed, requirements, {});
    detection = *std::move(turn);
  }

  const int attempts = mode == GpuDetectionMode::kSingleAttempt ? 1 : 3;
  for (int attempt = 1;; ++attempt) {
    const NvidiaDevices devices = query_nvidia_smi(cancel);
    if (devices) {
      const auto status = validate_acceleration_requirement(*devices, requirements);
      cache().keep(status);
      append_engine_health_log(fmt::format(
          "attempt={} outcome=success backend={} devices={}", attempt,
          status.backend == process::ColmapBackend::kGpu ? "Gpu" : "Cpu", devices->size()));
      return status;
    }
    const NvidiaSmiFailure failure = devices.error();
    append_engine_health_log(fmt::format("attempt={} outcome={}", attempt, name_of(failure)));
    if (failure == NvidiaSmiFailure::kNotFound || failure == NvidiaSmiFailure::kNoGpu)
      return fallback_to_last_valid_detection(failure, requirements, {});
    if (attempt == attempts || cancel.wait_for(std::chrono::seconds(attempt))) {
      const auto last = mode == GpuDetectionMode::kForceFresh ? std::nullopt : cache().read();
      return fallback_to_last_valid_detection(failure, requirements, last);
    }
  }
}

}  // namespace torvane::engines
