#include <fmt/format.h>

#include <algorithm>

#include "base/failure_name.h"
#include "base/numbers.h"
#include "base/text.h"
#include "json/json.h"
#include "json/limits.h"
#include "json/record.h"

namespace torvane::json {
namespace {

class Writer {
 public:
  explicit Writer(Form form)
      : pretty_(form == Form::kPretty || form == Form::kSorted),
        sorted_(form == Form::kSorted || form == Form::kSortedCompact) {}

  Result<> write(const Type& type, const void* value, bool null_allowed = false);
  std::string take() { return std::move(text_); }

 private:
  Result<> write_record(const Record& record, const void* value);
  Result<> write_members(const Record& record, const void* value);
  Result<> write_tagged(const Tagged& tagged, const void* value);
  Result<> write_map(const Type& type, const void* value);
  Result<> write_list(const Type& type, const void* value);
  Result<> write_tree(const Value& value);

  template <class Float>
  Result<> number(Float value, bool null_allowed);
  template <class Integer>
  void integer(Integer value);
  void string(std::string_view text);
  void escaped(std::string_view text);

  Result<> open(char bracket);
  void close(char bracket);
  void item();
  void key(std::string_view name);
  void plain_key(std::string_view name);  // of a table, where nothing needs escaping

  std::string text_;
  const bool pretty_, sorted_;
  size_t depth_ = 0;
  bool empty_ = true;  // nothing stands yet in the innermost object or array
};

template <class T>
const T& as(const void* value) {
  return *static_cast<const T*>(value);
}

uint64_t unsigned_at(const void* value, size_t size) {
  uint64_t result = 0;
  std::memcpy(&result, value, size);  // the system runs on little-endian machines only
  return result;
}

int64_t signed_at(const void* value, size_t size) {
  const int unused = 64 - 8 * static_cast<int>(size);
  return static_cast<int64_t>(unsigned_at(value, size) << unused) >> unused;
}

bool is_empty(const Type& type, const void* value) {
  switch (type.kind) {
    case Kind::kString:
      return as<std::string>(value).empty();
    case Kind::kPath:
      return as<Path>(value).empty();
    case Kind::kList:
      return type.view(value).count == 0;
    case Kind::kMap: {
      bool empty = true;
      type.visit(value, &empty,
                 [](void* flag, const void*, const void*) { *static_cast<bool*>(flag) = false; });
      return empty;
    }
    case Kind::kBool:
    case Kind::kUnsigned:
    case Kind::kSigned:
    case Kind::kEnum:
      return unsigned_at(value, type.size) == 0;
    default:
      return false;
  }
}

Result<> Writer::write(const Type& type, const void* value, bool null_allowed) {
  switch (type.kind) {
    case Kind::kBool:
      text_ += as<bool>(value) ? "true" : "false";
      return {};
    case Kind::kUnsigned:
      integer(unsigned_at(value, type.size));
      return {};
    case Kind::kSigned:
      integer(signed_at(value, type.size));
      return {};
    case Kind::kInt128:
      text_ += fmt::to_string(as<__int128>(value));
      return {};
    case Kind::kFloat:
      return sorted_ ? number<double>(as<float>(value), null_allowed)
                     : number(as<float>(value), null_allowed);
    case Kind::kDouble:
      return number(as<double>(value), null_allowed);
    case Kind::kString:
      string(as<std::string>(value));
      return {};
    case Kind::kPath:
      if (!is_utf8(as<Path>(value).native()))
        return fail(FailureName::kUnreadableName, "path contains invalid UTF-8 characters");
      string(as<Path>(value).native());
      return {};
    case Kind::kUuid:
      string(as<Uuid>(value).text());
      return {};
    case Kind::kTime:
      string(time_text(as<Time>(value)));
      return {};
    case Kind::kValue:
      return write_tree(as<Value>(value));
    case Kind::kEnum:
      string(type.names[unsigned_at(value, type.size)]);
      return {};
    case Kind::kOptional: {
      const Type::View view = type.view(value);
      if (view.count == 1) return write(type.element(), view.data, true);
      text_ += "null";
      return {};
    }
    case Kind::kList:
    case Kind::kArray:
      return write_list(type, value);
    case Kind::kMap:
      return write_map(type, value);
    case Kind::kRecord:
      return write_record(*type.record, value);
    case Kind::kTagged:
      return write_tagged(*type.tagged, value);
  }
  return {};
}

Result<> Writer::write_record(const Record& record, const void* value) {
  TRY(open('{'));
  TRY(write_members(record, value));
  close('}');
  return {};
}

Result<> Writer::write_members(const Record& record, const void* value) {
  for (size_t i = 0; i < record.fields.size(); ++i) {
    const Field& field = record.fields[sorted_ ? record.sorted[i] : i];
    const void* member = static_cast<const char*>(value) + field.offset;
    const Type& type = field.type();
    if (field.read_only) continue;
    if (field.presence == Field::Presence::kOptional && type.view(member).count == 0) continue;
    if (field.presence == Field::Presence::kSparse && is_empty(type, member)) continue;
    plain_key(field.key);
    if (type.kind == Kind::kValue && !field.null_allowed && as<Value>(member).is_null())
      return fail(fmt::format("`{}` has no value", field.key));
    TRY(write(type, member, field.null_allowed));
  }
  return {};
}

Result<> Writer::write_tagged(const Tagged& tagged, const void* value) {
  const size_t index = tagged.index(value);
  TRY(open('{'));
  key(tagged.key.name);
  string(tagged.names[index]);
  TRY(write_members(*tagged.alternative(index).record, tagged.get(value)));
  close('}');
  return {};
}

Result<> Writer::write_map(const Type& type, const void* value) {
  TRY(open('{'));
  struct Context {
    Writer& writer;
    const Type& type;
    Result<> result;
  } context{*this, type, {}};
  type.visit(value, &context, [](void* opaque, const void* key, const void* element) {
    auto& [writer, type, result] = *static_cast<Context*>(opaque);
    if (!result) return;
    writer.key(type.key().kind == Kind::kUuid ? as<Uuid>(key).text() : as<std::string>(key));
    result = writer.write(type.element(), element);
  });
  TRY(context.result);
  close('}');
  return {};
}

Result<> Writer::write_list(const Type& type, const void* value) {
  TRY(open('['));
  const Type& element = type.element();
  const Type::View view = type.view(value);
  for (size_t i = 0; i < view.count; ++i) {
    item();
    TRY(write(element, static_cast<const char*>(view.data) + i * element.size));
  }
  close(']');
  return {};
}

Result<> Writer::write_tree(const Value& value) {
  if (const Object* object = value.object()) {
    std::vector<const Member*> members;
    for (const Member& member : *object) members.push_back(&member);
    if (sorted_)
      std::ranges::sort(members, {}, [](const Member* m) { return std::string_view(m->first); });
    TRY(open('{'));
    for (const Member* member : members) {
      key(member->first);
      TRY(write_tree(member->second));
    }
    close('}');
  } else if (const Array* array = value.array()) {
    TRY(open('['));
    for (const Value& element : *array) {
      item();
      TRY(write_tree(element));
    }
    close(']');
  } else if (const std::string* text = value.string()) {
    string(*text);
  } else if (const bool* flag = value.boolean()) {
    text_ += *flag ? "true" : "false";
  } else if (const auto* positive = std::get_if<uint64_t>(&value.data())) {
    integer(*positive);
  } else if (const auto* negative = std::get_if<int64_t>(&value.data())) {
    integer(*negative);
  } else if (const auto* real = std::get_if<double>(&value.data())) {
    return number(*real, true);
  } else {
    text_ += "null";
  }
  return {};
}

template <class Float>
Result<> Writer::number(Float value, bool null_allowed) {
  if (!std::isfinite(value) && !null_allowed) return fail("number is not finite");
  append_json_number(text_, value);
  return {};
}

template <class Integer>
void Writer::integer(Integer value) {
  char buffer[24];
  text_.append(buffer, std::to_chars(buffer, buffer + sizeof buffer, value).ptr);
}

void Writer::string(std::string_view text) {
  text_ += '"';
  if (is_utf8(text)) {
    escaped(text);
  } else {
    escaped(to_utf8(text));
  }
  text_ += '"';
}

void Writer::escaped(std::string_view text) {
  const auto plain = [](char c) {
    return static_cast<uint8_t>(c) >= 0x20 && c != '"' && c != '\\';
  };
  while (true) {
    const size_t end = std::ranges::find_if_not(text, plain) - text.begin();
    text_ += text.substr(0, end);
    if (end == text.size()) return;
    const char c = text[end];
    text_ += '\\';
    switch (c) {
      case '\b':
        text_ += 'b';
        break;
      case '\f':
        text_ += 'f';
        break;
      case '\n':
        text_ += 'n';
        break;
      case '\r':
        text_ += 'r';
        break;
      case '\t':
        text_ += 't';
        break;
      case '"':
      case '\\':
        text_ += c;
        break;
      default:
        text_ += "u00";
        append_hex(text_, static_cast<uint8_t>(c));
    }
    text.remove_prefix(end + 1);
  }
}

Result<> Writer::open(char bracket) {
  if (++depth_ > kMaximumDepth) return fail("JSON nesting is deeper than 128 levels");
  text_ += bracket;
  empty_ = true;
  return {};
}

void Writer::close(char bracket) {
  --depth_;
  if (!empty_ && pretty_) {
    text_ += '\n';
    text_.append(2 * depth_, ' ');
  }
  text_ += bracket;
  empty_ = false;
}

void Writer::item() {
  if (!empty_) text_ += ',';
  empty_ = false;
  if (!pretty_) return;
  text_ += '\n';
  text_.append(2 * depth_, ' ');
}

void Writer::key(std::string_view name) {
  item();
  string(name);
  text_ += pretty_ ? ": " : ":";
}

void Writer::plain_key(std::string_view name) {
  item();
  text_ += '"';
  text_ += name;
  text_ += pretty_ ? "\": " : "\":";
}

}  // namespace

Result<std::string> write(const Type& type, const void* value, Form form) {
  Writer writer(form);
  TRY(writer.write(type, value));
  return writer.take();
}

}  // namespace torvane::json
