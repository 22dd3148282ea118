// The program's texts in the user's language. The desktop program's pages read the same two files
// for texts of their own; what the program has said they have translated here (commands/texts/):
// - web/src/text/english.json maps source texts, mostly Chinese, to English. "{}" stands for what
//   changes from time to time, in the same order in both. Places with names are the pages' own.
// - web/src/text/questions.json has the texts of questions, in both languages, by key.
//
// tools/check-texts fails while a source text has no line there.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/enum_names.h"
#include "json/type.h"

namespace torvane::wording {

enum class Language { kChinese, kEnglish };
ENUM_NAMES(Language, "zh-CN", "en");

// Chinese where the locale names it, as LC_ALL, LC_MESSAGES, LANG and the list in LANGUAGE tell it.
Language system_language();

// A text that the program has made, with all that it has put in. A text of several lines may have a
// line for each in the dictionary. What isn't there stays as it is, as file names do.
std::string translated(std::string_view text, Language language);

// For whoever shows a question and knows the user's language better.
struct LocalizedText {
  std::string chinese, english;

  static const json::Type& json();  // {"zh-CN": ..., "en": ...}
};

// "{count}" in the text becomes the number. A key that doesn't exist gives two empty texts.
LocalizedText localized_text(std::string_view key, uint64_t count);

}  // namespace torvane::wording
