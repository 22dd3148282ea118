// Records: plain structs that are read from and written to JSON by one table each.
//
//   struct GpuSelection {
//     std::string local_device_id;
//     std::optional<double> score;
//     static const json::Type& json();
//   };
//
//   JSON_RECORD(GpuSelection,                              // in the .cpp file
//               required("localDeviceId", &GpuSelection::local_device_id),
//               nullable("score", &GpuSelection::score));
//
// Members are written in the table's order and read in any order, or from an array by position.
// A missing member keeps the value that the struct's declaration gives it.
#pragma once

#include <initializer_list>
#include <string_view>
#include <variant>
#include <vector>

#include "json/type.h"

namespace torvane::json {

struct Field {
  enum class Presence : uint8_t {
    kRequired,
    kOptional,   // std::optional; missing or null is absent; left out when absent
    kNullable,   // the same, but written as null when absent
    kDefaulted,  // may be missing, not null; always written
    kSparse,     // may be missing, not null; left out when empty, zero or false
  };

  std::string_view key;
  size_t offset;
  const Type& (*type)();
  Presence presence;
  bool null_allowed = false;
  bool needed_by_position = false;
  std::string_view alias = {};
  bool read_only = false;
  bool must_be_object = false;

  // Null reads as the default, and a number that is not finite is written as null.
  Field or_null() const {
    return with([](Field& field) { field.null_allowed = true; });
  }
  // The array form can't end before this member, although it may be null there.
  Field by_position() const {
    return with([](Field& field) { field.needed_by_position = true; });
  }
  // A second name, for reading only.
  Field also(std::string_view name) const {
    return with([&](Field& field) { field.alias = name; });
  }
  // Of a free value: it must be an object.
  Field object() const {
    return with([](Field& field) { field.must_be_object = true; });
  }
  Field never_written() const {
    return with([](Field& field) { field.read_only = true; });
  }

 private:
  template <class Change>
  Field with(Change change) const {
    Field copy = *this;
    change(copy);
    return copy;
  }
};

enum class RecordOption {
  kRefuseUnknown,  // unknown members are an error; otherwise they are skipped
  kObjectOnly,     // no array form
};
using enum RecordOption;

struct Record {
  std::vector<Field> fields;
  std::vector<size_t> sorted;  // positions of the fields in the order of their keys
  bool refuse_unknown = false;
  bool object_only = false;

  Record(std::initializer_list<std::variant<Field, RecordOption>> entries);
};

// One of several records, told apart by a member that names the alternative:
//
//   struct CaptureFiles {
//     std::variant<VideoSource, FolderSource> value;
//     static const json::Type& json();
//   };
//   JSON_TAGGED(CaptureFiles, "kind", "video", "imageFolder");
//
// Readers take the alternative's number too, unless the key is text_only("kind").
struct TagKey {
  std::string_view name;
  bool takes_number = true;
  TagKey(const char* key) : name(key) {}
};
inline TagKey text_only(const char* key) {
  TagKey tag = key;
  tag.takes_number = false;
  return tag;
}
struct Tagged {
  TagKey key;
  std::vector<std::string_view> names;
  size_t (*index)(const void* self);
  void* (*emplace)(void* self, size_t index);
  const void* (*get)(const void* self);
  const Type& (*alternative)(size_t index);
};

template <class R, class M>
size_t offset_of(M R::*member) {
  alignas(R) static const char storage[sizeof(R)] = {};
  const auto* record = reinterpret_cast<const R*>(storage);
  return reinterpret_cast<const char*>(&(record->*member)) - storage;
}

template <class R, class M>
Field required(std::string_view key, M R::*member) {
  return {key, offset_of(member), &type_of<M>, Field::Presence::kRequired};
}
template <class R, class M>
Field optional(std::string_view key, std::optional<M> R::*member) {
  return {key, offset_of(member), &type_of<std::optional<M>>, Field::Presence::kOptional};
}
template <class R, class M>
Field nullable(std::string_view key, std::optional<M> R::*member) {
  return {key, offset_of(member), &type_of<std::optional<M>>, Field::Presence::kNullable};
}
template <class R, class M>
Field defaulted(std::string_view key, M R::*member) {
  return {key, offset_of(member), &type_of<M>, Field::Presence::kDefaulted};
}
template <class R, class M>
Field sparse(std::string_view key, M R::*member) {
  return {key, offset_of(member), &type_of<M>, Field::Presence::kSparse};
}

template <class T>
Tagged tagged(TagKey key, std::initializer_list<std::string_view> names) {
  using Variant = decltype(T::value);
  return {
      .key = key,
      .names = names,
      .index = [](const void* self) { return static_cast<const T*>(self)->value.index(); },
      .emplace = [](void* self, size_t index) -> void* {
        void* made = nullptr;
        [&]<size_t... I>(std::index_sequence<I...>) {
          ((I == index ? void(made = &static_cast<T*>(self)->value.template emplace<I>()) : void()),
           ...);
        }
        (std::make_index_sequence<std::variant_size_v<Variant>>());
        return made;
      },
      .get = [](const void* self) -> const void* {
        return std::visit([](const auto& held) -> const void* { return &held; },
                          static_cast<const T*>(self)->value);
      },
      .alternative = [](size_t index) -> const Type& {
        return [&]<size_t... I>(std::index_sequence<I...>)->const Type& {
          const Type* types[] = {&type_of<std::variant_alternative_t<I, Variant>>()...};
          return *types[index];
        }
        (std::make_index_sequence<std::variant_size_v<Variant>>());
      }};
}

}  // namespace torvane::json

#define JSON_RECORD(T, ...)                                                                   \
  const ::torvane::json::Type& T::json() {                                                    \
    using namespace ::torvane::json;                                                          \
    static const Record record{__VA_ARGS__};                                                  \
    static const Type type = {                                                                \
        .kind = Kind::kRecord, .size = sizeof(T), .name = type_name<T>(), .record = &record}; \
    return type;                                                                              \
  }                                                                                           \
  static_assert(true)

#define JSON_TAGGED(T, key, ...)                                      \
  const ::torvane::json::Type& T::json() {                            \
    using namespace ::torvane::json;                                  \
    static const Tagged alternatives = tagged<T>(key, {__VA_ARGS__}); \
    static const Type type = {.kind = Kind::kTagged,                  \
                              .size = sizeof(T),                      \
                              .name = type_name<T>(),                 \
                              .tagged = &alternatives};               \
    return type;                                                      \
  }                                                                   \
  static_assert(true)
