#include "mcp/tool_catalogue.h"

#include <gtest/gtest.h>

#include "json/file.h"

namespace torvane::mcp {
namespace {

using json::Value;

// A row for each schema in this one: where it stands, and what it says itself.
void add_rows(const Value& schema, const std::string& place, Value& rows) {
  Value own = json::Object();
  for (const auto& [keyword, value] : *schema.object()) {
    if (keyword == "properties") {
      for (const auto& [name, member] : *value.object())
        add_rows(member, fmt::format("{}/{}", place, name), rows);
    } else if (keyword == "items") {
      add_rows(value, place + "[]", rows);
    } else if (keyword == "oneOf") {
      for (size_t i = 0; i < value.array()->size(); ++i)
        add_rows(value.array()->at(i), fmt::format("{}({})", place, i + 1), rows);
    } else if (keyword == "additionalProperties" && value.object()) {
      add_rows(value, place + "/*", rows);
    } else {
      own.set(keyword, value);
    }
  }
  rows.set(place, std::move(own));
}

// Assistants, and what people have built on these tools, rely on each word of them.
TEST(Catalogue, IsWhatAgentsWerePromised) {
  const auto read = json::read_file<Value>(PROMISED_TOOLS);
  ASSERT_TRUE(read) << read.error().text();
  const json::Array &promised = *read->array(), &tools = *tool_catalogue().array();
  ASSERT_EQ(tools.size(), promised.size());
  std::map<std::string, Value> replies;
  for (size_t i = 0; i < tools.size(); ++i) {
    Value tool = tools[i];
    const Value reply = *tool.find("outputSchema");
    const std::string& name = *promised[i].find("reply")->string();
    EXPECT_EQ(replies.emplace(name, reply).first->second, reply) << name;

    Value rows = json::Object();
    add_rows(*tool.find("inputSchema"), "", rows);
    tool.set("arguments", std::move(rows));
    tool.set("reply", name);
    tool.erase("inputSchema");
    tool.erase("outputSchema");
    EXPECT_EQ(*json::sorted_text(tool), *json::sorted_text(promised[i]));
  }
  EXPECT_EQ(replies.size(), 8u);
}

}  // namespace
}  // namespace torvane::mcp
