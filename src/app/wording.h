// The few texts that stand outside the pages, in the system's language.
#pragma once

#include "wording/dictionary.h"

namespace torvane::app {

inline std::string in_words(std::string_view text) {
  return wording::translated(text, wording::system_language());
}

}  // namespace torvane::app
