#include "commands/projects/open_location.h"

#include "commands/one_project.h"
#include "json/record.h"
#include "platform/files.h"
#include "project/project_documents.h"

namespace torvane::commands {

JSON_RECORD(OpenProjectLocation, required("projectId", &OpenProjectLocation::project_id),
            required("location", &OpenProjectLocation::location));

namespace {

Result<Path> folder_of(const project::IndexedProject& project, ProjectLocation location) {
  switch (location) {
    case ProjectLocation::kProject:
      return project.folder;
    case ProjectLocation::kLogs:
      return project.folder / "logs";
    case ProjectLocation::kSource:
      break;
  }
  if (!project.metadata.source_path) return fail("该项目没有外部源文件");
  const Path source = tidy(*project.metadata.source_path);
  if (!source.has_relative_path()) return fail(Error::unsupported_path(source));
  return source.parent_path();
}

}  // namespace

Result<> open_project_location(Services& services, const OpenProjectLocation& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  const Path folder = TRY(folder_of(TRY(project::load_indexed_project(id)), request.location));
  if (!platform::is_folder(folder)) return fail(Error::unsupported_path(folder));
  const auto opened = services.desktop.open_folder(folder);
  if (opened) return {};
  const Error& why = opened.error();
  return fail(Error::message("无法打开文件夹：" + why.detail()).with_facts(why.facts()));
}

}  // namespace torvane::commands
