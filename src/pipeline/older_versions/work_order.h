// What an earlier version had finished of a generation becomes the work of today's run, which then
// goes on as if it had done it itself.
#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Projects of earlier versions have one capture. Its source has this id, too.
inline constexpr std::string_view kEarlierCaptureId = "legacy-input";

// The capture as the project's documents tell of it. Fails where it can't be read any more, may not
// be read, or is of another kind than the project has noted.
Result<CaptureInput> describe_earlier_capture(const Run& run);

struct WorkOrder {
  CaptureInput capture;
  // With their pictures, which lie in work/frames; first the finished project that is added to,
  // where there is one. What else is known of a source stays as it is.
  std::vector<PreparedCapture> sources;
  std::optional<ExecutionPlan> plan;
  // The folder of the sparse model, once it is proved to belong to the pictures and the database
  // (saved_work.h). Without it the state says how far COLMAP has come.
  std::optional<Path> model;
};

// Writes the state that a run of today would have left at this point, with the proofs of its files.
// Before that nothing of the project has changed but work/colmap/authoritative, so that a run that
// is stopped here begins with the same project again.
Result<> adopt_work_order(Run& run, WorkOrder order);

}  // namespace torvane::pipeline
