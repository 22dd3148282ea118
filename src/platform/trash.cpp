#include "platform/trash.h"

#include <fmt/chrono.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/text.h"
#include "base/url.h"
#include "platform/files.h"
#include "platform/user_folders.h"

namespace torvane::platform {
namespace {

struct Trash {
  Path folder;
  Path disk;  // what the paths that it remembers begin with; empty: they are absolute
};

std::string escaped(std::string_view path) {
  std::vector<std::string> parts;
  for (const std::string_view part : split(path, '/')) parts.push_back(percent_encoded(part));
  return join(parts, "/");
}

// The highest folder on the same disk.
Path disk_of(const Path& path, uint64_t device) {
  Path disk = path;
  while (disk.has_relative_path()) {
    const auto above = file_status(disk.parent_path());
    if (!above || above->device != device) break;
    disk = disk.parent_path();
  }
  return disk;
}

// A common trash counts only where nobody can take away another user's things.
Result<Trash> trash_of_disk(const Path& disk) {
  const std::string user = std::to_string(::getuid());
  struct stat common = {};
  const Path shared = disk / ".Trash";
  if (::lstat(shared.c_str(), &common) == 0 && S_ISDIR(common.st_mode) &&
      (common.st_mode & S_ISVTX) && create_private_folder(shared / user))
    return Trash{shared / user, disk};
  const Path own = disk / (".Trash-" + user);
  TRY(create_private_folder(own));
  return Trash{own, disk};
}

Result<Trash> find_trash(const Path& path, uint64_t device) {
  const Path home = TRY(application_data_folder()).parent_path() / "Trash";
  TRY(create_folders(home.parent_path()));
  TRY(create_private_folder(home));
  if (TRY(file_status(home)).device == device) return Trash{home, {}};
  return trash_of_disk(disk_of(path.parent_path(), device));
}

std::string description(const Path& path, const Trash& trash) {
  const Path remembered = trash.disk.empty() ? path : path.lexically_relative(trash.disk);
  return fmt::format("[Trash Info]\nPath={}\nDeletionDate={:%Y-%m-%dT%H:%M:%S}\n",
                     escaped(remembered.native()), fmt::localtime(std::time(nullptr)));
}

}  // namespace

Result<> move_to_trash(const Path& path) {
  const Path place = TRY(real_path(path.parent_path())) / path.filename();
  const Trash trash = TRY(find_trash(place, TRY(link_status(place)).device));
  // Nobody else sees what the user has thrown away.
  TRY(create_private_folder(trash.folder / "info"));
  TRY(create_private_folder(trash.folder / "files"));
  // The description reserves the name. It is on the disk before the folder has gone there, or
  // nobody could tell where that was.
  for (int i = 1;; ++i) {
    const std::string name =
        i == 1 ? place.filename().native() : fmt::format("{} {}", place.filename().native(), i);
    const Path info = trash.folder / "info" / (name + ".trashinfo");
    auto described = write_new_file(info, description(place, trash));
    if (!described && described.error().io_kind() == IoKind::kAlreadyExists) continue;
    if (described) described = sync(info);
    const Path file = trash.folder / "files" / name;
    const auto moved = described ? move_new(place, file) : described;
    if (moved) return {};
    (void)remove_file(info);
    if (moved.error().io_kind() != IoKind::kAlreadyExists) return moved;
  }
}

}  // namespace torvane::platform
