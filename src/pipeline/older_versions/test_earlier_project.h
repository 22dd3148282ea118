// For tests: projects as earlier versions have left them, made from a finished one by
// tools/make-earlier-project.
#pragma once

#include "json/file.h"
#include "pipeline/publication/test_source.h"
#include "platform/temporary_folder.h"

namespace torvane::pipeline {

inline project::ProjectPaths make_earlier_project(const std::string& layout,
                                                  const project::ProjectPaths& finished,
                                                  const Path& folder) {
  EXPECT_TRUE(platform::remove_tree(folder));
  const std::string command = fmt::format("'{}' {} '{}' '{}'", MAKE_EARLIER_PROJECT, layout,
                                          finished.root.native(), folder.native());
  EXPECT_EQ(std::system(command.c_str()), 0) << command;
  const auto made = json::read_file<project::ProjectMetadata>(folder / "project.json");
  return project::build_project_paths(made ? made->id : Uuid(), folder);
}

}  // namespace torvane::pipeline
