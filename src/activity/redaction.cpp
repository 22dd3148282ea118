#include "activity/redaction.h"

#include <utf8proc.h>

#include <algorithm>
#include <cstdlib>

#include "base/text.h"
#include "platform/network.h"
#include "platform/user_folders.h"

namespace torvane::activity {
namespace {

constexpr std::string_view kRedacted = "[REDACTED]";
constexpr std::string_view kRedactedLine = "[REDACTED_PRIVATE_LINE]";
// Looked for in a line without white space and quotes.
constexpr std::string_view kPrivateLineWords[] = {
    "authorization", "bearer",       "password",      "passwd",   "secret", "api_key",
    "apikey",        "access_token", "refresh_token", "token=",   "token:", "username=",
    "hostname=",     "username:",    "hostname:",     "user=",    "user:",  "serial",
    "uuid",          "luid",         "install_id",    "installid"};
constexpr std::string_view kWordDelimiters = "\"'()[]{}<>,;";
// Where they occur, numbers with many digits tell a place.
constexpr std::string_view kPlaceWords[] = {
    "latitude", "longitude", "lat=", "lon=", "location", "iso6709", "gps", "ecef"};

struct Character {
  char32_t code = 0;
  std::string_view bytes;
};

// The text has to be valid UTF-8; at its end the result has no bytes.
Character first_character(std::string_view text) {
  utf8proc_int32_t code = 0;
  const auto length = utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(text.data()),
                                       static_cast<utf8proc_ssize_t>(text.size()), &code);
  if (length <= 0) return {};
  return {static_cast<char32_t>(code), text.substr(0, static_cast<size_t>(length))};
}

bool is_letter(char32_t c) {
  const auto category = utf8proc_category(static_cast<utf8proc_int32_t>(c));
  return category >= UTF8PROC_CATEGORY_LU && category <= UTF8PROC_CATEGORY_LO;
}

bool is_word_character(char32_t c) {
  const auto category = utf8proc_category(static_cast<utf8proc_int32_t>(c));
  return c == '_' || is_letter(c) ||
         (category >= UTF8PROC_CATEGORY_ND && category <= UTF8PROC_CATEGORY_NO);
}

bool is_ascii_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
bool is_ascii_digit(char c) { return c >= '0' && c <= '9'; }

std::string without_control_characters(std::string_view text) {
  std::string result;
  while (!text.empty()) {
    const auto [code, bytes] = first_character(text);
    const bool control =
        (code < 0x20 && code != '\t' && code != '\n') || (code >= 0x7F && code < 0xA0);
    if (!control) result += bytes;
    text.remove_prefix(bytes.size());
  }
  return result;
}

// A short token is part of many words, and is private only as a word of its own.
bool stands_alone(std::string_view text, size_t begin, size_t end) {
  const std::string_view before = last_characters(text.substr(0, begin), 1);
  return !(!before.empty() && is_word_character(first_character(before).code)) &&
         !(end < text.size() && is_word_character(first_character(text.substr(end)).code));
}

std::string without_token(const std::string& text, std::string_view token) {
  const std::string lower_text = lower_ascii(text), lower_token = lower_ascii(token);
  const bool anywhere = first_characters(token, 2).size() < token.size();
  std::string result;
  size_t done = 0;
  for (size_t at = 0; (at = lower_text.find(lower_token, at)) != std::string::npos;
       at += token.size()) {
    if (!anywhere && !stands_alone(text, at, at + token.size())) continue;
    result.append(text, done, at - done);
    result += kRedacted;
    done = at + token.size();
  }
  return result.append(text, done);
}

bool holds_address(std::string_view text) {
  std::string_view bracketed = text;
  while (bracketed.starts_with('[')) bracketed.remove_prefix(1);
  return platform::is_network_address(text) ||
         platform::is_network_address(bracketed.substr(0, bracketed.find(']'))) ||
         platform::is_network_address(text.substr(0, text.find(':')));
}

// "scan.ply", "example.com", but not "colmap.exe" and "a.mp4".
bool has_private_extension(std::string_view word) {
  const size_t dot = word.rfind('.');
  if (dot == std::string_view::npos) return false;
  std::string_view extension = word.substr(dot + 1);
  while (!extension.empty() && !is_ascii_letter(extension.back()) &&
         !is_ascii_digit(extension.back()))
    extension.remove_suffix(1);
  if (extension.size() < 2 || extension.size() > 16) return false;
  if (!std::ranges::all_of(extension, is_ascii_letter)) return false;
  constexpr std::string_view kPrograms[] = {"so", "dylib", "exe", "dll"};
  return std::ranges::find(kPrograms, lower_ascii(extension)) == std::end(kPrograms);
}

// "48.208" and more, also behind a name: "LAT=48.208".
bool is_precise_number(std::string_view word) {
  const size_t dot = word.rfind('.');
  if (dot == std::string_view::npos || dot == 0 || !is_ascii_digit(word[dot - 1])) return false;
  const std::string_view decimals = word.substr(dot + 1);
  return std::ranges::count_if(decimals, is_ascii_digit) >= 3;
}

// As cameras write a place into videos: "+48.2082+016.3738/".
bool is_place(std::string_view word) {
  const auto coordinate = [&] {
    if (!word.starts_with('+') && !word.starts_with('-')) return false;
    const size_t end = std::min(word.find_first_not_of("0123456789.", 1), word.size());
    word.remove_prefix(end);
    return end > 2;
  };
  return coordinate() && coordinate();
}

bool has_letter(std::string_view word) {
  while (!word.empty()) {
    const auto [code, bytes] = first_character(word);
    if (is_letter(code)) return true;
    word.remove_prefix(bytes.size());
  }
  return false;
}

// "（12/40）": a sentence may go on without white space, but neither before nor behind a count as a
// path does.
bool is_count(std::string_view word, size_t slash) {
  constexpr std::string_view kDigits = "0123456789,";
  const auto is_digit = [&](size_t at) { return at < word.size() && is_ascii_digit(word[at]); };
  if (slash == 0 || !is_digit(slash - 1) || !is_digit(slash + 1)) return false;
  const size_t begin = word.find_last_not_of(kDigits, slash - 1) + 1;
  const size_t end = std::min(word.find_first_not_of(kDigits, slash + 1), word.size());
  const auto goes_on = [](std::string_view text) {
    const char32_t next = first_character(text).code;
    return is_word_character(next) || next == '/' || next == '-' || next == '.';
  };
  return !goes_on(last_characters(word.substr(0, begin), 1)) && !goes_on(word.substr(end));
}

bool has_path_slash(std::string_view word) {
  for (size_t at = word.find('/'); at != std::string_view::npos; at = word.find('/', at + 1))
    if (!is_count(word, at)) return true;
  return false;
}

bool is_private_word(std::string_view word, bool beside_place) {
  const size_t begin = word.find_first_not_of(kWordDelimiters);
  if (begin == std::string_view::npos) return false;
  word = word.substr(begin, word.find_last_not_of(kWordDelimiters) - begin + 1);
  if (word == "final.ply") return false;  // every project has one
  if (is_place(word) || (beside_place && is_precise_number(word))) return true;

  for (size_t i = 0; i + 2 < word.size(); ++i)
    if (is_ascii_letter(word[i]) && word[i + 1] == ':' &&
        (word[i + 2] == '/' || word[i + 2] == '\\'))
      return true;
  if ((word.starts_with('/') && word != "/") || word.find("://") != std::string_view::npos)
    return true;
  if (word.starts_with("www.")) return true;
  if (word.find_first_of("@\\") != std::string_view::npos) return true;
  if (has_path_slash(word) && has_letter(word) && word != "WebGPU/WebGL2" &&
      word != "WebGL2/WebGPU")
    return true;

  const std::string_view value = word.substr(word.rfind('=') + 1);
  if (holds_address(value) || holds_address(value.substr(value.find(':') + 1))) return true;
  return has_private_extension(word);
}

// In lower case, without white space and quotes.
std::string compact_form(std::string_view line) {
  std::string compact;
  while (!line.empty()) {
    const auto [code, bytes] = first_character(line);
    if (!is_white_space(bytes) && code != '"' && code != '\'') compact += bytes;
    line.remove_prefix(bytes.size());
  }
  return lower_ascii(compact);
}

// FFmpeg tells what people and their cameras have written into a video, each on a line that begins
// with a name in a column of its own: "    title           : Our garden". The place of such a text.
size_t find_written_text(std::string_view line) {
  constexpr size_t kIndent = 4, kColumn = 16;
  const size_t begin = line.find_first_not_of(' '), colon = line.find(": ");
  if (begin == std::string_view::npos || begin < kIndent || colon == std::string_view::npos)
    return std::string_view::npos;
  const std::string_view name = line.substr(begin, colon - begin);
  const bool goes_on = name.empty() && begin >= kIndent + kColumn;  // from the line before
  const bool in_column = name.size() == kColumn || (name.size() > kColumn && !name.contains(' '));
  if (!goes_on && !in_column) return std::string_view::npos;
  constexpr std::string_view kTechnical[] = {"major_brand", "minor_version", "compatible_brands",
                                             "encoder"};
  const bool technical = std::ranges::find(kTechnical, trim(name)) != std::end(kTechnical);
  return technical ? std::string_view::npos : colon + 2;
}

// There an apostrophe quotes nothing: "can't".
bool between_letters(std::string_view before, std::string_view after) {
  return is_letter(first_character(last_characters(before, 1)).code) &&
         is_letter(first_character(after).code);
}

// Words end at white space, but not inside quotes: a quoted name with blanks is one word.
std::string redact_log_line(std::string_view line) {
  const std::string compact = compact_form(line);
  const auto speaks_of = [&](std::string_view word) { return compact.contains(word); };
  if (std::ranges::any_of(kPrivateLineWords, speaks_of)) return std::string(kRedactedLine);
  if (const size_t text = find_written_text(line); text < line.size())
    return std::string(line.substr(0, text)).append(kRedacted);
  const bool tells_place = std::ranges::any_of(kPlaceWords, speaks_of);
  std::string result;
  std::string word;
  const auto end_word = [&] {
    if (word.empty()) return;
    result += is_private_word(word, tells_place) ? kRedacted : word;
    word.clear();
  };
  char32_t quote = 0;
  while (!line.empty()) {
    const auto [code, bytes] = first_character(line);
    line.remove_prefix(bytes.size());
    if (quote == 0 && is_white_space(bytes)) {
      end_word();
      result += bytes;
      continue;
    }
    if (quote == 0 && (code == '"' || (code == '\'' && !between_letters(word, line)))) {
      quote = code;
    } else if (code == quote) {
      quote = 0;
    }
    word += bytes;
    // A Chinese sentence has no white space: "无法读取：/home/ann".
    if (quote == 0 && code == U'：') end_word();
  }
  end_word();
  const auto last = [&] { return last_characters(result, 1); };
  while (is_white_space(last())) result.resize(result.size() - last().size());
  return result;
}

}  // namespace

