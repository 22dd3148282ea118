// A project as lists show it.
#pragma once

#include "project/project_documents.h"

namespace torvane::pipeline {

enum class ProjectTaskKind { kGeneration, kReshoot, kImport };
ENUM_NAMES(ProjectTaskKind, "generation", "reshoot", "import");

struct ProjectSummary {
  Uuid id;
  std::optional<Uuid> workspace_task_id;
  ProjectTaskKind task_kind = ProjectTaskKind::kGeneration;
  std::string name;
  ProjectSummaryStatus status = ProjectSummaryStatus::kRunning;
  Path project_path;
  std::optional<Path> final_ply;  // when the file exists
  std::optional<uint64_t> file_size;
  std::optional<uint64_t> splat_count;
  Time created_at;
  std::optional<Time> completed_at;
  std::optional<uint64_t> duration_ms;
  std::optional<Quality> quality;
  std::string source_name;
  std::optional<GaussianFileFormat> model_format;
  std::optional<bool> source_available;
  std::optional<bool> reshoot_eligible;
  std::optional<std::string> reshoot_reason;
  std::optional<double> registered_ratio;
  std::optional<uint64_t> points3d;
  std::optional<std::string> failure_message;
  std::optional<FailureFacts> failure_facts;
  static const json::Type& json();
};

// Fails for a project that is still being created.
Result<ProjectSummary> build_project_summary(const project::ProjectMetadata& metadata,
                                             const Path& folder);

struct SummarizedProject {
  project::IndexedProject project;
  ProjectSummary summary;
};
Result<SummarizedProject> load_project_summary(const Uuid& id);

struct ProjectOverview {
  Path projects_root;
  bool planner_enabled = false;
  std::vector<ProjectSummary> projects;  // newest first
  // Projects of the catalog lie in the projects root, and it isn't there: its drive may be away.
  std::optional<bool> projects_root_missing = {};
  static const json::Type& json();
};
// All projects of the catalog that can be read. Projects found in the projects root that the
// catalog doesn't know, or knows in another place that is gone, join it.
Result<ProjectOverview> build_project_overview();
// What keeps a project of the catalog out of it.
struct UnreadableProject {
  Path file;                  // its project.json
  bool is_forbidden = false;  // to this user; otherwise it is damaged
  bool operator==(const UnreadableProject&) const = default;
};
Result<std::vector<UnreadableProject>> find_unreadable_projects();
// Folders that can't be listed because their names are no text.
Result<std::vector<Path>> find_misnamed_projects();

}  // namespace torvane::pipeline
