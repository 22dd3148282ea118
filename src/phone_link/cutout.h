// Photos of a capture without their background: one PNG for each, whose alpha is how much of a
// pixel belongs to the subject.
#pragma once

#include <functional>
#include <mutex>

#include "phone_link/cutout_model.h"
#include "phone_link/records.h"

namespace torvane::phone_link {

// The brightest pixel within `radius` on each axis: the mask grows by that much.
media::Picture dilate_mask(const media::Picture& mask, uint32_t radius);

struct CutoutSetup {
  Path library;  // ONNX Runtime
  Path models;   // the folder for the network's file
  std::function<Result<ModelLock>()> lock = ModelLock::in_force;
  std::function<void(const CutoutProgress&)> progress = [](const CutoutProgress&) {};
};

class Cutouts {
 public:
  // Returns when all photos are done, after a failure or when cancelled, which is none. What is
  // done stays, and isn't done again. There is one job at a time.
  Result<> run_cutout_jobs(const CutoutSetup& setup, const CaptureSession& session);
  // Of the running job, if there is one. It ends with the photo that it is at.
  void cancel();

 private:
  std::mutex mutex_;
  std::optional<CancelToken> job_;
};

}  // namespace torvane::phone_link
