// What is known of a failure. By that its explanation is found (failure.cpp).
#pragma once

#include <set>

#include "wording/failure.h"

namespace torvane::wording {

inline constexpr std::string_view kAdviceKey = "advice=";  // of a line below a stored message

struct FailureFacts {
  std::string message;             // with its facts below
  std::string words;               // its first line, without what only introduces it
  std::set<std::string> known_by;  // names and codes
  std::string file, advice;
};

FailureFacts facts_of(const Error& error);
// Of a failure that has become a text, as in records and for pages.
FailureFacts read_facts(const StoredFailure& failure);

}  // namespace torvane::wording
