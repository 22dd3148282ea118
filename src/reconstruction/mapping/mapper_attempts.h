// Runs the mapper, again where that can help, and remembers what failed before.
#pragma once

#include "base/engine_failure.h"
#include "reconstruction/mapping/bundle_adjustment.h"

namespace torvane::reconstruction {

// All runs of the mapper for one model.
class MapperAttempts {
 public:
  MapperAttempts(const engines::EngineStep& step, engines::BaBackendDecision decision,
                 uint64_t images, process::RunContext& run)
      : step_(step), decision_(std::move(decision)), progress_(images), run_(run) {}

  // When adjusting on the card fails, what this run has written is deleted and it is done again on
  // the processor, where all later runs stay. So it is when COLMAP crashes over an image that it
  // can place only by its matches with others: then that COLMAP leaves such images out.
  Result<> run_mapper(const MapperCommand& command);

  // A failure that later attempts make up for, or that explains why they were needed.
  void remember(EngineFailure failure) { failures_.push_back(std::move(failure)); }
  std::optional<EngineFailure> take_last_failure();
  // The error with what was remembered as its previous attempts. A cancel stays as it is.
  Error with_history(const Error& error) const;

 private:
  Result<> run_once(const MapperCommand& command);
  Result<> run_past_crash(const MapperCommand& command);
  Result<> run_again(const MapperCommand& command, const Error& failure);

  const engines::EngineStep& step_;
  engines::BaBackendDecision decision_;
  engines::ColmapProgress progress_;
  process::RunContext& run_;
  std::vector<EngineFailure> failures_;
};

// The error with these failures before those that it already has; the last eight are kept.
Error with_previous_attempts(const Error& error, const std::vector<EngineFailure>& failures);

}  // namespace torvane::reconstruction
