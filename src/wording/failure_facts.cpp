#include "wording/failure_facts.h"

#include <map>

#include "base/failure_name.h"
#include "base/text.h"

namespace torvane::wording {
namespace {

// Engines tell errors of files in the system's words. These are the names of their IoKinds.
const std::map<std::string, std::string_view, std::less<>>& names_by_system_words() {
  static const auto kinds = [] {
    std::map<std::string, std::string_view, std::less<>> found;
    for (int number = 1; number < 134; ++number) {
      const Error error = Error::io(number);
      found.emplace(error.detail(), name_of(*error.io_kind()));
    }
    return found;
  }();
  return kinds;
}

// The message's first words are known already; below them stands what an engine has said.
void learn_from_engines(FailureFacts& facts) {
  for (const std::string_view line : lines(facts.message)) {
    std::string_view words = line == lines(facts.message).front() ? facts.words : line;
    // So they say it: "/card/garden.mp4: Permission denied".
    if (!facts.file.empty()) words = text_after(words, facts.file + ": ").value_or(words);
    if (const auto name = names_by_system_words().find(words);
        name != names_by_system_words().end())
      facts.known_by.emplace(name->second);
  }
}

// "GPU_SELECTION_CHANGED: ..." tells callers first what they look for.
std::string_view code_before(std::string_view message) {
  const std::string_view code = message.substr(0, message.find(':'));
  const auto belongs = [](char c) { return (c >= 'A' && c <= 'Z') || c == '_'; };
  return code.contains('_') && std::ranges::all_of(code, belongs) ? code : "";
}

// Takes such codes from the beginning of the words. True when there was one, and there are others.
bool take_code(FailureFacts& facts) {
  const std::string code(code_before(facts.words));
  if (code.empty()) return false;
  facts.known_by.insert(code);
  const std::string rest(
      trim(std::string_view(facts.words).substr(std::min(code.size() + 1, facts.words.size()))));
  facts.words = rest.empty() ? code : rest;  // it may be all that was said
  return !rest.empty();
}

bool is_of_photos(const std::vector<std::string_view>& names) {
  return std::ranges::find(names, name_of(FailureName::kUnusablePhotos)) != names.end();
}

// The words that introduce a message, and also stand before what is wrong with photos.
bool take_introduction(FailureFacts& facts, bool of_photos) {
  static const std::string all[] = {Error::message("").text(), Error::io(IoKind::kOther, "").text(),
                                    Error::of(Error::Kind::kInvalidVideo).text()};
  for (const std::string& introduction : std::span(all, of_photos ? 3 : 2)) {
    if (!facts.words.starts_with(introduction)) continue;
    facts.words.erase(0, introduction.size());
    return true;
  }
  return false;
}

}  // namespace

FailureFacts facts_of(const Error& error) {
  FailureFacts facts =
      read_facts({.code = ServiceError(error).code, .message = text_with_facts(error)});
  if (!error.file().empty()) facts.file = shown(error.file());
  return facts;
}

FailureFacts read_facts(const StoredFailure& failure) {
  const std::vector<std::string_view> names = names_in(failure.message);
  FailureFacts facts{.message = failure.message,
                     .words = failure.message.substr(0, failure.message.find('\n')),
                     .known_by = {names.begin(), names.end()}};
  facts.known_by.insert(failure.code);
  if (failure.classification) facts.known_by.insert(*failure.classification);
  for (const std::string_view line : lines(facts.message)) {
    for (const std::string_view key : {"path=", "output="})
      if (facts.file.empty() && line.starts_with(key)) facts.file = line.substr(key.size());
    if (!line.starts_with(kAdviceKey)) continue;
    if (!facts.advice.empty()) facts.advice += '\n';
    facts.advice += line.substr(kAdviceKey.size());
  }
  while (take_introduction(facts, is_of_photos(names)) || take_code(facts)) {
  }
  learn_from_engines(facts);
  return facts;
}

}  // namespace torvane::wording