std::vector<std::string> collect_private_tokens(const std::vector<Path>& paths) {
  std::vector<std::string> tokens;
  for (const Path& path : paths) {
    const std::string text = shown(path);
    std::string with_slashes = text;
    std::ranges::replace(with_slashes, '\\', '/');
    for (const std::string& name : {with_slashes, text, shown(tidy(path).filename())}) {
      tokens.push_back(join(split(name, '%'), "%%"));  // as FFmpeg is given it
      tokens.push_back(name);
    }
  }
  for (const char* name : {"USERNAME", "USER", "COMPUTERNAME", "HOSTNAME"}) {
    const char* value = std::getenv(name);
    if (value && is_utf8(value)) tokens.push_back(value);
  }
  // The variables are not always there.
  tokens.push_back(platform::user_name());
  const std::string person = platform::user_full_name();
  for (const std::string_view name : words(person)) tokens.emplace_back(name);
  tokens.push_back(platform::host_name());
  std::erase_if(tokens, [](const std::string& token) { return token.empty(); });
  std::ranges::stable_sort(tokens, std::greater(), &std::string::size);
  tokens.erase(std::unique(tokens.begin(), tokens.end()), tokens.end());
  return tokens;
}

std::string redact_log_text(std::string_view text, const std::vector<std::string>& private_tokens) {
  std::string result = without_control_characters(to_utf8(text));
  for (const std::string& token : private_tokens) result = without_token(result, token);
  std::vector<std::string> redacted;
  for (std::string_view line : split(std::string_view(result), '\n'))
    redacted.push_back(redact_log_line(line));
  return join(redacted, "\n");
}

}  // namespace torvane::activity
