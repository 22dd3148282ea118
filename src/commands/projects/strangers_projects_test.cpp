// Projects that come from strangers: whatever they name or link to, the user's own files stay as
// they are.
#include <gmock/gmock.h>

#include "commands/commands.h"
#include "engines/scripted_engines.h"
#include "json/file.h"
#include "json/test_texts.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/publication/transaction.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "platform/random.h"
#include "project/app_settings.h"
#include "project/document.h"
#include "tasks/generation_work.h"

namespace torvane::commands {
namespace {

using json::Value;
using project::ProjectPaths;

class StrangersProjects : public engines::ScriptedEngines {
 protected:
  StrangersProjects() {
    ready_engines();
    EXPECT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
      settings.projects_root = garden.paths.root.parent_path();
      return true;
    }));
    for (const char* name : {"0.jpg", "1.jpg"})
      garden.write(folder / "new" / name, media::fixtures::jpeg({40, 30}));
    for (const char* name : {"final.ply", "project.json", "state.json"})
      std::filesystem::copy(garden.paths.root / name, home / name);
    for (const char* name :
         {"notes.log", "deleted-1.mask", "preview-1.ply", "frames/1.jpg", "masks/1.jpg.png",
          "colmap/database.db", "preview/preview-1.ply", "logs/retry-preparation.log",
          "edits/deleted-9.mask", "publish-transaction.json"})
      garden.write(home / name, "the user's own");
    std::filesystem::create_symlink("notes.log", home / "link");
    std::filesystem::create_directory_symlink("frames", home / "masks/link");
    const auto long_ago = std::filesystem::file_time_type::clock::now() - std::chrono::hours(5);
    for (const auto& entry : std::filesystem::recursive_directory_iterator(home))
      if (!entry.is_symlink()) std::filesystem::last_write_time(entry.path(), long_ago);
  }

  // What is in the user's folder. What a project had there goes with it.
  std::map<Path, std::string> files() const {
    std::map<Path, std::string> found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(home)) {
      const auto status = platform::link_status(entry.path()).value();
      found[entry.path()] = status.is_folder()   ? "folder"
                            : entry.is_symlink() ? read_symlink(entry.path()).native()
                                                 : *platform::read_file(entry.path());
    }
    return found;
  }

  // As it lies in the projects root after it was copied there.
  ProjectPaths copy_in() {
    const Path root = garden.paths.root.parent_path() / fmt::format("stranger-{}", ++copies_);
    std::filesystem::copy(garden.paths.root, root, std::filesystem::copy_options::recursive);
    const ProjectPaths paths = project::build_project_paths(platform::random_uuid(), root);
    change(paths.project_file, [&](Value& project) { project.set("id", paths.id.text()); });
    return paths;
  }
  static void change(const Path& document, const std::function<void(Value&)>& change) {
    Value value = *json::read_file<Value>(document);
    change(value);
    ASSERT_TRUE(project::save_json_document(document, value));
  }
  static void link(const Path& name, const Path& target) {
    std::filesystem::remove_all(name);
    std::filesystem::create_symlink(target, name);
  }

  std::string call(std::string name, const std::string& arguments) {
    return answer_call(services, {.name = std::move(name), .body = arguments}).body;
  }
  void add_to(const Uuid& id) {
    const auto seen = pipeline::inspect_base_project(id, {});
    if (!seen) return;
    const Path capture = folder / "new";
    const pipeline::ReshootOptions options{
        .camera_relation = CameraRelation::kSame,
        .source_identity = seen->source_identity,
        .input_identity = *pipeline::compute_input_identity(
            pipeline::CaptureFiles{pipeline::ImageFolder{capture}})};
    (void)tasks.create_and_start(
        {.input_path = capture,
         .projects_root = folder / "added",
         .parameters = json::Object{{"source_project_id", id.text()},
                                    {"reshootOptions", *json::to_value(options)}}});
    tasks.wait_until_idle();
  }
  // As if its model had never been finished.
  static void stop(const ProjectPaths& paths) {
    if (platform::is_file(paths.project_file) && !std::filesystem::is_symlink(paths.project_file))
      change(paths.project_file, [](Value& project) {
        project.set("status", "cancelled");
        project.set("output", nullptr);
      });
    (void)platform::remove_file(paths.root / "final.ply");
  }
  // All that its user may do with it.
  void use(const ProjectPaths& paths) {
    const std::string id = fmt::format(R"({{"projectId":"{}"}})", paths.id.text());
    call("get_project_overview", "{}");
    call("get_project_task_detail", id);
    call("prepare_gaussian_preview", id);
    call("apply_gaussian_cleanup", id);
    call("reset_gaussian_edits", id);
    call("release_gaussian_preview", id);
    add_to(paths.id);
    stop(paths);
    call("resume_gui_task", id);
    tasks.wait_until_idle();
    call("delete_project", id);
  }

  const pipeline::TestSource garden{folder};
  const Path home = [&] {
    std::filesystem::create_directory(folder / "home");
    return folder / "home";
  }();
  tasks::TaskService tasks{*tasks::generation_setup(folder / "records", engines)};
  Services services{.tasks = tasks, .engines = engines};

 private:
  int copies_ = 0;
};

