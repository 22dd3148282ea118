#pragma once

#include <array>
#include <compare>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace torvane {

struct Uuid {
  std::array<uint8_t, 16> bytes = {};

  // A version 4 id made of these random bytes; random_uuid() in platform/random.h supplies them.
  static Uuid from_random(std::array<uint8_t, 16> bytes);
  // 32 digits, plain or hyphenated, the latter also in braces or after "urn:uuid:".
  static std::optional<Uuid> parse(std::string_view text);
  // Lower case with hyphens.
  std::string text() const;

  auto operator<=>(const Uuid&) const = default;
};

}  // namespace torvane
