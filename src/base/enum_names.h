// Enumerations that have names outside the program: in documents, messages and log lines.
//
//   enum class Quality { kFast, kBalanced, kHigh };
//   ENUM_NAMES(Quality, "fast", "balanced", "high");       // beside it, in the same namespace
//
// The values count from 0 without gaps; a name stands at the position of its value.
#pragma once

#include <optional>
#include <span>
#include <string_view>

#define ENUM_NAMES(Type, ...)                                                             \
  inline constexpr std::string_view k##Type##Names[] = {__VA_ARGS__};                     \
  constexpr std::span<const std::string_view> enum_names(Type) { return k##Type##Names; } \
  static_assert(true)

namespace torvane {

template <class E>
constexpr std::string_view name_of(E value) {
  return enum_names(value)[static_cast<size_t>(value)];
}

// Exact and case-sensitive.
template <class E>
constexpr std::optional<E> value_of(std::string_view name) {
  auto names = enum_names(E{});
  for (size_t i = 0; i < names.size(); ++i)
    if (names[i] == name) return static_cast<E>(i);
  return std::nullopt;
}

}  // namespace torvane
