#include "wording/older_messages.h"

#include <set>

#include "base/text.h"

namespace torvane::wording {
namespace {

// "GPU_SELECTION_CHANGED: ..." told callers first what they looked for.
std::string_view code_before(std::string_view words) {
  const std::string_view code = words.substr(0, words.find(':'));
  const auto belongs = [](char c) { return (c >= 'A' && c <= 'Z') || c == '_'; };
  return code.contains('_') && std::ranges::all_of(code, belongs) ? code : "";
}

// What only introduces the words, however often it stands there.
std::string_view without_introductions(std::string_view words, std::set<std::string>& known_by) {
  static const std::string all[] = {Error::message("").text(), Error::io(IoKind::kOther, "").text(),
                                    Error::of(Error::Kind::kInvalidVideo).text()};
  // The last one also stood before what was wrong with photos.
  const std::span introductions(all, known_by.contains("unusable_photos") ? 3 : 2);
  for (;;) {
    const auto introduction = std::ranges::find_if(
        introductions, [&](const std::string& text) { return words.starts_with(text); });
    const std::string_view code = code_before(words);
    if (introduction != introductions.end()) {
      words.remove_prefix(introduction->size());
    } else if (!code.empty()) {
      known_by.emplace(code);
      const std::string_view rest = trim(words.substr(std::min(code.size() + 1, words.size())));
      if (rest.empty()) return code;  // it may be all that was said
      words = rest;
    } else {
      return words;
    }
  }
}

}  // namespace

bool take_facts(std::string& message, std::optional<FailureFacts>& known) {
  if (known) return false;
  FailureFacts& facts = known.emplace();
  std::vector<std::string_view> told;
  std::set<std::string> known_by;
  for (const std::string_view line : lines(message)) {
    const auto value = [&](std::string_view key) {
      return line.starts_with(key) ? std::optional(line.substr(key.size())) : std::nullopt;
    };
    if (const auto name = value("found=")) {
      known_by.emplace(*name);
    } else if (const auto advice = value("advice=")) {
      if (!facts.advice.empty()) facts.advice += '\n';
      facts.advice += *advice;
    } else if (const auto file = value("path=").or_else([&] { return value("output="); })) {
      if (facts.file.empty()) facts.file = *file;
    } else {
      told.push_back(line);
    }
  }
  if (told.empty()) return true;
  const std::string_view words = without_introductions(told.front(), known_by);
  if (words != told.front()) facts.words = words;
  for (std::string_view line : told) {
    if (line == told.front()) line = words;
    // So engines say it: "/card/garden.mp4: Permission denied".
    if (!facts.file.empty()) line = text_after(line, facts.file + ": ").value_or(line);
    if (const auto kind = io_kind_of_words(line)) known_by.emplace(name_of(*kind));
  }
  facts.names = {known_by.begin(), known_by.end()};
  message = join(told, "\n");
  return true;
}

}  // namespace torvane::wording
