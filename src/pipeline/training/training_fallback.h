#pragma once

#include "pipeline/run/run.h"

namespace torvane::pipeline {

// Changes the run's plan to the other way to train that it may allow, once: from the sparse points,
// and smaller when the card had too little memory. False when there is none, or when it would be
// the same again. The caller saves the state before it trains.
Result<bool> take_training_fallback(Run& run, const Error& failure);

// The failure of a later attempt, with what the one before it ended with for the diagnostic
// details.
Error with_earlier_failure(const Run& run, const Error& error, const std::optional<Error>& earlier);

}  // namespace torvane::pipeline
