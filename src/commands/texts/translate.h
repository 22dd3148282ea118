// What the program has said in the course of time, in the language of whoever reads it now: events,
// warnings and reasons come to the pages as they are stored.
#pragma once

#include "commands/services.h"
#include "wording/dictionary.h"

namespace torvane::commands {

struct TranslateTexts {
  std::vector<std::string> texts;
  wording::Language language = wording::Language::kEnglish;
  static const json::Type& json();
};

// In the same order.
Result<std::vector<std::string>> translate_texts(Services& services, const TranslateTexts& request);

}  // namespace torvane::commands
