#include "project/projects_root.h"

#include <algorithm>

#include "platform/files.h"
#include "platform/random.h"
#include "platform/user_folders.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/folders.h"

namespace torvane::project {
namespace {

// Others have no business with the user's models.
Result<> create(const Path& root) {
  if (platform::is_folder(root)) return {};
  TRY(platform::create_folders(root.parent_path()));
  return platform::create_private_folder(root);
}

}  // namespace

bool is_projects_root_away(const Path& root) {
  if (platform::path_exists(root)) return false;
  const auto settings = load_app_settings();
  const auto usual = default_projects_root();
  if (settings && same_path(root, settings->projects_root) && usual && !same_path(root, *usual))
    return true;
  const auto known = load_project_index();
  return known && std::ranges::any_of(*known, [&](const ProjectIndexEntry& project) {
           return is_inside(project.path, root);
         });
}

Result<> prepare_projects_root(const Path& root) {
  if (is_projects_root_away(root)) return fail(Error::io(ENOENT, root));
  return create(root);
}

Result<> ensure_writable_projects_root(const Path& folder) {
  if (folder.empty() || (platform::path_exists(folder) && !platform::is_folder(folder)))
    return fail(Error::unsupported_path(folder));
  if (!folder.is_absolute()) return fail("项目根目录必须为绝对路径");
  TRY(create(folder));

  const Path probe = folder / fmt::format(".torvane-write-{}.tmp", platform::random_uuid().text());
  if (const auto written = platform::write_new_file(probe, "Torvane"); !written) {
    return fail(fmt::format("项目根目录不可写：{}（{}）", shown(folder), written.error().detail()));
  }
  return platform::remove_file(probe);
}

}  // namespace torvane::project
