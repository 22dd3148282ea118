// An export that an agent has asked for: what is kept of it, and how the page that encodes it moves
// it on.
#pragma once

#include "base/service_error.h"
#include "json/json.h"
#include "reconstruction/splats/export_format.h"
#include "reconstruction/splats/transform.h"

namespace torvane::mcp {

// In this order; the page never leads back. From kCompleted on the export is over.
enum class ExportPhase {
  kStarting,
  kPreparing,
  kAwaitingConfirmation,
  kEncoding,
  kValidating,
  kPublishing,
  kCancelling,
  kCompleted,
  kFailed,
  kCancelled,
  kInterrupted,
};
ENUM_NAMES(ExportPhase, "starting", "preparing", "awaiting_confirmation", "encoding", "validating",
           "publishing", "cancelling", "completed", "failed", "cancelled", "interrupted");

// The same formats as ModelFormat, as agents call them.
enum class ExportFormat { kPly, kCompressedPly, kSpz, kSog };
ENUM_NAMES(ExportFormat, "ply", "compressed_ply", "spz", "sog");

inline reconstruction::ModelFormat model_format(ExportFormat format) {
  return static_cast<reconstruction::ModelFormat>(format);
}

struct ExportJob {
  Uuid export_id;
  Uuid project_id;
  ExportFormat format = ExportFormat::kPly;
  ExportPhase phase = ExportPhase::kStarting;
  std::optional<double> progress;  // percent
  // The open question whether an SPZ may hold the model moved, and how.
  std::optional<uint64_t> confirmation_id;
  std::optional<reconstruction::Adjustment> adjustment;
  std::optional<json::Value> result;  // the finished file
  std::optional<json::Value> error;   // {"code", "message"}
  std::string client_request_id;
  Uuid executor_id;  // the page that encodes
  Uuid session_id;   // of the export as the page knows it
  reconstruction::GaussianTransform transform;
  uint64_t edit_revision = 0;

  bool is_over() const { return phase >= ExportPhase::kCompleted; }
  // The last phase, or a new one after a question: nothing is open any more.
  void enter(ExportPhase next) {
    phase = next;
    progress.reset();
    confirmation_id.reset();
  }
  static const json::Type& json();
};

// What the page tells of its work.
struct ExecutorUpdate {
  Uuid export_id;
  Uuid executor_id;
  ExportPhase phase = ExportPhase::kPreparing;
  std::optional<double> progress;
  std::optional<uint64_t> confirmation_id;
  std::optional<reconstruction::Adjustment> adjustment;
  std::optional<std::string> error, error_code;
  static const json::Type& json();
};
// Gives whether the phase is another one now. What comes late changes nothing, and nothing does
// while the user is asked or the export is being cancelled.
ServiceResult<bool> take_update(ExportJob& job, const ExecutorUpdate& update);

}  // namespace torvane::mcp
