#include "tasks/logs/cursor.h"

#include <openssl/crypto.h>
#include <openssl/hmac.h>

#include "base/numbers.h"
#include "base/sha256.h"
#include "json/json.h"
#include "platform/random.h"

namespace torvane::tasks {

JSON_RECORD(LogPosition, required("identity", &LogPosition::identity),
            required("offset", &LogPosition::offset), required("anchor", &LogPosition::anchor),
            defaulted("rebased", &LogPosition::rebased),
            defaulted("inside_line", &LogPosition::inside_line));

JSON_RECORD(LogCursor, kObjectOnly, required("version", &LogCursor::version),
            required("task_id", &LogCursor::task_id), required("run_id", &LogCursor::run_id),
            required("sources", &LogCursor::sources),
            defaulted("all_sources", &LogCursor::all_sources),
            required("files", &LogCursor::files));

namespace {

constexpr size_t kLongestCursor = 32'768;
constexpr size_t kAnchorBytes = 32;

std::string hex(std::string_view bytes) {
  std::string text;
  for (const char byte : bytes) append_hex(text, static_cast<uint8_t>(byte));
  return text;
}

std::optional<std::string> from_hex(std::string_view digits) {
  if (digits.size() % 2 != 0) return std::nullopt;
  std::string bytes;
  for (size_t i = 0; i < digits.size(); i += 2) {
    const int high = hex_digit(digits[i]), low = hex_digit(digits[i + 1]);
    if (high < 0 || low < 0) return std::nullopt;
    bytes += static_cast<char>(high * 16 + low);
  }
  return bytes;
}

std::string signature(std::string_view text, const CursorKey& key) {
  std::string tag(32, '\0');
  HMAC(EVP_sha256(), key.data(), key.size(), reinterpret_cast<const uint8_t*>(text.data()),
       text.size(), reinterpret_cast<uint8_t*>(tag.data()), nullptr);
  return tag;
}

std::unexpected<ServiceError> invalid() { return fail("INVALID_CURSOR", "日志 cursor 无效"); }

}  // namespace

const CursorKey& process_cursor_key() {
  static const CursorKey key = [] {
    CursorKey random;
    platform::fill_random(random);
    return random;
  }();
  return key;
}

ServiceResult<std::string> sign_cursor(const LogCursor& cursor, const CursorKey& key) {
  const auto text = json::compact_text(cursor);
  if (!text) return fail("INVALID_DATA", text.error().detail());
  return hex(*text) + '.' + hex(signature(*text, key));
}

ServiceResult<LogCursor> verify_cursor(std::string_view text, const CursorKey& key) {
  const size_t dot = text.find('.');
  if (text.size() > kLongestCursor || dot == std::string_view::npos) return invalid();
  const auto payload = from_hex(text.substr(0, dot)), tag = from_hex(text.substr(dot + 1));
  if (!payload || !tag) return invalid();
  const std::string expected = signature(*payload, key);
  if (tag->size() != expected.size() ||
      CRYPTO_memcmp(tag->data(), expected.data(), expected.size()) != 0)
    return fail("CURSOR_INVALID_OR_EXPIRED", "cursor 无效或应用已重启，请清空 cursor 重新读取");
  auto cursor = json::read<LogCursor>(*payload);
  if (!cursor) return invalid();
  return *std::move(cursor);
}

ServiceResult<> check_cursor_binding(const LogCursor& cursor, const LogSelection& selection) {
  const bool same_sources = cursor.sources == selection.sources ||
                            (selection.all_sources && cursor.all_sources &&
                             std::ranges::includes(selection.sources, cursor.sources));
  if (cursor.version != 1 || cursor.task_id != selection.task_id ||
      cursor.run_id != selection.run_id || !same_sources)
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