TEST_F(StrangersProjects, LeadNobodyToTheUsersFilesByLinks) {
  using Trap = std::function<void(const ProjectPaths&)>;
  const std::pair<const char*, Trap> kTraps[] = {
      {"nothing", [](const auto&) {}},
      {"work", [&](const auto& paths) { link(paths.work_dir, home); }},
      {"preview", [&](const auto& paths) { link(paths.work_dir / "preview", home); }},
      {"frames", [&](const auto& paths) { link(paths.frames_dir, home / "frames"); }},
      {"database",
       [&](const auto& paths) { link(paths.colmap_dir / "database.db", home / "final.ply"); }},
      {"source", [&](const auto& paths) { link(paths.source_dir, home); }},
      {"logs", [&](const auto& paths) { link(paths.logs_dir, home / "logs"); }},
      {"a log",
       [&](const auto& paths) {
         link(paths.logs_dir / "retry-preparation.log", home / "notes.log");
       }},
      {"edits", [&](const auto& paths) { link(paths.root / "edits", home / "edits"); }},
      {"model", [&](const auto& paths) { link(paths.root / "final.ply", home / "final.ply"); }},
      {"project", [&](const auto& paths) { link(paths.project_file, home / "project.json"); }},
      {"state", [&](const auto& paths) { link(paths.state_file, home / "state.json"); }},
      {"device", [&](const auto& paths) { link(paths.project_file, "/dev/zero"); }},
      {"state on a device", [&](const auto& paths) { link(paths.state_file, "/dev/zero"); }},
      {"publication",
       [&](const auto& paths) {
         link(paths.root / "out", home);
         change(paths.work_dir / "publish-transaction.json", [](Value& transaction) {
           transaction.set("destinationRelativePath", "out/notes.log");
           transaction.set("phase", "prepared");
         });
       }},
  };
  for (const auto& [name, set] : kTraps) {
    const auto before = files();
    const ProjectPaths paths = copy_in();
    set(paths);
    use(paths);
    EXPECT_EQ(files(), before) << name;
    EXPECT_TRUE(std::string_view(name) != "nothing" || !platform::is_folder(paths.root));
  }
}

TEST_F(StrangersProjects, GoOnWithTheCardThatIsChosen) {
  ASSERT_TRUE(tasks.adopt_projects());  // as the program does when it begins
  const ProjectPaths paths = copy_in();
  stop(paths);
  call("get_project_overview", "{}");
  EXPECT_THAT(
      call("resume_gui_task",
           fmt::format(R"({{"projectId":"{}","gpuSelection":{{"localDeviceId":"chosen",)"
                       R"("deviceKind":"discreteGpu","selectionConfidence":"pciIdentity"}}}})",
                       paths.id.text())),
      testing::HasSubstr(R"("accepted":true)"));
  tasks.wait_until_idle();
  const auto all = tasks.list();
  const auto task = std::ranges::find(*all, paths.id, &tasks::TaskRecord::project_id);
  ASSERT_NE(task, all->end());
  EXPECT_EQ(task->runs.size(), 2u);
}

TEST_F(StrangersProjects, NameFilesThatAreOnlyRead) {
  const auto before = files();
  for (const char* document : {"project.json", "state.json", "work/publish-transaction.json"}) {
    Value changed = *json::read_file<Value>(garden.paths.root / document);
    const auto texts = json::texts_in(changed);
    const auto id = std::ranges::find(texts, garden.paths.id.text(),
                                      [](const std::string* text) { return *text; });
    size_t count = 0;
    for (std::string* text : texts) {
      const std::string told = std::exchange(
          *text, ++count % 2 ? (home / "final.ply").native() : "../../home/final.ply");
      const ProjectPaths paths = copy_in();
      if (id != texts.end() && *id != text) **id = paths.id.text();
      ASSERT_TRUE(project::save_json_document(paths.root / document, changed));
      use(paths);
      ASSERT_EQ(files(), before) << document << " in place of " << told;
      std::filesystem::remove_all(paths.root);
      *text = told;
    }
  }
}

}  // namespace
}  // namespace torvane::commands
