#include "commands/texts/translate.h"

#include "json/record.h"

namespace torvane::commands {

JSON_RECORD(TranslateTexts, required("texts", &TranslateTexts::texts),
            required("language", &TranslateTexts::language));

Result<std::vector<std::string>> translate_texts(Services&, const TranslateTexts& request) {
  std::vector<std::string> translations;
  for (const std::string& text : request.texts)
    translations.push_back(wording::translated(text, request.language));
  return translations;
}

}  // namespace torvane::commands
