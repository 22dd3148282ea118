#include "tasks/logs/cursor.h"

#include <openssl/hmac.h>

#include <array>
#include <deque>

#include "base/guarded.h"
#include "base/numbers.h"
#include "base/sha256.h"
#include "json/json.h"
#include "platform/random.h"

namespace torvane::tasks {

JSON_RECORD(LogPosition, required("identity", &LogPosition::identity),
            required("offset", &LogPosition::offset), required("anchor", &LogPosition::anchor),
            defaulted("rebased", &LogPosition::rebased),
            defaulted("inside_line", &LogPosition::inside_line));

JSON_RECORD(LogCursor, required("task_id", &LogCursor::task_id),
            required("run_id", &LogCursor::run_id), required("sources", &LogCursor::sources),
            defaulted("all_sources", &LogCursor::all_sources),
            required("files", &LogCursor::files));

namespace {

constexpr size_t kDigits = 24;  // of the signature; nobody guesses them
constexpr size_t kAnchorBytes = 32;

// Equal positions have equal signatures, so that somebody who waits for a log fills no memory.
std::string signature(std::string_view text) {
  static const auto key = [] {
    std::array<uint8_t, 32> random;
    platform::fill_random(random);
    return random;
  }();
  std::array<uint8_t, 32> tag;
  HMAC(EVP_sha256(), key.data(), key.size(), reinterpret_cast<const uint8_t*>(text.data()),
       text.size(), tag.data(), nullptr);
  std::string digits;
  for (const uint8_t byte : std::span(tag).first(kDigits / 2)) append_hex(digits, byte);
  return digits;
}

struct SignedCursor {
  std::string signature;
  LogCursor cursor;
};
// Those that were used last stand at the end.
Guarded<std::deque<SignedCursor>> latest_cursors;

// Moves it to the end.
std::optional<LogCursor> find_cursor(std::deque<SignedCursor>& cursors, std::string_view text) {
  const auto found = std::ranges::find(cursors, text, &SignedCursor::signature);
  if (found == cursors.end()) return std::nullopt;
  std::rotate(found, found + 1, cursors.end());
  return cursors.back().cursor;
}

}  // namespace

ServiceResult<std::string> sign_cursor(const LogCursor& cursor) {
  const auto text = json::compact_text(cursor);
  if (!text) return fail("INVALID_DATA", text.error().detail());
  std::string name = signature(*text);
  const auto cursors = latest_cursors.hold();
  if (find_cursor(*cursors, name)) return name;
  if (cursors->size() == kMostCursors) cursors->pop_front();
  cursors->push_back({name, cursor});
  return name;
}

ServiceResult<LogCursor> verify_cursor(std::string_view text) {
  const auto is_digit = [](char c) { return hex_digit(c) >= 0; };
  if (text.size() != kDigits || !std::ranges::all_of(text, is_digit))
    return fail("INVALID_CURSOR", "日志 cursor 无效");
  auto cursor = find_cursor(*latest_cursors.hold(), text);
  if (!cursor)
    return fail("CURSOR_INVALID_OR_EXPIRED", "cursor 无效或应用已重启，请清空 cursor 重新读取");
  return *std::move(cursor);
}

ServiceResult<> check_cursor_binding(const LogCursor& cursor, const LogSelection& selection) {
  const bool same_sources = cursor.sources == selection.sources ||
                            (selection.all_sources && cursor.all_sources &&
                             std::ranges::includes(selection.sources, cursor.sources));
  if (cursor.task_id != selection.task_id || cursor.run_id != selection.run_id || !same_sources)
    return fail("CURSOR_MISMATCH", "cursor 不属于该任务、执行或来源筛选");
  return {};
}

Result<std::string> position_anchor(const platform::File& file, uint64_t offset) {
  std::string before(std::min<uint64_t>(offset, kAnchorBytes), '\0');
  if (TRY(file.read_at(offset - before.size(), before)) != before.size())
    return fail(Error::io(IoKind::kUnexpectedEof, "failed to fill whole buffer"));
  return sha256_text(before);
}

}  // namespace torvane::tasks
