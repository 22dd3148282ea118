#include "base/log.h"
#include "base/text.h"
#include "pipeline/project_list/project_summary.h"
#include "platform/files.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/metadata_file.h"
#include "project/projects_root.h"

namespace torvane::pipeline {
namespace {

using project::IndexedProject;
using project::ProjectIndexEntry;
using project::ProjectMetadata;

// Entries that can't be read are passed over: their drive may be back tomorrow.
std::vector<IndexedProject> read_catalog(const std::vector<ProjectIndexEntry>& entries) {
  std::vector<IndexedProject> projects;
  for (const auto& [id, folder] : entries) {
    auto metadata = project::read_verified_metadata(folder, id);
    if (metadata) {
      projects.push_back({folder, id, std::move(*metadata)});
    } else if (platform::is_folder(folder)) {
      log::warning("project", "Cannot read {}: {}", shown(folder), metadata.error().text());
    }
  }
  return projects;
}

// The projects directly in this folder that were made by this application.
void scan_projects_root(const Path& root, std::vector<IndexedProject>& found) {
  const auto names = platform::list_folder(root);
  if (!names) return;
  for (const std::string& name : *names) {
    const Path folder = root / name;
    const auto status = platform::link_status(folder);
    if (name.starts_with('.') || !status || !status->is_folder()) continue;
    auto metadata = project::read_project_metadata(folder);
    if (!metadata || (metadata->app_id != project::kAppId && metadata->id.text() != name)) continue;
    found.push_back({folder, metadata->id, std::move(*metadata)});
  }
}

// Also where new ones were made before the user chose another folder.
std::vector<IndexedProject> scan_projects_roots(const project::AppSettings& settings) {
  std::vector<IndexedProject> found;
  scan_projects_root(settings.projects_root, found);
  for (const Path& root : settings.earlier_roots) scan_projects_root(root, found);
  return found;
}

// Neither the catalog nor a list can hold others. Archives of other systems have such names.
bool has_readable_name(const IndexedProject& project) { return is_utf8(project.folder.native()); }

// Enters the project unless the catalog knows it in a place that exists. True when it did.
bool enter(std::vector<ProjectIndexEntry>& entries, const IndexedProject& project) {
  const auto known = std::ranges::find(entries, project.id, &ProjectIndexEntry::id);
  if (known == entries.end()) {
    entries.push_back({project.id, project.folder});
  } else if (platform::is_folder(known->path)) {
    return false;
  } else {
    known->path = project.folder;
  }
  return true;
}

Time newest(const ProjectSummary& summary) {
  return summary.completed_at.value_or(summary.created_at);
}

}  // namespace

JSON_RECORD(ProjectOverview, required("projectsRoot", &ProjectOverview::projects_root),
            required("plannerEnabled", &ProjectOverview::planner_enabled),
            required("projects", &ProjectOverview::projects),
            optional("projectsRootMissing", &ProjectOverview::projects_root_missing));

Result<ProjectOverview> build_project_overview() {
  const project::AppSettings settings = TRY(project::load_app_settings());
  std::vector<ProjectIndexEntry> entries = TRY(project::load_project_index());

  std::vector<IndexedProject> joined;
  for (IndexedProject& found : scan_projects_roots(settings)) {
    if (!has_readable_name(found)) {
      log::warning("project", "The name of this project's folder is no text: {}",
                   shown(found.folder));
    } else if (build_project_summary(found.metadata, found.folder) && enter(entries, found)) {
      joined.push_back(std::move(found));
    }
  }
  if (!joined.empty()) {
    const auto saved = project::update_project_index([&](std::vector<ProjectIndexEntry>& current) {
      bool changed = false;
      for (const IndexedProject& project : joined) changed |= enter(current, project);
      return changed;
    });
    if (!saved) log::warning("project", "Cannot save the catalog: {}", saved.error().text());
  }

  ProjectOverview overview = {settings.projects_root, settings.planner_enabled, {}};
  for (const IndexedProject& project : read_catalog(entries)) {
    if (auto summary = build_project_summary(project.metadata, project.folder))
      overview.projects.push_back(std::move(*summary));
  }
  std::ranges::stable_sort(overview.projects, std::greater(), newest);
  if (project::is_projects_root_away(settings.projects_root)) overview.projects_root_missing = true;
  return overview;
}

// A project that isn't there is none of them: its disk may come back.
Result<std::vector<UnreadableProject>> find_unreadable_projects() {
  std::vector<UnreadableProject> found;
  for (const auto& [id, folder] : TRY(project::load_project_index())) {
    const auto metadata = project::read_verified_metadata(folder, id);
    if (metadata) continue;
    const auto reason = metadata.error().io_kind();
    const bool is_forbidden = reason == IoKind::kPermissionDenied;
    if (is_forbidden || reason == IoKind::kIsADirectory || reason == IoKind::kFilesystemLoop ||
        metadata.error().kind() == Error::Kind::kUnparsableOutput)
      found.push_back({project::build_project_paths(id, folder).project_file, is_forbidden});
  }
  return found;
}

Result<std::vector<Path>> find_misnamed_projects() {
  std::vector<Path> misnamed;
  for (const IndexedProject& found : scan_projects_roots(TRY(project::load_app_settings())))
    if (!has_readable_name(found)) misnamed.push_back(found.folder);
  return misnamed;
}

}  // namespace torvane::pipeline
