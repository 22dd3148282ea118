// For tests of commands on models: a finished project in the catalog.
#pragma once

#include "commands/test_program.h"
#include "platform/random.h"
#include "project/catalog.h"
#include "project/project_documents.h"
#include "reconstruction/colmap/test_model.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::commands {

struct FinishedProject {
  Uuid id = platform::random_uuid();
  Path folder;
  Path model;  // may lie outside the folder

  project::ProjectMetadata metadata() const { return *project::read_verified_metadata(folder, id); }
};

// Nine splats, at x = 0 to 8.
inline std::string nine_splats() {
  reconstruction::TestModel model;
  for (float x = 0; x < 9; ++x) model.add({{"x", x}});
  return model.text();
}

inline FinishedProject add_finished_project(const Path& parent, const std::string& name,
                                            const std::string& model = nine_splats()) {
  FinishedProject project{.folder = parent / name};
  project.model = project.folder / "final.ply";
  EXPECT_TRUE(platform::create_folders(project.folder));
  EXPECT_TRUE(platform::write_new_file(project.model, model));
  const project::ProjectMetadata metadata{
      .app_id = std::string(project::kAppId),
      .id = project.id,
      .name = name,
      .status = ProjectSummaryStatus::kCompleted,
      .project_path = project.folder,
      .output = project::ProjectOutput{.final_ply = project.model, .file_size = model.size()}};
  EXPECT_TRUE(project::save_project_metadata(
      project::build_project_paths(project.id, project.folder), metadata));
  EXPECT_TRUE(project::upsert_indexed_project(project.id, project.folder));
  return project;
}
inline FinishedProject add_finished_project(const TestProgram& program, const std::string& name,
                                            const std::string& model = nine_splats()) {
  return add_finished_project(program.folder.path(), name, model);
}

// As those of the photos that it was made of.
inline void add_cameras(const FinishedProject& project) {
  const auto scene = reconstruction::small_scene();
  const Path dataset = project.folder / "work/brush/dataset";
  ASSERT_TRUE(reconstruction::write_colmap_model_binary(scene, dataset / "sparse/0"));
  ASSERT_TRUE(platform::create_folders(dataset / "images"));
  for (const auto& image : scene.images)
    ASSERT_TRUE(platform::write_new_file(dataset / "images" / image.name, ""));
}

}  // namespace torvane::commands
