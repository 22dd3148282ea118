// Members that few records of many have, or that many share: std::shared_ptr<const T> takes the
// place of std::optional<T>.
#pragma once

#include <memory>

#include "json/record.h"

namespace torvane::json {

namespace detail {

template <class T>
struct Describe<std::shared_ptr<const T>> {
  using Self = std::shared_ptr<const T>;
  static constexpr Type type = {.kind = Kind::kOptional,
                                .size = sizeof(Self),
                                .element = &type_of<T>,
                                .view = [](const void* self) -> Type::View {
                                  const auto& held = *static_cast<const Self*>(self);
                                  return {held.get(), held ? 1u : 0u};
                                },
                                .add = [](void* self) -> void* {
                                  const auto made = std::make_shared<T>();
                                  *static_cast<Self*>(self) = made;
                                  return made.get();
                                }};
};

}  // namespace detail

template <class R, class T>
Field optional(std::string_view key, std::shared_ptr<const T> R::*member) {
  return {key, offset_of(member), &type_of<std::shared_ptr<const T>>, Field::Presence::kOptional};
}
template <class R, class T>
Field nullable(std::string_view key, std::shared_ptr<const T> R::*member) {
  return {key, offset_of(member), &type_of<std::shared_ptr<const T>>, Field::Presence::kNullable};
}

}  // namespace torvane::json
