#include "engines/graphics_cards/nvidia_devices.h"

#include <algorithm>

#include "base/cut_text.h"
#include "base/numbers.h"
#include "base/text.h"
#include "engines/health_log.h"
#include "engines/probe.h"
#include "process/nvidia_smi.h"

namespace torvane::engines {
namespace {

constexpr std::chrono::milliseconds kTimeLimit = std::chrono::seconds(5);

Probe query(const Path& nvidia_smi, std::string_view columns) {
  return {.executable = nvidia_smi,
          .arguments = process::nvidia_smi_query(columns),
          .time_limit = kTimeLimit};
}

// One line of bounded length for the log.
std::string log_field(std::string text) {
  std::ranges::replace(text, '\r', ' ');
  std::ranges::replace(text, '\n', ' ');
  if (text.size() <= 4096) return text;
  return std::string(first_bytes(text, 4096)) + "…";
}

std::optional<std::string> if_present(std::string_view text) {
  return text.empty() ? std::nullopt : std::optional(std::string(text));
}

}  // namespace

NvidiaDevices query_nvidia_smi(const CancelToken& cancel) {
  const auto nvidia_smi = process::find_nvidia_smi();
  if (!nvidia_smi) {
    append_engine_health_log("outcome=NotFound path=nvidia-smi");
    return std::unexpected(NvidiaSmiFailure::kNotFound);
  }
  const std::string path = log_field(shown(*nvidia_smi));
  const auto output =
      run_probe(query(*nvidia_smi, "index,name,driver_version,compute_cap,memory.total"), cancel);
  if (!output && output.error().kind() == Error::Kind::kEngineTimeout) {
    append_engine_health_log(fmt::format("path={} timeout_ms={}", path, kTimeLimit.count()));
    return std::unexpected(NvidiaSmiFailure::kTimeout);
  }
  if (!output) {
    append_engine_health_log(
        fmt::format("path={} process_error={}", path, log_field(output.error().text())));
    return std::unexpected(NvidiaSmiFailure::kFailed);
  }
  append_engine_health_log(
      fmt::format("path={} exit={} stdout={} stderr={}", path, output->termination.exit_code_text(),
                  log_field(output->standard_output), log_field(output->standard_error)));
  if (!output->success()) return std::unexpected(NvidiaSmiFailure::kFailed);
  return parse_nvidia_smi_csv(output->standard_output);
}

NvidiaDevices parse_nvidia_smi_csv(std::string_view output) {
  const auto rows = process::nvidia_smi_rows(output, 3);
  if (!rows) return std::unexpected(NvidiaSmiFailure::kInvalidOutput);
  if (rows->empty()) return std::unexpected(NvidiaSmiFailure::kNoGpu);
  std::vector<process::GpuDeviceInfo> devices;
  for (const process::NvidiaSmiRow& row : *rows) {
    const auto index = parse_number<uint32_t>(row.first);
    if (!index) return std::unexpected(NvidiaSmiFailure::kInvalidOutput);
    devices.push_back({.index = *index,
                       .name = row.name,
                       .driver_version = std::string(row.rest[0]),
                       .compute_capability = std::string(row.rest[1]),
                       .total_memory_mb = parse_number<uint64_t>(row.rest[2])});
  }
  return devices;
}

std::vector<NvidiaGpuIdentity> query_nvidia_identities(const CancelToken& cancel) {
  const auto nvidia_smi = process::find_nvidia_smi();
  if (!nvidia_smi) return {};
  const auto output = run_probe(query(*nvidia_smi, "index,name,pci.bus_id,uuid"), cancel);
  if (!output || !output->success()) return {};
  return parse_nvidia_identities(output->standard_output);
}

std::vector<NvidiaGpuIdentity> parse_nvidia_identities(std::string_view output) {
  std::vector<NvidiaGpuIdentity> identities;
  const auto rows = process::nvidia_smi_rows(output, 2);
  if (!rows) return {};
  for (const process::NvidiaSmiRow& row : *rows) {
    if (const auto index = parse_number<uint32_t>(row.first))
      identities.push_back({*index, row.name, if_present(row.rest[0]), if_present(row.rest[1])});
  }
  return identities;
}

}  // namespace torvane::engines
