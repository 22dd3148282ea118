#include "project/damaged_document.h"

#include <gtest/gtest.h>

#include "json/json.h"
#include "platform/temporary_folder.h"
#include "project/app_settings.h"
#include "project/document.h"

namespace torvane::project {
namespace {

constexpr DocumentForm kSettings{"{", "}"};

AppSettings read_settings(const std::string& text) {
  const auto reads = [](const std::string& part) {
    return json::read<AppSettings>(part).has_value();
  };
  return json::read<AppSettings>(readable_document(text, kSettings, reads)).value();
}

TEST(DamagedDocument, KeepsWhatStandsAroundTheDamage) {
  AppSettings settings{.schema_version = 2, .projects_root = "/models", .planner_enabled = false};
  settings.mcp.port = 4000;
  const std::string whole = *json::pretty_text(settings);
  const auto damaged = [&](std::string_view part, std::string_view by) {
    std::string text = whole;
    return read_settings(text.replace(text.find(part), part.size(), by));
  };
  // A comma too few, one too many, a quote too few, a wrong value, zeros from a dying disk.
  for (const auto& [part, by] : std::vector<std::pair<std::string, std::string>>{
           {"\"/models\",", "\"/models\""},
           {"\"askOnMultipleGpus\": true", "\"askOnMultipleGpus\": true,"},
           {"\"schemaVersion\"", "schemaVersion\""},
           {"\"schemaVersion\": 2", "\"schemaVersion\": \"new\""},
           {"\"schemaVersion\": 2", std::string(18, '\0')}}) {
    const AppSettings found = damaged(part, by);
    EXPECT_EQ(found.projects_root, "/models") << by;
    EXPECT_EQ(found.mcp.port, 4000) << by;
    EXPECT_FALSE(found.planner_enabled) << by;
  }
  EXPECT_EQ(damaged("\"/models\"", "/models").projects_root, "");
  EXPECT_EQ(damaged("\"/models\"", "/models").mcp.port, 4000);
  EXPECT_EQ(read_settings("not at all").projects_root, "");
}

TEST(DamagedDocument, StaysBesideTheNewOne) {
  const platform::TemporaryFolder folder;
  const Path document = folder.path() / "settings.json",
             kept = folder.path() / "settings.json.damaged";
  ASSERT_TRUE(platform::write_new_file(document, "{"));
  ASSERT_TRUE(replace_damaged_document(document, "{}"));
  EXPECT_EQ(platform::read_file(document), "{}");
  EXPECT_EQ(platform::read_file(kept), "{");
  ASSERT_TRUE(replace_damaged_document(document, std::nullopt));
  EXPECT_FALSE(platform::path_exists(document));
  EXPECT_EQ(platform::read_file(kept.native() + "-2"), "{}");
}

}  // namespace
}  // namespace torvane::project
