#include "json/value.h"

#include <algorithm>

#include "base/numbers.h"

namespace torvane::json {
namespace {

bool same_number(const Value& a, const Value& b) {
  const auto* x = std::get_if<double>(&a.data());
  const auto* y = std::get_if<double>(&b.data());
  return x || y ? a.number() == b.number() : a == b;
}

bool is_number(const Value& value) {
  return value.data().index() >= 2 && value.data().index() <= 4;
}

}  // namespace

double Value::number() const {
  if (const auto* value = std::get_if<uint64_t>(&data_)) return static_cast<double>(*value);
  if (const auto* value = std::get_if<int64_t>(&data_)) return static_cast<double>(*value);
  if (const auto* value = std::get_if<double>(&data_)) return *value;
  return 0;
}

const Value* Value::find(std::string_view key) const {
  const Object* members = object();
  if (!members) return nullptr;
  const auto member = std::ranges::find(*members, key, &Member::first);
  return member == members->end() ? nullptr : &member->second;
}

Value* Value::find(std::string_view key) {
  return const_cast<Value*>(std::as_const(*this).find(key));
}

const Value* Value::at(std::string_view pointer) const {
  const Value* value = this;
  while (value && !pointer.empty()) {
    pointer.remove_prefix(1);
    const std::string_view step = pointer.substr(0, pointer.find('/'));
    pointer.remove_prefix(step.size());
    if (const Array* items = value->array()) {
      const auto position = parse_number<size_t>(step);
      value = position && *position < items->size() ? &(*items)[*position] : nullptr;
    } else {
      value = value->find(step);
    }
  }
  return value;
}

void Value::set(std::string_view key, Value value) {
  if (!object()) data_ = Object();
  if (Value* member = find(key)) {
    *member = std::move(value);
  } else {
    object()->emplace_back(key, std::move(value));
  }
}

void Value::erase(std::string_view key) {
  if (Object* members = object())
    std::erase_if(*members, [&](const Member& member) { return member.first == key; });
}

bool equivalent(const Value& a, const Value& b) {
  if (is_number(a) && is_number(b)) return same_number(a, b);
  if (const Array* items = a.array())
    return b.array() && std::ranges::equal(*items, *b.array(), equivalent);
  if (const Object* members = a.object()) {
    return b.object() && members->size() == b.object()->size() &&
           std::ranges::all_of(*members, [&](const Member& member) {
             const Value* other = b.find(member.first);
             return other && equivalent(member.second, *other);
           });
  }
  return a == b;
}

}  // namespace torvane::json
