#include <fmt/format.h>
#include <simdjson.h>

#include <bitset>
#include <limits>
#include <ranges>
#include <unordered_set>

#include "base/numbers.h"
#include "base/text.h"
#include "json/json.h"
#include "json/limits.h"
#include "json/record.h"

namespace torvane::json {
namespace {

namespace ondemand = simdjson::ondemand;
using JsonType = ondemand::json_type;

// What stood in the text may be of any length.
std::string quote(std::string_view text) {
  constexpr size_t kMostCharacters = 80;
  const std::string_view begin = first_characters(text, kMostCharacters);
  return fmt::format("`{}{}`", begin, begin.size() < text.size() ? "…" : "");
}

template <class Names>
std::string quoted(const Names& names) {
  return fmt::format("`{}`", fmt::join(names, "`, `"));
}

// simdjson walks the text forward once; each function below consumes the value that it is given.
class Reader {
 public:
  // wrapped: the document stands as the only element of an array.
  Reader(std::string_view text, bool wrapped, Unknown unknown)
      : text_(text), wrapped_(wrapped), unknown_(unknown) {}

  Result<> read_document(const Type& type, void* value);

 private:
  Result<> read(const Type& type, ondemand::value json, void* value);
  Result<> read_scalar(const Type& type, ondemand::value json, void* value);
  Result<> read_enum(const Type& type, ondemand::value json, void* value);
  Result<> read_record(const Type& type, ondemand::value json, void* value);
  Result<> read_object(const Record& record, ondemand::object object, void* value,
                       std::optional<std::string_view> tag = {});
  Result<> read_positions(const Record& record, ondemand::array array, void* value, size_t from);
  Result<> read_member(const Field& field, ondemand::value json, void* value);
  Result<> read_tagged(const Type& type, ondemand::value json, void* value);
  Result<> read_map(const Type& type, ondemand::value json, void* value);
  Result<> read_list(const Type& type, ondemand::value json, void* value);
  Result<> read_tree(ondemand::value json, Value& value);
  Result<> read_past(ondemand::value json);
  Result<> read_number(ondemand::value json, Value& value);

  Result<size_t> variant(std::span<const std::string_view> names, std::string_view name);
  Result<std::string_view> string(ondemand::value json);
  Result<> null(ondemand::value json);
  std::unexpected<Error> wrong_type(std::string_view expected) {
    return error(fmt::format("invalid type, expected {}", expected));
  }
  std::unexpected<Error> error(std::string text);
  std::unexpected<Error> error(simdjson::error_code code) {
    return error(simdjson::error_message(code));
  }
  // What simdjson gives, or our error.
  template <class T>
  Result<T> get(simdjson::simdjson_result<T> result) {
    if (result.error()) return error(result.error());
    return std::move(result).value_unsafe();
  }
  // Nothing is read that lies deeper than this recursion may go.
  Result<ondemand::object> open_object(ondemand::value json) {
    return is_too_deep(json) ? error(simdjson::DEPTH_ERROR) : get(json.get_object());
  }
  Result<ondemand::array> open_array(ondemand::value json) {
    return is_too_deep(json) ? error(simdjson::DEPTH_ERROR) : get(json.get_array());
  }
  // Whoever writes by hand has never heard of the array form, and learns the members instead.
  bool takes_arrays() const { return unknown_ != Unknown::kRefuse; }
  static bool is_too_deep(ondemand::value json) {
    return json.current_depth() > static_cast<int32_t>(kMaximumDepth);
  }

