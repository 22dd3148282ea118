// What a person reads when something has failed: what happened, to which of their files, and what
// they can do now. Console, window and agents all take it from here. Records, logs and callers keep
// the errors as they are, so this is made where somebody is about to read it, in their language.
//
//   const auto told = wording::explain(error, Language::kEnglish);
//   // "This file or folder can't be found: /media/ann/card/garden.mp4"
//   // "Perhaps it was moved, renamed or deleted, or its drive isn't connected. Put it back, then
//   ..."
//
// A new failure that people meet gets a name (base/failure_name.h) and its lines in failure.cpp;
// until then they read its own text.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/service_error.h"
#include "wording/dictionary.h"

namespace torvane::wording {

// A next step that a page can make a button of.
enum class FailureAction {
  kContinue,     // the task goes on; finished steps are kept
  kLookAgain,    // at the captures
  kNewCapture,   // a new model with more or other pictures
  kShowFolder,   // that holds the file
  kShowRunning,  // the model that is being made
  kOtherCard,
  kSettings,
  kShowLog,
  kSendReport,
};
ENUM_NAMES(FailureAction, "continue", "lookAgain", "newCapture", "showFolder", "showRunning",
           "otherCard", "settings", "showLog", "sendReport");

struct Failure {
  std::string code;                    // as callers know it: "TASK_BUSY", "mapper_source" ...
  std::string sentence;                // one line, with the file at its end
  std::string next_step;               // in words; empty when nothing is known to help
  std::vector<FailureAction> actions;  // the same as buttons, the most useful one first
  std::optional<std::string> file;     // the user's own, as far as it is known
  std::string details;                 // the error's own words, where they say more

  std::string text() const;         // sentence and next step, each on a line
  static const json::Type& json();  // {code, sentence, nextStep, actions, file, details}
};

// A failure as records keep it and refused calls tell it.
struct StoredFailure {
  std::string code;
  std::string message;
  std::optional<FailureFacts> facts = {};
  static const json::Type& json();  // {code, message, facts}
};

Failure explain(const StoredFailure& failure, Language language);
Failure explain(const Error& error, Language language);
Failure explain(const ServiceError& error, Language language);

}  // namespace torvane::wording
