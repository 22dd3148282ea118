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

// The last lines of what was read, no more than are wanted. Moves the window's start to them.
void take_tail(LogWindow& window, const WindowRequest& request) {
  std::string& text = window.text;
  const auto drop = [&](size_t count) {
    text.erase(0, count);
    window.start += count;
  };
  if (window.start > request.from) {
    window.truncated = true;
    drop(text.find('\n') + 1);  // npos + 1 is 0
  }
  const size_t continued = std::ranges::find_if_not(text, continues_character) - text.begin();
  if (continued > 0 && continued == text.size()) window.kind = LogWindow::Kind::kNoRoom;
  drop(continued);
  if (const size_t lines = count_lines(text); lines > request.lines) {
    window.truncated = true;
    drop(end_of_line(text, lines - request.lines));
  }
}

}  // namespace

Result<LogWindow> read_window(const platform::File& log, const WindowRequest& request) {
  using enum LogWindow::Kind;
  const uint64_t there = request.readable - std::min(request.readable, request.from);
  const uint64_t size = std::min(request.bytes, there);
  const bool cut = request.bytes <= there;
  LogWindow window{.start = request.tail ? request.readable - size : request.from};
  std::string& text = window.text;
  text.resize(size);
  if (TRY(log.read_at(window.start, text)) != size)
    return fail(Error::io(IoKind::kUnexpectedEof, "failed to fill whole buffer"));
  if (request.tail) take_tail(window, request);

  const bool is_unfinished = request.live || window.end() < request.readable;
  const bool is_long_line = is_unfinished && cut && !text.empty() && !text.contains('\n');
  if (is_unfinished && !is_long_line) text.resize(text.rfind('\n') + 1);
  const bool more_lines = count_lines(text) > request.lines;
  if (more_lines) text.resize(end_of_line(text, request.lines));
  const size_t whole = whole_characters(text);
  if (whole == 0 && !text.empty()) window.kind = kNoRoom;
  text.resize(whole);

  if (text.empty()) {
    if (!cut) window.kind = kNothing;  // the rest of the character will come
  } else if (is_long_line) {
    window.kind = kLongLine;
  } else {
    const bool lacks_beginning = request.tail && window.start > request.from;
    window.kind = lacks_beginning && window.ends_inside_line() ? kPartOfLine : kLines;
  }
  window.more = window.end() < request.readable && (!request.live || cut || more_lines);
  return window;
}

}  // namespace torvane::tasks
