#include "wording/dictionary.h"

#include <cstdlib>

#include "base/text.h"
#include "json/json.h"
#include "json/record.h"
#include "wording/template.h"

namespace torvane::wording {

extern const std::string_view kEnglishTexts;
extern const std::string_view kQuestionTexts;

JSON_RECORD(LocalizedText, required("zh-CN", &LocalizedText::chinese),
            required("en", &LocalizedText::english));

namespace {

struct Line {
  Template source, target;
};

const std::map<std::string, LocalizedText>& questions() {
  static const auto texts = json::read<std::map<std::string, LocalizedText>>(kQuestionTexts);
  return *texts;
}

std::vector<Line> read_lines(Language language) {
  auto texts = json::read<std::map<std::string, std::string>>(kEnglishTexts);
  for (const auto& [key, question] : questions())
    texts->emplace(question.chinese, question.english);
  std::vector<Line> found;
  for (const auto& [chinese, english] : *texts) {
    Line line{Template(chinese), Template(english)};
    if (language == Language::kChinese) std::swap(line.source, line.target);
    if (line.source.is_positional() && line.source.has_words()) found.push_back(std::move(line));
  }
  // The one that says most about a text fits it best.
  std::ranges::stable_sort(found, std::greater(),
                           [](const Line& line) { return line.source.literal_size(); });
  return found;
}

const std::vector<Line>& lines_for(Language language) {
  static const std::vector<Line> english = read_lines(Language::kEnglish);
  static const std::vector<Line> chinese = read_lines(Language::kChinese);
  return language == Language::kEnglish ? english : chinese;
}

// Names of files are never translated. Several values are a list in Chinese: "a.jpg、b.jpg".
std::string value_text(std::string_view value, Language language) {
  if (value.starts_with('/')) return std::string(value);
  constexpr std::string_view kComma = "、";
  std::string text = translated(value, language);
  if (language == Language::kEnglish)
    for (size_t at = 0; (at = text.find(kComma, at)) != text.npos;)
      text.replace(at, kComma.size(), ", ");
  return text;
}

std::string_view variable(const char* name) {
  const char* value = std::getenv(name);
  return value ? value : "";
}

// "zh" in "zh_CN.UTF-8"
std::string_view language_code(std::string_view locale) {
  return locale.substr(0, locale.find_first_of("_.@"));
}

std::optional<Language> known_language(std::string_view code) {
  if (code == "zh") return Language::kChinese;
  if (code == "en") return Language::kEnglish;
  return std::nullopt;
}

}  // namespace

Language system_language() {
  for (const char* name : {"LC_ALL", "LC_MESSAGES", "LANG"}) {
    const std::string_view locale = variable(name);
    if (locale.empty()) continue;
    const std::string_view code = language_code(locale);
    if (code == "C" || code == "POSIX") return Language::kEnglish;
    for (const std::string_view preferred : split(variable("LANGUAGE"), ':'))
      if (const auto known = known_language(language_code(preferred))) return *known;
    return known_language(code).value_or(Language::kEnglish);
  }
  return Language::kEnglish;
}

std::string translated(std::string_view text, Language language) {
  if (text.contains('\n')) {
    std::vector<std::string> parts;
    for (std::string_view part : split(text, '\n')) parts.push_back(translated(part, language));
    return join(parts, "\n");
  }
  for (const Line& line : lines_for(language)) {
    auto values = line.source.match(text);
    if (!values) continue;
    for (auto& [name, value] : *values) value = value_text(value, language);
    return line.target.filled(*values);
  }
  return std::string(text);
}

LocalizedText localized_text(std::string_view key, uint64_t count) {
  const auto found = questions().find(std::string(key));
  if (found == questions().end()) return {};
  const Template::Values values = {{"count", std::to_string(count)}};
  return {.chinese = Template(found->second.chinese).filled(values),
          .english = Template(found->second.english).filled(values)};
}

}  // namespace torvane::wording
