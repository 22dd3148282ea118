#include "project/folders.h"

#include "platform/files.h"
#include "platform/random.h"
#include "platform/user_folders.h"

namespace torvane::project {

Result<Path> app_data_dir() {
  const auto folder = platform::application_data_folder();
  if (!folder) return fail("无法定位本机应用数据目录");
  return *folder;
}

Result<Path> documents_dir() {
  const auto folder = platform::documents_folder();
  if (!folder) return fail("无法定位 Documents 目录");
  return *folder;
}

Result<Path> default_projects_root() { return TRY(documents_dir()) / "Torvane"; }

Path creation_marker(const Path& folder, const Uuid& id) {
  return folder / (".creation-" + id.text());
}

Result<> prepare_project_directory(const Path& folder, const std::optional<Uuid>& marker) {
  TRY(platform::create_folders(folder));
  const Path file = creation_marker(folder, marker.value_or(platform::random_uuid()));
  const auto written = platform::write_new_file(file, "");
  if (!written && written.error().io_kind() != IoKind::kAlreadyExists) return written;
  return marker ? Result<>() : platform::remove_file(file);
}

}  // namespace torvane::project
