// Small operations on text. Text is UTF-8 throughout; case and white space are ASCII's where
// nothing else is said.
#pragma once

#include <concepts>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace torvane {

std::string_view trim(std::string_view text);
std::string lower_ascii(std::string_view text);
bool equal_ignoring_case(std::string_view a, std::string_view b);
// What follows the marker, which is looked for anywhere in the text; nothing where it is missing.
std::optional<std::string_view> text_after(std::string_view text, std::string_view marker);

// The parts between separators, empty ones included; an empty text gives one empty part. The parts
// point into the text.
std::vector<std::string_view> split(std::string_view text, char separator);
// The parts between line ends, without the carriage return before a line feed and without an empty
// last line.
std::vector<std::string_view> lines(std::string_view text);
// What stands between white space, never empty.
std::vector<std::string_view> words(std::string_view text);
// A text that is gone before its parts are used.
template <std::same_as<std::string> S>
std::vector<std::string_view> split(S&& text, char separator) = delete;
template <std::same_as<std::string> S>
std::vector<std::string_view> lines(S&& text) = delete;
template <std::same_as<std::string> S>
std::vector<std::string_view> words(S&& text) = delete;

template <class Range>
std::string join(const Range& parts, std::string_view separator) {
  std::string joined;
  bool first = true;
  for (const auto& part : parts) {
    if (!first) joined += separator;
    joined += part;
    first = false;
  }
  return joined;
}

bool is_utf8(std::string_view bytes);
// Invalid bytes replaced by U+FFFD.
std::string to_utf8(std::string_view bytes);
// Without the sequences with which programs colour what they write to a terminal.
std::string without_colours(std::string_view text);
// At most this many characters (not bytes) of UTF-8 text, from its start or its end.
std::string_view first_characters(std::string_view text, size_t count);
std::string_view last_characters(std::string_view text, size_t count);
// One character, by Unicode's rules.
bool is_white_space(std::string_view character);

}  // namespace torvane
