// What is sent of a failed run, when the user has read it and wants to send it: one JSON document.
#pragma once

#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "base/time.h"
#include "base/uuid.h"
#include "base/version.h"
#include "json/type.h"

namespace torvane::reports {

struct ReportSystem {
  std::string name{kSystem};
  std::optional<std::string> version;
  std::string arch{kArchitecture};

  bool operator==(const ReportSystem&) const = default;
  static const json::Type& json();
};

struct ReportGpu {
  std::string name;
  std::optional<std::string> driver_version;
  std::optional<uint64_t> total_memory_mb;
  std::optional<std::string> compute_capability;

  bool operator==(const ReportGpu&) const = default;
  static const json::Type& json();
};

struct ReportEnvironment {
  ReportSystem system;
  std::vector<ReportGpu> gpus;
  std::optional<std::string> actual_device;  // the card that the failed run has used

  bool operator==(const ReportEnvironment&) const = default;
  static const json::Type& json();
};

struct ErrorReport {
  uint32_t schema_version = 1;
  Uuid report_id;  // the failure's
  Time timestamp;
  std::string app_version{kVersion};
  std::optional<PipelineStage> stage;
  std::optional<PipelineEngine> engine;
  std::string error_code;  // the failure's class, or "pipeline_failed"
  std::string reason;      // one sentence for that
  std::string detail;
  std::string log_tail;
  bool logs_truncated = false;
  ReportEnvironment environment;

  static const json::Type& json();
};

// Why a report can't be made or sent.
struct ReportError {
  std::string code;
  std::string message;
  static const json::Type& json();
};
template <class T = void>
using ReportResult = std::expected<T, ReportError>;

// As it is sent. A report that is too long loses the beginning of its log.
ReportResult<std::string> report_text(ErrorReport& report);

}  // namespace torvane::reports
