#include "tasks/logs/log_window.h"

#include <algorithm>

namespace torvane::tasks {
namespace {

bool continues_character(char byte) { return (static_cast<uint8_t>(byte) & 0xC0) == 0x80; }

size_t count_lines(std::string_view text) { return std::ranges::count(text, '\n'); }

// Behind the line feed with this number, counted from 1.
size_t end_of_line(std::string_view text, size_t number) {
  size_t end = 0;
  while (number-- > 0) end = text.find('\n', end) + 1;
  return end;
}

// How many bytes the character that begins so has.
size_t character_size(char first) {
  const auto byte = static_cast<uint8_t>(first);
  return byte >= 0xF0 ? 4 : byte >= 0xE0 ? 3 : byte >= 0xC0 ? 2 : 1;
}

// Without the character at the end that isn't all there.
size_t whole_characters(std::string_view text) {
  size_t last = text.size();
  while (last > 0 && text.size() - last < 3 && continues_character(text[last - 1])) --last;
  if (last == 0) return text.size();
  const size_t there = text.size() - last + 1;
  return there < character_size(text[last - 1]) ? last - 1 : text.size();
}

}  // namespace

WindowBytes plan_window(const WindowRequest& request) {
  const uint64_t there = request.readable - std::min(request.readable, request.from);
  const uint64_t size = std::min(request.bytes, there);
  return {.start = request.tail ? std::max(request.from, request.readable - size) : request.from,
          .size = size,
          .cut = request.bytes <= there};
}

LogWindow take_window(const WindowRequest& request, const WindowBytes& plan, std::string bytes) {
  LogWindow window = {.start = plan.start, .text = std::move(bytes)};
  std::string& text = window.text;
  const auto drop = [&](size_t count) {
    text.erase(0, count);
    window.start += count;
  };
  if (request.tail) {
    if (window.start > request.from) {
      window.truncated = true;
      drop(text.find('\n') + 1);  // npos + 1 is 0
    }
    const size_t continued = std::ranges::find_if_not(text, continues_character) - text.begin();
    window.too_small = continued > 0 && continued == text.size();
    drop(continued);
    if (const size_t lines = count_lines(text); lines > request.lines) {
      window.truncated = true;
      drop(end_of_line(text, lines - request.lines));
    }
  }

  const bool more_behind = window.start + text.size() < request.readable;
  if ((request.live || more_behind) && !text.ends_with('\n')) {
    const size_t end = text.rfind('\n') + 1;
    window.one_long_line = end == 0 && plan.cut && !text.empty();
    if (!window.one_long_line) text.resize(end);
  }
  window.more_lines = count_lines(text) > request.lines;
  if (window.more_lines) text.resize(end_of_line(text, request.lines));
  const size_t whole = whole_characters(text);
  window.too_small |= whole == 0 && !text.empty();
  text.resize(whole);

  window.inside_line = !text.empty() && !text.ends_with('\n');
  window.hidden =
      window.one_long_line || (request.tail && window.start > request.from && window.inside_line);
  return window;
}

}  // namespace torvane::tasks
