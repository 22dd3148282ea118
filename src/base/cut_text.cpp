#include "base/cut_text.h"

namespace torvane {
namespace {

bool continues(char c) { return (static_cast<unsigned char>(c) & 0xC0) == 0x80; }

}  // namespace

std::string_view first_bytes(std::string_view text, size_t count) {
  if (text.size() <= count) return text;
  while (count > 0 && continues(text[count])) --count;
  return text.substr(0, count);
}

std::string_view last_bytes(std::string_view text, size_t count) {
  if (text.size() <= count) return text;
  text.remove_prefix(text.size() - count);
  while (!text.empty() && continues(text.front())) text.remove_prefix(1);
  return text;
}

}  // namespace torvane
