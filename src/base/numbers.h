// Numbers as text and back, independent of the locale.
//
// A floating-point number has two written forms, both the shortest digits that read back to the
// same value: JSON's (60.0, 1e16, 1e-7) and the plain one of file formats and command lines, which
// never has an exponent and writes whole numbers without a fraction (60, 0.0000001). A 32-bit
// number is written by its own width.
#pragma once

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <limits>
#include <optional>
#include <string>
#include <string_view>

namespace torvane {

inline bool all_finite(const auto& values) {
  return std::ranges::all_of(values, [](double value) { return std::isfinite(value); });
}

// Not finite: "null".
void append_json_number(std::string& text, double value);
void append_json_number(std::string& text, float value);

// Not finite: "NaN", "inf", "-inf".
std::string plain_number(double value);
std::string plain_number(float value);

// The whole text must be the number, in plain decimal; a leading "+" is accepted. For floating
// point also with an exponent.
template <class T>
std::optional<T> parse_number(std::string_view text) {
  if (text.starts_with('+')) {
    text.remove_prefix(1);
    if (text.starts_with('-')) return std::nullopt;
  }
  T value{};
  const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
  if (error != std::errc() || end != text.data() + text.size()) return std::nullopt;
  return value;
}

// Without its fraction. What is below 0 or no number gives 0, what is too large the largest count.
constexpr uint64_t to_count(double value) {
  if (!(value >= 1)) return 0;
  return value >= 0x1p64 ? std::numeric_limits<uint64_t>::max() : static_cast<uint64_t>(value);
}

// 0 to 15, or -1.
constexpr int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  return -1;
}
// Two lower-case digits.
inline void append_hex(std::string& text, uint8_t byte) {
  text += "0123456789abcdef"[byte >> 4];
  text += "0123456789abcdef"[byte & 15];
}

}  // namespace torvane