  const std::string_view text_;
  const bool wrapped_;
  const Unknown unknown_;
  ondemand::parser parser_;
  ondemand::document document_;
};

std::unexpected<Error> Reader::error(std::string text) {
  const char* place = nullptr;
  if (document_.current_location().get(place)) place = nullptr;
  const char* begin = text_.data();
  if (!place || place < begin || place > begin + text_.size())
    return fail(Error::unparsable(std::move(text)));
  const std::string_view before(begin, place - begin);
  const size_t line = std::ranges::count(before, '\n') + 1;
  const size_t column = before.size() - (before.rfind('\n') + 1) + 1;
  return fail(
      Error::unparsable(fmt::format("{} at line {} column {}", text, line, column), line, column));
}

Result<> Reader::read_document(const Type& type, void* value) {
  const simdjson::padded_string_view padded(text_, text_.size() + simdjson::SIMDJSON_PADDING);
  // Nothing has been read yet when this fails, so the document has no place to name.
  if (auto code = parser_.iterate(padded).get(document_))
    return fail(Error::unparsable(simdjson::error_message(code)));
  if (wrapped_) {
    size_t count = 0;
    for (auto item : TRY(get(document_.get_array()))) {
      if (++count > 1) return error("trailing characters");
      TRY(read(type, TRY(get(std::move(item))), value));
    }
    if (count == 0) return error("EOF while parsing a value");
  } else {
    TRY(read(type, TRY(get(document_.get_value())), value));
  }
  // Past the last value simdjson has no place to name.
  if (document_.current_location().error() != simdjson::OUT_OF_BOUNDS)
    return error("trailing characters");
  return {};
}

Result<> Reader::read(const Type& type, ondemand::value json, void* value) {
  switch (type.kind) {
    case Kind::kValue:
      return read_tree(json, *static_cast<Value*>(value));
    case Kind::kOptional:
      if (TRY(get(json.type())) == JsonType::null) {
        TRY(null(json));
        return {};
      }
      return read(type.element(), json, type.add(value));
    case Kind::kList:
    case Kind::kArray:
      return read_list(type, json, value);
    case Kind::kMap:
      return read_map(type, json, value);
    case Kind::kRecord:
      return read_record(type, json, value);
    case Kind::kTagged:
      return read_tagged(type, json, value);
    case Kind::kEnum:
      return read_enum(type, json, value);
    default:
      return read_scalar(type, json, value);
  }
}

bool parse_int128(std::string_view digits, __int128& value) {
  const bool negative = digits.starts_with('-');
  if (negative) digits.remove_prefix(1);
  if (digits.empty() || (digits.size() > 1 && digits[0] == '0')) return false;
  __int128 result = 0;
  for (char c : digits) {
    if (c < '0' || c > '9') return false;
    if (__builtin_mul_overflow(result, 10, &result)) return false;
    if (__builtin_sub_overflow(result, c - '0', &result)) return false;
  }
  // Counted downwards, because the least value has no positive counterpart.
  if (!negative && __builtin_mul_overflow(result, -1, &result)) return false;
  value = result;
  return true;
}

Result<> Reader::read_scalar(const Type& type, ondemand::value json, void* value) {
  switch (type.kind) {
    case Kind::kBool: {
      if (json.get_bool().get(*static_cast<bool*>(value))) return wrong_type("a boolean");
      return {};
    }
    case Kind::kUnsigned: {
      uint64_t number = 0;
      if (json.get_uint64().get(number)) return wrong_type("an unsigned integer");
      if (type.size < 8 && number >> (8 * type.size)) return error("integer out of range");
      std::memcpy(value, &number, type.size);
      return {};
    }
    case Kind::kSigned: {
      int64_t number = 0;
      if (json.get_int64().get(number)) return wrong_type("an integer");
      const int64_t limit = std::numeric_limits<int64_t>::max() >> (64 - 8 * type.size);
      if (number > limit || number < -limit - 1) return error("integer out of range");
      std::memcpy(value, &number, type.size);
      return {};
    }
    case Kind::kInt128:
      if (!parse_int128(trim(json.raw_json_token()), *static_cast<__int128*>(value)))
        return wrong_type("an integer");
      return {};
    case Kind::kFloat:
    case Kind::kDouble: {
      double number = 0;
      if (json.get_double().get(number)) return wrong_type("a number");
      if (type.kind == Kind::kDouble) {
        *static_cast<double*>(value) = number;
        return {};
      }
      const float narrow = static_cast<float>(number);
      if (!std::isfinite(narrow)) return error("number out of range");
      *static_cast<float*>(value) = narrow;
      return {};
    }
    case Kind::kString:
      *static_cast<std::string*>(value) = TRY(string(json));
      return {};
    case Kind::kPath: {
      const std::string_view text = TRY(string(json));
      // The system would stop reading there, and open another file than the one that was checked.
      if (text.contains('\0')) return error("path contains a NUL character");
      *static_cast<Path*>(value) = text;
      return {};
    }
    case Kind::kUuid: {
      const std::string_view text = TRY(string(json));
      const auto uuid = Uuid::parse(text);
      if (!uuid)
        return error(fmt::format("UUID parsing failed: {} is no formatted UUID", quote(text)));
      *static_cast<Uuid*>(value) = *uuid;
      return {};
    }
    case Kind::kTime: {
      const auto time = parse_time(TRY(string(json)));
      if (!time) return error("invalid RFC 3339 date-time");
      *static_cast<Time*>(value) = *time;
      return {};
    }
    default:
      return {};
  }
}

Result<std::string_view> Reader::string(ondemand::value json) {
  if (TRY(get(json.type())) != JsonType::string) return wrong_type("a string");
  return get(json.get_string());
}

// type() looks at the first letter only.
Result<> Reader::null(ondemand::value json) {
  bool is_null = false;
  if (json.is_null().get(is_null) || !is_null) return error("invalid literal");
  return {};
}

Result<size_t> Reader::variant(std::span<const std::string_view> names, std::string_view name) {
  const auto found = std::ranges::find(names, name);
  if (found != names.end()) return found - names.begin();
  return error(fmt::format("unknown variant {}, expected one of {}", quote(name), quoted(names)));
}

Result<> Reader::read_enum(const Type& type, ondemand::value json, void* value) {
  size_t index = 0;
  const JsonType kind = TRY(get(json.type()));
  if (kind == JsonType::string) {
    index = TRY(variant(type.names, TRY(string(json))));
  } else if (kind == JsonType::object) {
    // {"fast": null}
    size_t members = 0;
    for (auto member : TRY(open_object(json))) {
      if (++members > 1) break;
      auto field = TRY(get(std::move(member)));
      index = TRY(variant(type.names, TRY(get(field.unescaped_key()))));
      if (!null(field.value())) return wrong_type("null beside the name");
    }
    if (members != 1) return error("invalid value, expected a map with a single key");
  } else {
    return wrong_type("a string or a map");
  }
  std::memcpy(value, &index, type.size);
  return {};
}

Result<> Reader::read_record(const Type& type, ondemand::value json, void* value) {
  const Record& record = *type.record;
  const JsonType kind = TRY(get(json.type()));
  if (kind == JsonType::object) return read_object(record, TRY(open_object(json)), value);
  if (takes_arrays()) {
    if (kind == JsonType::array && !record.object_only)
      return read_positions(record, TRY(open_array(json)), value, 0);
    return wrong_type("an object");
  }
  return wrong_type("an object with " + quoted(record.fields | std::views::transform(&Field::key)));
}

Result<> Reader::read_object(const Record& record, ondemand::object object, void* value,
                             std::optional<std::string_view> tag) {
  const std::vector<Field>& fields = record.fields;
  std::bitset<kMaximumFields> seen;
  bool tag_seen = false;
  size_t next = 0;  // members mostly come in the table's order
  for (auto member : object) {
    auto pair = TRY(get(std::move(member)));
    const std::string_view key = TRY(get(pair.unescaped_key()));
    size_t found = fields.size();
    for (size_t tried = 0; tried < fields.size(); ++tried) {
      const size_t i = next + tried < fields.size() ? next + tried : next + tried - fields.size();
      if (fields[i].key != key && (fields[i].alias.empty() || fields[i].alias != key)) continue;
      found = i;
      break;
    }
    if (found == fields.size()) {
      if (key == tag) {
        if (std::exchange(tag_seen, true))
          return error(fmt::format("duplicate field {}", quote(key)));
        continue;
      }
      const bool refused =
          unknown_ == Unknown::kRefuse || (record.refuse_unknown && unknown_ != Unknown::kSkip);
      if (refused)
        return error(fmt::format("unknown field {}, expected one of {}", quote(key),
                                 quoted(fields | std::views::transform(&Field::key))));
      TRY(read_past(pair.value()));
      continue;
    }
    if (seen[found]) return error(fmt::format("duplicate field `{}`", fields[found].key));
    seen[found] = true;
    next = found + 1;
    TRY(read_member(fields[found], pair.value(), value));
  }
  for (size_t i = 0; i < fields.size(); ++i)
    if (!seen[i] && fields[i].presence == Field::Presence::kRequired)
      return error(fmt::format("missing field `{}`", fields[i].key));
  return {};
}

Result<> Reader::read_positions(const Record& record, ondemand::array array, void* value,
                                size_t from) {
  const std::vector<Field>& fields = record.fields;
  size_t position = 0;
  for (auto element : array) {
    auto json = TRY(get(std::move(element)));
    if (position >= from) {
      if (position - from == fields.size())
        return error(fmt::format("invalid length, expected at most {} elements", position));
      TRY(read_member(fields[position - from], json, value));
    }
    ++position;
  }
  for (size_t i = position - from; i < fields.size(); ++i) {
    if (fields[i].presence == Field::Presence::kRequired || fields[i].needed_by_position)
      return error(
          fmt::format("invalid length {}, expected {} elements", position, fields.size() + from));
  }
  return {};
}

Result<> Reader::read_member(const Field& field, ondemand::value json, void* value) {
  void* member = static_cast<char*>(value) + field.offset;
  const Type& type = field.type();
  const JsonType kind = TRY(get(json.type()));
  if (kind == JsonType::null) {
    if (field.null_allowed) return null(json);
    if (type.kind == Kind::kValue) return wrong_type("any value but null");
  } else if (field.must_be_object && kind != JsonType::object) {
    return wrong_type("an object");
  }
  return read(type, json, member);
}

Result<> Reader::read_tagged(const Type& type, ondemand::value json, void* value) {
  const Tagged& tagged = *type.tagged;
  const JsonType kind = TRY(get(json.type()));
  if (kind == JsonType::array && takes_arrays()) {
    // [tag, member, member ...]
    auto array = TRY(open_array(json));
    if (TRY(get(array.is_empty()))) return error("invalid length 0, expected the tag");
    auto first = TRY(get(array.begin()));
    const size_t index = TRY(variant(tagged.names, TRY(string(TRY(get(*first))))));
    TRY(get(array.reset()));
    return read_positions(*tagged.alternative(index).record, array, tagged.emplace(value, index),
                          1);
  }
  if (kind != JsonType::object)
    return wrong_type(
        fmt::format("an object whose `{}` is one of {}", tagged.key.name, quoted(tagged.names)));

  auto object = TRY(open_object(json));
  ondemand::value tag;
  if (object.find_field_unordered(tagged.key.name).get(tag))
    return error(fmt::format("missing field `{}`", tagged.key.name));
  size_t index = 0;
  if (tagged.key.takes_number && TRY(get(tag.type())) == JsonType::number) {
    if (tag.get_uint64().get(index) || index >= tagged.names.size())
      return error(
          fmt::format("invalid value, expected variant index 0 <= i < {}", tagged.names.size()));
  } else {
    index = TRY(variant(tagged.names, TRY(string(tag))));
  }
  TRY(get(object.reset()));
  return read_object(*tagged.alternative(index).record, object, tagged.emplace(value, index),
                     tagged.key.name);
}

Result<> Reader::read_map(const Type& type, ondemand::value json, void* value) {
  if (TRY(get(json.type())) != JsonType::object) return wrong_type("an object");
  for (auto member : TRY(open_object(json))) {
    auto pair = TRY(get(std::move(member)));
    const std::string key(TRY(get(pair.unescaped_key())));
    const void* typed_key = &key;
    std::optional<Uuid> uuid;
    if (type.key().kind == Kind::kUuid) {
      uuid = Uuid::parse(key);
      if (!uuid)
        return error(fmt::format("UUID parsing failed: {} is no formatted UUID", quote(key)));
      typed_key = &*uuid;
    }
    TRY(read(type.element(), pair.value(), type.insert(value, typed_key)));
  }
  return {};
}

Result<> Reader::read_list(const Type& type, ondemand::value json, void* value) {
  if (TRY(get(json.type())) != JsonType::array) return wrong_type("an array");
  const Type& element = type.element();
  const bool fixed = type.kind == Kind::kArray;
  const Type::View places = fixed ? type.view(value) : Type::View{};
  size_t count = 0;
  for (auto item : TRY(open_array(json))) {
    auto element_json = TRY(get(std::move(item)));
    if (fixed && count == places.count)
      return error(fmt::format("invalid length, expected {} elements", places.count));
    void* place = fixed ? static_cast<char*>(const_cast<void*>(places.data)) + count * element.size
                        : type.add(value);
    TRY(read(element, element_json, place));
    ++count;
  }
  if (fixed && count != places.count)
    return error(fmt::format("invalid length {}, expected {} elements", count, places.count));
  return {};
}

bool has_repeated(const Object& members) {
  std::vector<std::string_view> keys;
  keys.reserve(members.size());
  for (const Member& member : members) keys.push_back(member.first);
  std::ranges::sort(keys);
  return std::ranges::adjacent_find(keys) != keys.end();
}

void keep_last_of_repeated(Object& members) {
  if (!has_repeated(members)) return;
  std::unordered_set<std::string_view> later;
  std::vector<bool> repeated(members.size());
  for (size_t i = members.size(); i-- > 0;) repeated[i] = !later.insert(members[i].first).second;
  Object kept;
  for (size_t i = 0; i < members.size(); ++i)
    if (!repeated[i]) kept.push_back(std::move(members[i]));
  members = std::move(kept);
}

Result<> Reader::read_tree(ondemand::value json, Value& value) {
  switch (TRY(get(json.type()))) {
    case JsonType::object: {
      Object members;
      for (auto member : TRY(open_object(json))) {
        auto pair = TRY(get(std::move(member)));
        members.emplace_back(TRY(get(pair.unescaped_key())), nullptr);
        TRY(read_tree(pair.value(), members.back().second));
      }
      keep_last_of_repeated(members);
      value = std::move(members);
      return {};
    }
    case JsonType::array: {
      Array items;
      for (auto item : TRY(open_array(json)))
        TRY(read_tree(TRY(get(std::move(item))), items.emplace_back()));
      value = std::move(items);
      return {};
    }
    case JsonType::string:
      value = TRY(get(json.get_string()));
      return {};
    case JsonType::boolean:
      value = TRY(get(json.get_bool()));
      return {};
    case JsonType::null:
      TRY(null(json));
      value = nullptr;
      return {};
    case JsonType::number:
      return read_number(json, value);
  }
  return {};
}

// What nobody asks for must be as sound as all else, but may be too large to keep.
Result<> Reader::read_past(ondemand::value json) {
  const JsonType type = TRY(get(json.type()));
  if (type == JsonType::object) {
    for (auto member : TRY(open_object(json))) {
      auto pair = TRY(get(std::move(member)));
      TRY(get(pair.unescaped_key()));
      TRY(read_past(pair.value()));
    }
    return {};
  }
  if (type == JsonType::array) {
    for (auto item : TRY(open_array(json))) TRY(read_past(TRY(get(std::move(item)))));
    return {};
  }
  Value ignored;
  return read_tree(json, ignored);
}

Result<> Reader::read_number(ondemand::value json, Value& value) {
  const std::string_view token = trim(json.raw_json_token());
  uint64_t positive = 0;
  int64_t negative = 0;
  if (token.find_first_of(".eE") != std::string_view::npos || token == "-0") {
    value = TRY(get(json.get_double()));
  } else if (!json.get_uint64().get(positive)) {
    value = positive;
  } else if (!json.get_int64().get(negative)) {
    value = negative;
  } else {
    value = TRY(get(json.get_double()));  // an integer beyond 64 bits
  }
  return {};
}

}  // namespace

Result<> read_into(const Type& type, void* value, std::string_view text, Unknown unknown) {
  // simdjson reads beyond the end of the text, and takes a scalar for a value only inside an array.
  const std::string_view start = trim(text);
  const bool wrapped = !start.starts_with('{') && !start.starts_with('[');
  std::string padded;
  padded.reserve(text.size() + simdjson::SIMDJSON_PADDING + 2);
  if (wrapped) padded += '[';
  padded += text;
  if (wrapped) padded += ']';
  return Reader(padded, wrapped, unknown).read_document(type, value);
}

}  // namespace torvane::json
