// What a run tells while it works. The steps say what they do as often as they like; here that
// becomes one stream of numbered events, slow enough for people and disks.
//
// Any thread may report. The sink hears one event after another, in their order; it must be quick
// and not report itself.
#pragma once

#include <chrono>
#include <functional>
#include <mutex>

#include "activity/event.h"
#include "process/run_context.h"

namespace torvane::pipeline {

class RunProgress {
 public:
  using Sink = std::function<void(activity::PipelineEvent)>;
  using Instant = std::chrono::steady_clock::time_point;
  using Clock = std::function<Instant()>;

  explicit RunProgress(Sink sink, Clock clock = std::chrono::steady_clock::now);

  // Lets all steps that are given this context report here, as long as both live.
  void follow(process::RunContext& run);

  // A new stage, substage or source is always told. Counts follow once a second and when they are
  // complete, engines' lines at most twenty a second.
  void report(const process::StepProgress& step);

  // To be called about every second: tells the latest of what was held back and, after 15 silent
  // seconds, that the work still goes on.
  void tick();

 private:
  // One of two kinds of reports that may come far too often.
  struct Flood {
    int limit;  // in a second
    std::optional<process::StepProgress> held_back = {};
    Instant second = {};  // when it began
    int told = 0;         // in it
    uint64_t last_current = 0, last_total = 0;

    bool holds_back(const process::StepProgress& step, Instant at);
  };

  // With the mutex held.
  bool belongs_to_operation(const process::StepProgress& step) const;
  void begin_operation(const process::StepProgress& step, Instant at);
  void tell(activity::EventKind kind, const process::StepProgress& step, Instant at);
  void tell_held_back(Instant at);
  activity::PipelineEvent new_event(activity::EventKind kind, Instant at);

  void show_engine(uint64_t work, PipelineEngine engine, const activity::RuntimeSnapshot& picture);

  const Sink sink_;
  const Clock clock_;
  const Instant start_ = clock_();

  std::mutex mutex_;  // over all below, and around the sink
  uint64_t sequence_ = 0;
  uint64_t thousandths_ = 0;  // of a percent of the run; never falls
  PipelineStage stage_ = PipelineStage::kCreated;
  std::string substage_;
  std::string source_;
  uint64_t work_ = 0;  // counts the changes of stage and substage
  activity::PipelineOperation operation_;
  std::string message_;  // what the operation does
  Flood counts_{.limit = 1}, lines_{.limit = 20};
  Instant last_report_ = start_;
  std::optional<Instant> last_sign_of_life_;  // since then
};

}  // namespace torvane::pipeline
