// For tests: all texts in a document, in its order, to put others in their places.
#pragma once

#include <vector>

#include "json/value.h"

namespace torvane::json {

inline void add_texts(Value& value, std::vector<std::string*>& texts) {
  if (value.string()) texts.push_back(const_cast<std::string*>(value.string()));
  if (Array* items = value.array())
    for (Value& item : *items) add_texts(item, texts);
  if (Object* members = value.object())
    for (auto& [name, member] : *members) add_texts(member, texts);
}

inline std::vector<std::string*> texts_in(Value& document) {
  std::vector<std::string*> texts;
  add_texts(document, texts);
  return texts;
}

}  // namespace torvane::json
