// One import on its way: the new project while it is made, in a folder of its own that becomes the
// project's in one step. Or the model that a project gets back.
#pragma once

#include <mutex>

#include "imports/model_scan.h"
#include "platform/random.h"
#include "project/project_documents.h"

namespace torvane::imports {

struct ImportSession {
  ~ImportSession() { discard(); }
  void discard() const;

  const Uuid id = platform::random_uuid();
  FoundModel model;
  std::optional<project::IndexedProject> robbed;  // gets its model back
  Path project;                                   // does not exist yet, unless it is that one
  Path staging;
  std::shared_ptr<const void> no_generations;
  CancelToken cancel;

  std::mutex step;  // held by whoever works on the files
  uint64_t written = 0;
  bool completing = false;
  bool installed = false;

  Path own_copy() const;                           // of the model, where the project needs one
  Result<Path> find_file(std::string name) const;  // of the source; the main one without a name

  // Checks what the page has decoded, or copies what would go with another project.
  Result<> finish_own_copy(uint64_t splat_count) const;
  Result<project::ProjectMetadata> describe() const;
  Result<project::ProjectMetadata> give_model_back() const;

 private:
  bool needs_copy() const;
};

}  // namespace torvane::imports
