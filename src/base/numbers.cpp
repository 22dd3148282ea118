#include "base/numbers.h"

#include <cmath>

namespace torvane {
namespace {

template <class T>
void append_json(std::string& text, T value) {
  if (!std::isfinite(value)) {
    text += "null";
    return;
  }
  // "-d.ddde+xx": the shortest digits and the place of the point.
  char buffer[40];
  const char* end =
      std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::scientific).ptr;
  std::string_view written(buffer, end - buffer);
  if (written.starts_with('-')) {
    text += '-';
    written.remove_prefix(1);
  }
  const size_t e = written.find('e');
  const int exponent = *parse_number<int>(written.substr(e + 1));
  char digit_buffer[24];
  size_t count = 0;
  for (char c : written.substr(0, e))
    if (c != '.') digit_buffer[count++] = c;
  const std::string_view digits(digit_buffer, count);

  if (exponent >= 0 && exponent < 16) {
    const size_t whole = exponent + 1;
    text += digits.substr(0, whole);
    if (count <= whole) {
      text.append(whole - count, '0');
      text += ".0";
    } else {
      text += '.';
      text += digits.substr(whole);
    }
  } else if (exponent < 0 && exponent >= -5) {
    text += "0.";
    text.append(-exponent - 1, '0');
    text += digits;
  } else {
    text += digits[0];
    if (count > 1) {
      text += '.';
      text += digits.substr(1);
    }
    text += 'e';
    text += std::to_string(exponent);
  }
}

template <class T>
std::string plain_text(T value) {
  if (std::isnan(value)) return "NaN";
  if (std::isinf(value)) return value < 0 ? "-inf" : "inf";
  char buffer[512];  // a double has at most 309 digits before the point, or 324 places after it
  char* end = std::to_chars(buffer, buffer + sizeof buffer, value, std::chars_format::fixed).ptr;
  return std::string(buffer, end);
}

}  // namespace

void append_json_number(std::string& text, double value) { append_json(text, value); }
void append_json_number(std::string& text, float value) { append_json(text, value); }
std::string plain_number(double value) { return plain_text(value); }
std::string plain_number(float value) { return plain_text(value); }

}  // namespace torvane
