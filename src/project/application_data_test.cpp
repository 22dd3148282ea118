#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include "platform/random.h"
#include "platform/temporary_folder.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/folders.h"
#include "project/projects_root.h"

namespace torvane::project {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::StartsWith;

class ApplicationData : public testing::Test {
 protected:
  ApplicationData() {
    setenv("HOME", home.c_str(), 1);
    setenv("XDG_DATA_HOME", (home / "data").c_str(), 1);
    setenv("XDG_CONFIG_HOME", (home / "config").c_str(), 1);
  }
  void write(const std::string& name, std::string_view text) {
    ASSERT_TRUE(platform::create_folders(data));
    ASSERT_TRUE(write_project_json_atomically(data / name, text));
  }
  platform::TemporaryFolder temporary;
  const Path home = temporary.path(), data = home / "data/Merivon";
};

TEST_F(ApplicationData, SettingsStartFromDefaultsAndKeepTheirForm) {
  EXPECT_TRUE(load_app_settings()->planner_enabled);
  EXPECT_FALSE(platform::path_exists(data)) << "reading creates nothing";
  ASSERT_TRUE(update_app_settings([](AppSettings&) { return true; }));
  EXPECT_EQ(*platform::read_file(data / "settings.json"),
            R"({
  "mcp": {
    "enabled": false,
    "port": 39877,
    "inputRoots": []
  },
  "schemaVersion": 2,
  "projectsRoot": ")" +
                (home / "Documents/Torvane").native() + R"(",
  "plannerEnabled": true,
  "hardware": {
    "askOnMultipleGpus": true
  }
})");
}

TEST_F(ApplicationData, OldSettingsAreBroughtUpToDate) {
  write("settings.json", R"({"projectsRoot":")" + (home / "Documents/Merivon/Projects/").native() +
                             R"(","plannerEnabled":false,"hardware":[null],"mcp":[true,1]})");
  const AppSettings settings = *load_app_settings();
  EXPECT_EQ(settings.projects_root, home / "Documents/Torvane");
  EXPECT_TRUE(settings.planner_enabled);
  EXPECT_EQ(settings.mcp.port, 1);
  write("settings.json", R"({"schemaVersion":2,"plannerEnabled":false})");
  EXPECT_FALSE(load_app_settings()->planner_enabled);
}

TEST_F(ApplicationData, DamagedDocumentsAreNeverReplaced) {
  write("settings.json", "{\"mcp\":");
  write("project-index.json", R"({"projects":[{"id":"x"}]})");
  const auto change = [](auto&) { return true; };
  EXPECT_EQ(update_app_settings(change).error().kind(), Error::Kind::kUnparsableOutput);
  EXPECT_EQ(update_project_index(change).error().kind(), Error::Kind::kUnparsableOutput);
  EXPECT_EQ(*platform::read_file(data / "settings.json"), "{\"mcp\":");
}

TEST_F(ApplicationData, TheCatalogRemembersWhereProjectsLie) {
  const Uuid a = platform::random_uuid(), b = platform::random_uuid();
  EXPECT_EQ(find_index_entry(a).error().detail(), "项目索引中不存在该项目");
  ASSERT_TRUE(upsert_indexed_project(a, "/a"));
  ASSERT_TRUE(upsert_indexed_project(b, "/b"));
  ASSERT_TRUE(upsert_indexed_project(a, "/moved"));
  EXPECT_EQ(find_index_entry(a)->path, "/moved");
  EXPECT_EQ(load_project_index()->front().id, a);
  const auto written = platform::file_status(data / "project-index.json");
  ASSERT_TRUE(upsert_indexed_project(a, "/moved"));
  EXPECT_TRUE(written->same_file(*platform::file_status(data / "project-index.json")))
      << "nothing new, nothing written";
}

TEST_F(ApplicationData, ProgramsThatChangeItAtOnceLoseNothing) {
  constexpr int kPrograms = 4, kChanges = 50;
  std::vector<pid_t> programs;
  for (int program = 0; program < kPrograms; ++program) {
    programs.push_back(::fork());
    if (programs.back() != 0) continue;
    bool good = true;
    for (int i = 0; i < kChanges; ++i) {
      const Path own = fmt::format("/{}/{}", program, i);
      good &= update_app_settings([&](AppSettings& settings) {
                settings.mcp.input_roots.push_back(own);
                return true;
              }).has_value();
      good &= upsert_indexed_project(platform::random_uuid(), own).has_value();
    }
    _exit(good ? 0 : 1);
  }
  for (const pid_t program : programs) {
    int status = 0;
    ::waitpid(program, &status, 0);
    EXPECT_EQ(status, 0);
  }
  std::set<Path> indexed;
  const auto entries = *load_project_index();
  for (const ProjectIndexEntry& entry : entries) indexed.insert(entry.path);
  const std::vector<Path> roots = load_app_settings()->mcp.input_roots;
  EXPECT_EQ(indexed.size(), kPrograms * kChanges);
  EXPECT_EQ(std::set<Path>(roots.begin(), roots.end()), indexed);
}

TEST_F(ApplicationData, AProjectsRootIsProved) {
  ASSERT_TRUE(platform::write_new_file(home / "file", ""));
  EXPECT_EQ(ensure_writable_projects_root("").error().kind(), Error::Kind::kUnsupportedPath);
  EXPECT_EQ(ensure_writable_projects_root(home / "file").error().kind(),
            Error::Kind::kUnsupportedPath);
  EXPECT_EQ(ensure_writable_projects_root("a/b").error().detail(), "项目根目录必须为绝对路径");
  EXPECT_EQ(ensure_writable_projects_root(home / "file/x").error().kind(), Error::Kind::kIo);
  EXPECT_THAT(ensure_writable_projects_root("/proc/self").error().detail(),
              StartsWith("项目根目录不可写：/proc/self（"));
  ASSERT_TRUE(ensure_writable_projects_root(home / "a/b"));
  EXPECT_THAT(*platform::list_folder(home / "a/b"), ElementsAre());
}

TEST_F(ApplicationData, AProjectsRootThatIsAwayIsNotMadeAnew) {
  const Path usual = *default_projects_root(), chosen = home / "drive/models";
  ASSERT_TRUE(prepare_projects_root(usual)) << "the first start";
  ASSERT_TRUE(update_app_settings([&](AppSettings& settings) -> Result<bool> {
    settings.projects_root = chosen;
    return true;
  }));
  ASSERT_TRUE(upsert_indexed_project(platform::random_uuid(), usual / "garden"));
  ASSERT_TRUE(platform::remove_tree(usual));
  for (const Path& away : {usual, chosen}) {
    EXPECT_TRUE(prepare_projects_root(away).error().is_not_found());
    EXPECT_FALSE(platform::path_exists(away));
  }
  ASSERT_TRUE(prepare_projects_root(home / "new")) << "which was just named";
}

}  // namespace
}  // namespace torvane::project
