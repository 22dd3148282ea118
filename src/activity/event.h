// What a run tells while it goes on: one event for each step, line of text, sign of life and
// finding. Task records, the activity journal and the desktop pages all carry this form.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "activity/runtime_snapshot.h"
#include "base/enumerations.h"
#include "process/hardware.h"

namespace torvane::activity {

enum class EventKind { kStage, kProgress, kLog, kHeartbeat, kCapability, kRuntime };
ENUM_NAMES(EventKind, "stage", "progress", "log", "heartbeat", "capability", "runtime");

enum class EventLevel { kInfo, kWarning, kError };
ENUM_NAMES(EventLevel, "info", "warning", "error");

// A step of the run. A new one begins where stage, substage or source change.
struct PipelineOperation {
  std::optional<std::string> source_id;  // of the input that the step works on
  uint64_t id = 0;
  uint32_t attempt = 0;  // from 0

  bool operator==(const PipelineOperation&) const = default;
  static const json::Type& json();
};

struct PipelineEvent {
  std::optional<PipelineOperation> operation;
  // Set when the event is applied to its task's record.
  std::optional<Uuid> task_id;
  std::optional<Uuid> run_id;
  uint64_t revision = 0;
  uint64_t sequence = 0;  // from 1 within the run
  Time timestamp;
  EventKind kind = EventKind::kStage;
  EventLevel level = EventLevel::kInfo;
  PipelineStage stage = PipelineStage::kCreated;
  std::optional<std::string> substage;
  std::optional<PipelineEngine> engine;
  float progress = 0;  // of the run, percent; never falls
  std::optional<float> stage_progress;
  bool indeterminate = false;
  std::string message;
  std::optional<uint64_t> current;
  std::optional<uint64_t> total;
  std::optional<std::string> unit;  // what current and total count: "files", "steps"
  uint64_t elapsed_ms = 0;          // since the run began
  // Few events have them, and there are many events.
  std::shared_ptr<const process::ColmapAccelerationStatus> acceleration;  // with kCapability
  std::shared_ptr<const RuntimeSnapshot> runtime;                         // with kRuntime

  static const json::Type& json();
};

}  // namespace torvane::activity
