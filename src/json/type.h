// How a C++ type looks to the reader and the writer: plain data, built once by type_of<T>(), so
// that two functions (read.cpp, write.cpp) serve every record. Those who write records need only
// record.h.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <variant>
#include <vector>

#include "base/enum_names.h"
#include "base/paths.h"
#include "base/time.h"
#include "base/uuid.h"
#include "json/value.h"

namespace torvane::json {

struct Record;
struct Tagged;

enum class Kind : uint8_t {
  kBool,
  kUnsigned,
  kSigned,
  kInt128,
  kFloat,
  kDouble,
  kString,
  kPath,
  kUuid,
  kTime,
  kValue,
  kEnum,
  kOptional,
  kList,
  kArray,  // a list of fixed length
  kMap,
  kRecord,
  kTagged,
};

struct Type {
  Kind kind;
  size_t size;                 // of the C++ type
  std::string_view name = {};  // kEnum, kRecord, kTagged: without its namespace

  std::span<const std::string_view> names = {};  // kEnum
  const Record* record = nullptr;                // kRecord
  const Tagged* tagged = nullptr;                // kTagged

  // Containers: what they hold, and how to get at it.
  const Type& (*element)() = nullptr;
  struct View {
    const void* data;
    size_t count;
  };
  View (*view)(const void* container) = nullptr;  // kOptional, kList, kArray
  void* (*add)(void* container) = nullptr;        // kOptional, kList: a new element
  const Type& (*key)() = nullptr;                 // kMap: kString or kUuid
  void* (*insert)(void* map, const void* key) = nullptr;
  using Visit = void (*)(void* context, const void* key, const void* value);
  void (*visit)(const void* map, void* context, Visit call) = nullptr;
};

template <class T>
const Type& type_of();

// "GpuSelection"
template <class T>
constexpr std::string_view type_name() {
  // "... type_name() [with T = torvane::process::GpuSelection; std::string_view = ...]"
  std::string_view text = __PRETTY_FUNCTION__;
  text.remove_prefix(text.find("T = ") + 4);
  text = text.substr(0, text.find_first_of(";]"));
  return text.substr(text.rfind(':') + 1);
}

namespace detail {

template <class T>
constexpr Type scalar(Kind kind) {
  return {.kind = kind, .size = sizeof(T)};
}

template <class T>
struct Describe;  // the C++ type has no JSON form

template <class T>
requires std::is_integral_v<T>
struct Describe<T> {
  static constexpr Type type = scalar<T>(std::is_signed_v<T> ? Kind::kSigned : Kind::kUnsigned);
};
template <>
struct Describe<bool> {
  static constexpr Type type = scalar<bool>(Kind::kBool);
};
template <>
struct Describe<__int128> {
  static constexpr Type type = scalar<__int128>(Kind::kInt128);
};
template <>
struct Describe<float> {
  static constexpr Type type = scalar<float>(Kind::kFloat);
};
template <>
struct Describe<double> {
  static constexpr Type type = scalar<double>(Kind::kDouble);
};
template <>
struct Describe<std::string> {
  static constexpr Type type = scalar<std::string>(Kind::kString);
};
template <>
struct Describe<Path> {
  static constexpr Type type = scalar<Path>(Kind::kPath);
};
template <>
struct Describe<Uuid> {
  static constexpr Type type = scalar<Uuid>(Kind::kUuid);
};
template <>
struct Describe<Time> {
  static constexpr Type type = scalar<Time>(Kind::kTime);
};
template <>
struct Describe<Value> {
  static constexpr Type type = scalar<Value>(Kind::kValue);
};
template <class T>
requires std::is_enum_v<T>
struct Describe<T> {
  static constexpr Type type = {
      .kind = Kind::kEnum, .size = sizeof(T), .name = type_name<T>(), .names = enum_names(T{})};
};

template <class T>
struct Describe<std::optional<T>> {
  using Self = std::optional<T>;
  static constexpr Type type = {
      .kind = Kind::kOptional,
      .size = sizeof(Self),
      .element = &type_of<T>,
      .view = [](const void* self) -> Type::View {
        const auto& optional = *static_cast<const Self*>(self);
        return {optional ? &*optional : nullptr, optional ? 1u : 0u};
      },
      .add = [](void* self) -> void* { return &static_cast<Self*>(self)->emplace(); }};
};

template <class T>
struct Describe<std::vector<T>> {
  using Self = std::vector<T>;
  static constexpr Type type = {
      .kind = Kind::kList,
      .size = sizeof(Self),
      .element = &type_of<T>,
      .view = [](const void* self) -> Type::View {
        const auto& list = *static_cast<const Self*>(self);
        return {list.data(), list.size()};
      },
      .add = [](void* self) -> void* { return &static_cast<Self*>(self)->emplace_back(); }};
};

template <class T, size_t N>
struct Describe<std::array<T, N>> {
  using Self = std::array<T, N>;
  static constexpr Type type = {.kind = Kind::kArray,
                                .size = sizeof(Self),
                                .element = &type_of<T>,
                                .view = [](const void* self) -> Type::View {
                                  return {static_cast<const Self*>(self)->data(), N};
                                }};
};

template <class K, class T>
struct Describe<std::map<K, T>> {
  using Self = std::map<K, T>;
  static constexpr Type type = {
      .kind = Kind::kMap,
      .size = sizeof(Self),
      .element = &type_of<T>,
      .key = &type_of<K>,
      .insert = [](void* self, const void* key) -> void* {
        // Of repeated keys the last one counts.
        return &(static_cast<Self*>(self)->insert_or_assign(*static_cast<const K*>(key), T()))
                    .first->second;
      },
      .visit =
          [](const void* self, void* context, Type::Visit call) {
            for (const auto& [key, value] : *static_cast<const Self*>(self))
              call(context, &key, &value);
          }};
};

}  // namespace detail

template <class T>
const Type& type_of() {
  if constexpr (requires { T::json(); }) {
    return T::json();
  } else {
    return detail::Describe<T>::type;
  }
}

}  // namespace torvane::json
