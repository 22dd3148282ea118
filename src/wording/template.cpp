#include "wording/template.h"

#include <algorithm>
#include <cctype>

namespace torvane::wording {

Template::Template(std::string_view text) {
  while (true) {
    const size_t open = text.find('{');
    const size_t close = text.find('}', open);
    literals_.emplace_back(text.substr(0, close == text.npos ? text.npos : open));
    if (close == text.npos) return;
    const std::string_view name = text.substr(open + 1, close - open - 1);
    names_.push_back(name.empty() ? std::to_string(names_.size()) : std::string(name));
    text.remove_prefix(close + 1);
  }
}

std::optional<Template::Values> Template::match(std::string_view text) const {
  const std::string &first = literals_.front(), &last = literals_.back();
  if (names_.empty()) return text == first ? std::optional(Values()) : std::nullopt;
  if (text.size() < first.size() + last.size() || !text.starts_with(first) || !text.ends_with(last))
    return {};
  text.remove_prefix(first.size());
  text.remove_suffix(last.size());
  Values values;
  for (size_t i = 0; i + 1 < names_.size(); ++i) {
    const size_t end = text.find(literals_[i + 1]);
    if (end == text.npos) return {};
    values[names_[i]] = text.substr(0, end);
    text.remove_prefix(end + literals_[i + 1].size());
  }
  values[names_.back()] = text;
  return values;
}

std::string Template::filled(const Values& values) const {
  std::string text = literals_.front();
  for (size_t i = 0; i < names_.size(); ++i) {
    if (const auto value = values.find(names_[i]); value != values.end()) text += value->second;
    text += literals_[i + 1];
  }
  return text;
}

bool Template::is_positional() const {
  return std::ranges::all_of(names_, [](const std::string& name) { return name[0] <= '9'; });
}

size_t Template::literal_size() const {
  size_t size = 0;
  for (const std::string& literal : literals_) size += literal.size();
  return size;
}

bool Template::has_words() const {
  // Bytes beyond ASCII are Chinese here.
  const auto is_letter = [](unsigned char c) { return std::isalpha(c) != 0 || c >= 0x80; };
  return std::ranges::any_of(literals_, [&](const std::string& literal) {
    return std::ranges::any_of(literal, is_letter);
  });
}

}  // namespace torvane::wording
