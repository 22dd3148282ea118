// A project that was copied in from elsewhere may name any file in its state: a run of it reads
// what it was made from, and works only in its own folder.
#include "json/test_texts.h"
#include "pipeline/stages/scripted_captures.h"
#include "project/document.h"

namespace torvane::pipeline {
namespace {

using ForeignState = ScriptedCaptures;

std::map<Path, std::string> files(const Path& folder) {
  std::map<Path, std::string> found;
  for (const auto& entry : std::filesystem::recursive_directory_iterator(folder))
    found[entry.path()] = entry.is_directory() ? "" : *platform::read_file(entry.path());
  return found;
}

TEST_F(ForeignState, LeadsNoRunToFilesOfOthers) {
  colmap_knows(garden);
  mapper_makes(1, garden);
  const project::ProjectPaths original = projects.make({folder / "garden"});
  generate(original);
  const Path home = folder / "home";
  photos("home", 1, {40, 30});
  write_file(home / "frames/0.jpg", media::fixtures::jpeg({40, 30}));
  write_file(home / "0.jpg.png", "mask");
  const auto before = files(home);

  json::Value state = *json::read_file<json::Value>(original.state_file);
  size_t runs = 0;
  for (std::string* text : json::texts_in(state)) {
    const std::string told = std::exchange(
        *text, runs % 2 ? (home / "0.jpg").native() : std::string("../../../home/0.jpg"));
    const auto paths = project::build_project_paths(original.id, folder / "copy");
    // With the files' times, so that finished work counts.
    const std::string copy =
        fmt::format("cp -a '{}' '{}'", original.root.native(), paths.root.native());
    ASSERT_EQ(std::system(copy.c_str()), 0);
    ASSERT_TRUE(project::save_json_document(paths.state_file, state));
    if (load_pipeline_state(paths)) {
      ++runs;
      generate(paths);
      ASSERT_EQ(files(home), before) << told;
    }
    std::filesystem::remove_all(paths.root);
    *text = told;
  }
  EXPECT_GT(runs, 20u);
}

}  // namespace
}  // namespace torvane::pipeline
