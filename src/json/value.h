// Any JSON value, held as it was written: members keep their order, integers their exact value. Of
// repeated keys the last one counts.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

namespace torvane::json {

class Value;
using Array = std::vector<Value>;
using Member = std::pair<std::string, Value>;
using Object = std::vector<Member>;

class Value {
 public:
  // Integers from 0 on are uint64_t, negative ones int64_t.
  using Data =
      std::variant<std::nullptr_t, bool, uint64_t, int64_t, double, std::string, Array, Object>;

  Value() = default;
  Value(std::nullptr_t) {}
  Value(bool value) : data_(value) {}
  template <class T>
  requires std::is_integral_v<T> Value(T value) {
    if (value < 0) {
      data_ = static_cast<int64_t>(value);
    } else {
      data_ = static_cast<uint64_t>(value);
    }
  }
  Value(double value) : data_(value) {}
  Value(const char* text) : data_(std::string(text)) {}
  Value(std::string_view text) : data_(std::string(text)) {}
  Value(std::string text) : data_(std::move(text)) {}
  Value(Array items) : data_(std::move(items)) {}
  Value(Object members) : data_(std::move(members)) {}

  bool is_null() const { return std::holds_alternative<std::nullptr_t>(data_); }
  // Null when it is of another kind.
  const bool* boolean() const { return std::get_if<bool>(&data_); }
  const std::string* string() const { return std::get_if<std::string>(&data_); }
  const Array* array() const { return std::get_if<Array>(&data_); }
  Array* array() { return std::get_if<Array>(&data_); }
  const Object* object() const { return std::get_if<Object>(&data_); }
  Object* object() { return std::get_if<Object>(&data_); }
  // Any number; 0 when it is none.
  double number() const;

  // The member of an object; null when there is none.
  const Value* find(std::string_view key) const;
  Value* find(std::string_view key);
  // "/gps/status": null when a step is missing. Steps into arrays are positions.
  const Value* at(std::string_view pointer) const;
  // Replaces or appends a member. A value that is no object becomes an empty one first.
  void set(std::string_view key, Value value);
  void erase(std::string_view key);

  const Data& data() const { return data_; }
  // The same kinds, texts and members in the same order.
  bool operator==(const Value&) const = default;

 private:
  Data data_ = nullptr;
};

// Equal when the order of members is left aside and numbers are compared by value (2 is 2.0).
bool equivalent(const Value& a, const Value& b);

}  // namespace torvane::json
