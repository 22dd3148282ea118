#include "media/work_folder.h"

#include <utility>

#include "media/extracted_frames.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::media {

Result<WorkFolder> WorkFolder::make(WorkingImages target) {
  constexpr std::string_view kPrefix = ".extraction-";
  for (Path* folder : {&target.frames, &target.colmap_images, &target.masks})
    *folder = TRY(platform::absolute_path(*folder));
  TRY(ensure_output_dirs_free_of_images({target.frames, target.colmap_images, target.masks}));
  const Path parent = target.colmap_images.parent_path();
  platform::remove_abandoned(parent, kPrefix);
  WorkFolder folder(parent / (std::string(kPrefix) + platform::random_uuid().text()), target);
  TRY(platform::create_folders(folder.root_));
  return folder;
}

WorkFolder::WorkFolder(Path root, const WorkingImages& target)
    : root_(std::move(root)), images_(target), target_(target) {
  images_.frames = root_ / "frames";
  images_.colmap_images = root_ / "colmap_frames";
  images_.masks = root_ / "masks";
}

WorkFolder::WorkFolder(WorkFolder&& other) noexcept
    : root_(std::exchange(other.root_, {})),
      images_(std::move(other.images_)),
      target_(std::move(other.target_)) {}

WorkFolder::~WorkFolder() {
  if (!root_.empty()) (void)platform::remove_tree(root_);
}

Result<> WorkFolder::install() const {
  for (const auto folder :
       {&WorkingImages::masks, &WorkingImages::colmap_images, &WorkingImages::frames}) {
    const Path &source = images_.*folder, &target = target_.*folder;
    if (!platform::is_folder(source)) continue;
    const std::vector<std::string> names = TRY(platform::list_folder(source));
    if (names.empty()) continue;
    // At once where it can be. The user's own folder stays, which someone may be in.
    TRY(platform::create_folders(target.parent_path()));
    if (!platform::path_exists(target) && platform::rename_replacing(source, target)) continue;
    TRY(platform::create_folders(target));
    // Moving them would wait for the disk each time; their old names go with this object.
    for (const std::string& name : names)
      TRY(platform::link_or_copy_new(source / name, target / name));
  }
  return {};
}

}  // namespace torvane::media
