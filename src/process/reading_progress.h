// How far the reading of large files is, for whoever waits for it.
#pragma once

#include <mutex>

#include "process/run_context.h"

namespace torvane::process {

// Called with the number of bytes that were read since the last time, from any thread.
class ReadingProgress {
 public:
  ReadingProgress(const RunContext& run, std::string message, uint64_t total_bytes)
      : run_(run), message_(std::move(message)), total_(std::max<uint64_t>(total_bytes, 1)) {}

  void operator()(size_t bytes) {
    const std::lock_guard lock(reporting_);
    read_ += bytes;
    const uint64_t percent = std::min<uint64_t>(100 * read_ / total_, 100);
    if (std::exchange(told_, percent) == percent) return;
    run_.report({.stage = PipelineStage::kCreated,
                 .fraction = static_cast<float>(percent) / 100,
                 .message = message_});
  }

 private:
  const RunContext& run_;
  const std::string message_;
  const uint64_t total_;
  std::mutex reporting_;
  uint64_t read_ = 0, told_ = 0;
};

}  // namespace torvane::process
