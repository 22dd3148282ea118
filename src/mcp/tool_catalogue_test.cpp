#include "mcp/tool_catalogue.h"

#include <set>

#include "mcp/test_agent.h"

namespace torvane::mcp {
namespace {

bool is_name(std::string_view text, std::string_view others) {
  const auto belongs = [&](char c) {
    return std::isalnum(static_cast<unsigned char>(c)) || others.contains(c);
  };
  return !text.empty() && text.size() <= 64 && std::ranges::all_of(text, belongs);
}

// What one of the services that people's assistants use refuses in the schema of an argument; empty
// when all of them take it. Each of these rules has made one drop the tool or the whole request.
std::string refused_in(const Value& schema, const std::string& place) {
  static const std::set<std::string_view> known = {
      "type",    "description", "properties", "required",  "items",    "enum",     "anyOf",
      "minimum", "maximum",     "minLength",  "maxLength", "minItems", "maxItems", "default"};
  if (!schema.object()) return place + ": no schema";
  for (const auto& [keyword, value] : *schema.object())
    if (!known.contains(keyword)) return place + ": " + keyword;
  if (const Value* any = schema.find("anyOf")) {
    if (schema.object()->size() != 1) return place + ": more than anyOf";
    for (const Value& one : *any->array())
      if (auto refused = refused_in(one, place); !refused.empty()) return refused;
    return "";
  }
  const Value* type = schema.find("type");
  if (!type || !type->string()) return place + ": not one type";
  if (schema.find("enum") && *type != Value("string")) return place + ": enum of no strings";
  if (*type == Value("array"))
    return schema.find("items") ? refused_in(*schema.find("items"), place + "[]")
                                : place + ": no items";
  if (*type != Value("object")) return "";
  const Value* properties = schema.find("properties");
  if (!properties || (properties->object()->empty() && !place.empty()))
    return place + ": no properties";
  for (const auto& [name, property] : *properties->object()) {
    if (!is_name(name, "_.-")) return place + ": name " + name;
    if (auto refused = refused_in(property, place + "/" + name); !refused.empty()) return refused;
  }
  if (const Value* required = schema.find("required"))
    for (const Value& name : *required->array())
      if (!properties->find(*name.string())) return place + ": requires " + *name.string();
  return "";
}

std::string refused_in_tool(const Value& tool) {
  if (!is_name(*tool.find("name")->string(), "_-")) return "name";
  const size_t length = tool.find("description")->string()->size();
  if (length == 0 || length > 1024) return "description";
  const Value& schema = *tool.find("inputSchema");
  for (const auto& [keyword, value] : *schema.object())
    if (keyword != "type" && keyword != "properties" && keyword != "required")
      return "top: " + keyword;
  if (schema.find("type") == nullptr || *schema.find("type") != Value("object")) return "top: type";
  return refused_in(schema, "");
}

TEST(Catalogue, IsTakenByTheServicesOfAllAssistants) {
  std::set<std::string> names;
  for (const Value& tool : *tool_catalogue().array()) {
    EXPECT_EQ(refused_in_tool(tool), "") << *tool.find("name")->string();
    names.insert(*tool.find("name")->string());
  }
  EXPECT_EQ(names.size(), 14u);

  const std::pair<const char*, const char*> refused[] = {
      {R"({"type":"object","properties":{},"oneOf":[]})", "top: oneOf"},
      {R"({"type":"object","properties":{},"additionalProperties":false})",
       "top: additionalProperties"},
      {R"({"properties":{}})", "top: type"},
      {R"({"type":"object","properties":{"a":{"$ref":"#/$defs/a"}}})", "/a: $ref"},
      {R"({"type":"object","properties":{"a":{"type":["string","null"]}}})", "/a: not one type"},
      {R"({"type":"object","properties":{"a":{"type":"array"}}})", "/a: no items"},
      {R"({"type":"object","properties":{"a":{"type":"object"}}})", "/a: no properties"},
      {R"({"type":"object","properties":{"a":{"type":"string","format":"uuid"}}})", "/a: format"},
      {R"({"type":"object","properties":{"a b":{"type":"string"}}})", ": name a b"},
      {R"({"type":"object","properties":{},"required":["a"]})", ": requires a"}};
  for (const auto& [schema, why] : refused)
    EXPECT_EQ(refused_in_tool(Object{{"name", "a"},
                                     {"description", "b"},
                                     {"inputSchema", json::read<Value>(schema).value()}}),
              why);
}

}  // namespace
}  // namespace torvane::mcp
