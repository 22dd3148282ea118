// Reading and writing: the only way between JSON text and C++ values. T is a record (record.h), a
// container of records or scalars, or Value.
#pragma once

#include <string>
#include <string_view>

#include "base/result.h"
#include "json/type.h"

namespace torvane::json {

// What becomes of unknown members.
enum class Unknown {
  kAsRecordSays,
  kSkip,
  kRefuse,  // in every record, and no record in array form: for documents that people write
};

// Either the whole document or an error of kind kUnparsableOutput that names member and place.
// Errors about members begin "missing field `", "duplicate field `", "unknown field `",
// "unknown variant `" or "invalid length ".
Result<> read_into(const Type& type, void* value, std::string_view text, Unknown unknown);

template <class T>
Result<T> read(std::string_view text, Unknown unknown = Unknown::kAsRecordSays) {
  T value{};
  TRY(read_into(type_of<T>(), &value, text, unknown));
  return value;
}

enum class Form {
  kCompact,  // declaration order, no white space
  kPretty,   // declaration order, two spaces a level, no final line feed
  kSorted,   // the same with the members of every object in the order of their keys, and 32-bit
             // floats written as the 64-bit values they widen to
  kSortedCompact,
};

// Equal values give equal bytes. Fails, before anything is kept, for a path that is not UTF-8, for
// a number that is not finite where null is not allowed, and for nesting deeper than can be read
// back.
Result<std::string> write(const Type& type, const void* value, Form form);

template <class T>
Result<std::string> compact_text(const T& value) {
  return write(type_of<T>(), &value, Form::kCompact);
}
template <class T>
Result<std::string> pretty_text(const T& value) {
  return write(type_of<T>(), &value, Form::kPretty);
}
template <class T>
Result<std::string> sorted_text(const T& value) {
  return write(type_of<T>(), &value, Form::kSorted);
}

// A record as a tree of values with sorted members, and back.
template <class T>
Result<Value> to_value(const T& value) {
  return read<Value>(TRY(write(type_of<T>(), &value, Form::kSortedCompact)));
}
template <class T>
Result<T> from_value(const Value& value) {
  return read<T>(TRY(compact_text(value)));
}

}  // namespace torvane::json
