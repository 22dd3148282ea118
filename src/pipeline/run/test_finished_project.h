// For tests: a new project whose captures are added to a finished one.
#pragma once

#include "pipeline/reshoot/snapshot/snapshot_creation.h"
#include "pipeline/reshoot/snapshot/source_context.h"
#include "pipeline/run/test_project.h"
#include "pipeline/state/run_documents.h"
#include "project/project_documents.h"

namespace torvane::pipeline {

struct FinishedProject {
  std::vector<std::string> names;  // of its pictures
  Path picture;                    // what each of them shows
  Path model;
  Path database;
  Path mask = {};                 // of the first picture
  bool of_earlier_video = false;  // whose frames have other colours than those of today
};

inline void add_to_finished_project(const project::ProjectPaths& paths,
                                    const FinishedProject& finished, bool allow_fallback,
                                    const ReshootPlan& plan = {}) {
  const Path context = finished.database.parent_path() / "context.json";
  ASSERT_TRUE(platform::remove_file(context));
  ASSERT_TRUE(platform::write_new_file(
      context,
      *json::pretty_text(FrozenBaseContext{.source_identity = "garden",
                                           .names = finished.names,
                                           .source_batches = {{.id = "capture",
                                                               .names = finished.names,
                                                               .video = finished.of_earlier_video}},
                                           .reshoot_eligible = true})));
  SnapshotRequest request{.target = paths.work_dir / kReshootSnapshotFolder,
                          .sparse_model = finished.model,
                          .database = finished.database,
                          .initialization = {},
                          .files = {{context, std::string(kSnapshotContext)}},
                          .coordinate_frame_id = {},
                          .base_project_id = Uuid(),
                          .still_unchanged = {}};
  for (const std::string& name : finished.names)
    for (const char* kind : {"frames/", "colmap_frames/"})
      request.files.push_back({finished.picture, kind + name});
  if (!finished.mask.empty())
    request.files.push_back({finished.mask, "masks/" + finished.names[0] + ".png"});
  const auto snapshot = create_reshoot_snapshot(request, {});
  ASSERT_TRUE(snapshot) << snapshot.error().text();

  auto metadata = *project::read_verified_metadata(paths.root, paths.id);
  metadata.reshoot.emplace();
  ASSERT_TRUE(project::save_project_metadata(paths, metadata));
  PipelineStateFile begun = load_pipeline_state(paths).value();
  begun.reshoot.emplace().recipe.emplace().options = {.allow_fallback = allow_fallback,
                                                      .source_identity = "garden"};
  begun.reshoot->recipe->actual = plan;
  ASSERT_TRUE(save_pipeline_state(paths, begun));
}

}  // namespace torvane::pipeline
