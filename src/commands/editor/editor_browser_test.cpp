#include "commands/editor/editor_browser.h"

#include <gmock/gmock.h>

#include "base/text.h"
#include "base/url.h"
#include "commands/test_program.h"
#include "net/download.h"

namespace torvane::commands {
namespace {

using testing::HasSubstr;

std::string refused(const auto& result) { return result ? "not refused" : result.error(); }

class Editor : public testing::Test {
 protected:
  Editor() {
    program.services.web_asset = [](const std::string& name) -> std::optional<std::string> {
      if (name != "editor/index.html") return std::nullopt;
      return "the editor";
    };
    EXPECT_TRUE(platform::create_folders(programs));
    EXPECT_TRUE(platform::write_new_file(model, "ply"));
    setenv("PATH", programs.c_str(), 1);
  }
  ~Editor() override { setenv("PATH", path.c_str(), 1); }

  // A browser that notes what it is started with, and asks for the page that it is to show.
  void install(const std::string& name, bool shows_page = true) {
    const Path browser = programs / name;
    EXPECT_TRUE(platform::write_new_file(
        browser,
        fmt::format(
            "#!/bin/bash\nprintf '%s\\n' \"$@\" >{0}.part\nPATH={1}\nmv {0}.part {0}\n{2}\n",
            shown(started), path, shows_page ? kAskForPage : "")));
    std::filesystem::permissions(browser, std::filesystem::perms::owner_all);
  }
  std::vector<std::string> arguments() {
    while (!platform::is_file(started)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    const std::string text = platform::read_file(started).value();
    EXPECT_TRUE(platform::remove_file(started));
    const auto all = lines(text);
    return {all.begin(), all.end()};
  }
  std::string get(const std::string& address) {
    const Path file = program.folder.path() / "answer";
    if (!net::download({.url = address, .file = file, .limit = 1000}, {})) return "refused";
    return platform::read_file(file).value();
  }

  static constexpr std::string_view kAskForPage =
      "port=${@: -1}; port=${port#*127.0.0.1:}; exec 3<>/dev/tcp/127.0.0.1/${port%%/*}\n"
      "printf 'GET /editor/index.html HTTP/1.1\\r\\nHost: x\\r\\nConnection: close\\r\\n\\r\\n' "
      ">&3\n"
      "cat <&3";

  TestProgram program;
  Services& services = program.services;
  const std::string path = std::getenv("PATH");
  const Path programs = program.folder.path() / "programs";
  const Path started = program.folder.path() / "started";
  const Path model = program.folder.path() / "my model.ply";
};

TEST_F(Editor, BrowserGetsThePageAndTheModelAndNothingElse) {
  install("google-chrome");
  ASSERT_TRUE(open_editor_in_browser(services, {.file_path = model}));
  const std::string page = arguments().back().substr(std::string("--app=").size());
  EXPECT_THAT(page, testing::EndsWith("&filename=my%2520model.ply"));
  EXPECT_EQ(get(page), "the editor");
  const std::string server = page.substr(0, page.find("/editor/"));
  const size_t begin = page.find("load=") + 5;
  const std::string twice = page.substr(begin, page.find('&') - begin);
  const std::string file = percent_decoded(percent_decoded(twice).value()).value();
  EXPECT_THAT(file, testing::EndsWith("/my%20model.ply"));
  EXPECT_EQ(get(file), "ply");

  const size_t key = server.size() + 1;
  const std::string other_key = std::string(file).replace(key, 1, file[key] == '0' ? "1" : "0");
  for (const std::string& address :
       {other_key, file.substr(0, file.rfind("/file/") + 6) + "none/x.ply", server + "/editor/",
        server + "/editor/%2e%2e/my%20model.ply", server + "/" + model.native(), server + "/"})
    EXPECT_EQ(get(address), "refused") << address;

  ASSERT_TRUE(open_editor_in_browser(services, {}));
  EXPECT_EQ(arguments().back(), fmt::format("--app={}/editor/index.html", server));
}

TEST_F(Editor, EachFailureHasItsCodeAndStartsNothing) {
  EXPECT_EQ(program.call("open_editor_in_browser").body, R"("browser-not-found")");
  install("distrobox-host-exec");
  for (const Path& missing : {Path("none.ply"), programs, Path()})
    EXPECT_EQ(refused(open_editor_in_browser(services, {.file_path = missing})),
              "editor-file-missing");
  EXPECT_FALSE(platform::is_file(started));
  ASSERT_TRUE(open_editor_in_browser(services, {}));
  EXPECT_THAT(arguments(), testing::Contains("google-chrome"));

  install("google-chrome", false);
  services.editor.patience = std::chrono::milliseconds(1);
  EXPECT_EQ(refused(open_editor_in_browser(services, {})), "browser-not-shown");
  arguments();

  const Path profile = program.folder.path() / "data/Merivon/editor-browser";
  ASSERT_TRUE(platform::remove_tree(profile));
  ASSERT_TRUE(platform::write_new_file(profile, "in the way"));
  EXPECT_THAT(refused(open_editor_in_browser(services, {})), HasSubstr("editor-profile: "));
}

}  // namespace
}  // namespace torvane::commands
