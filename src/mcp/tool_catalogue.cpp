#include "mcp/tool_catalogue.h"

#include "json/json.h"

namespace torvane::mcp {

extern const std::string_view kShapes;
extern const std::string_view kTools;

namespace {

using json::Value;

Value with_shapes(const Value& schema, const Value& shapes) {
  if (const auto* items = schema.array()) {
    json::Array filled;
    for (const Value& item : *items) filled.push_back(with_shapes(item, shapes));
    return filled;
  }
  const auto* members = schema.object();
  if (!members) return schema;
  const Value* shape = members->size() == 1 ? schema.find("shape") : nullptr;
  if (shape) return with_shapes(*shapes.find(*shape->string()), shapes);
  json::Object filled;
  for (const auto& [name, member] : *members)
    filled.emplace_back(name, with_shapes(member, shapes));
  return filled;
}

}  // namespace

const Value& tool_catalogue() {
  static const Value catalogue =
      with_shapes(json::read<Value>(kTools).value(), json::read<Value>(kShapes).value());
  return catalogue;
}

}  // namespace torvane::mcp
