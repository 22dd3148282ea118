// What only the user can know of the captures of `merivon generate`. All of it is asked at once, so
// that nobody starts the program anew for each question.
#pragma once

#include "base/failure_name.h"
#include "bin/merivon/captures.h"

namespace torvane::merivon {

// In the order in which a generation is refused for them.
std::vector<FailureName> open_questions(const Generate& request, const Captures& captures);

// The options that answer them, a line or more for each, as the advice of a refusal that asks one
// question itself.
std::string options_for(std::span<const FailureName> questions, FailureName asked);

}  // namespace torvane::merivon
