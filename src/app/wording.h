// The few texts that stand outside the pages, in the system's language.
#pragma once

#include "wording/dictionary.h"

namespace torvane::app {

inline wording::Language language() {
  return wording::system_language().value_or(wording::Language::kEnglish);
}
inline std::string in_words(std::string_view text) { return wording::translated(text, language()); }

}  // namespace torvane::app
