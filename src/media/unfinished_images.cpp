#include "media/unfinished_images.h"

#include <utility>

#include "media/extracted_frames.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::media {
namespace {

// Adds to `installed` what has to go again when a later folder fails.
Result<> install_folder(const Path& source, const Path& target, std::vector<Path>& installed) {
  if (!platform::is_folder(source)) return {};
  const std::vector<std::string> names = TRY(platform::list_folder(source));
  if (names.empty()) return {};
  // At once where it can be. The user's own folder stays, which someone may be in.
  TRY(platform::create_folders(target.parent_path()));
  if (!platform::path_exists(target) && platform::rename_replacing(source, target)) {
    installed.push_back(target);
    return {};
  }
  TRY(platform::create_folders(target));
  // Moving them would wait for the disk each time; their old names go with the work folder.
  for (const std::string& name : names) {
    TRY(platform::link_or_copy_new(source / name, target / name));
    installed.push_back(target / name);
  }
  return {};
}

}  // namespace

Result<UnfinishedImages> UnfinishedImages::make(WorkingImages target, OldImages old) {
  constexpr std::string_view kPrefix = ".extraction-";
  for (Path* folder : {&target.frames, &target.colmap_images, &target.masks})
    *folder = TRY(platform::absolute_path(*folder));
  // A mask among the frames would be taken for one.
  if (target.frames == target.colmap_images || target.frames == target.masks ||
      target.masks == target.colmap_images)
    return fail("画面、COLMAP 图片和 Mask 必须使用不同的输出目录：" + shown(target.frames));
  if (old == OldImages::kRefuse)
    TRY(ensure_output_dirs_free_of_images({target.frames, target.colmap_images, target.masks}));
  const Path parent = target.colmap_images.parent_path();
  platform::remove_abandoned(parent, kPrefix);
  UnfinishedImages folder(parent / (std::string(kPrefix) + platform::random_uuid().text()), target,
                          old);
  TRY(platform::create_folders(folder.root_));
  return folder;
}

UnfinishedImages::UnfinishedImages(Path root, const WorkingImages& target, OldImages old)
    : root_(std::move(root)), old_(old), images_(target), target_(target) {
  images_.frames = root_ / "frames";
  images_.colmap_images = root_ / "colmap_frames";
  images_.masks = root_ / "masks";
}

UnfinishedImages::UnfinishedImages(UnfinishedImages&& other) noexcept
    : root_(std::exchange(other.root_, {})),
      old_(other.old_),
      images_(std::move(other.images_)),
      target_(std::move(other.target_)) {}

UnfinishedImages::~UnfinishedImages() {
  if (!root_.empty()) (void)platform::remove_tree(root_);
}

Result<> UnfinishedImages::install() const {
  if (old_ == OldImages::kReplace)
    for (const Path* folder : {&target_.frames, &target_.colmap_images, &target_.masks})
      TRY(platform::remove_tree(*folder));
  std::vector<Path> installed;
  for (const auto folder :
       {&WorkingImages::masks, &WorkingImages::colmap_images, &WorkingImages::frames}) {
    const auto done = install_folder(images_.*folder, target_.*folder, installed);
    if (done) continue;
    for (const Path& path : installed) (void)platform::remove_tree(path);
    return done;
  }
  return {};
}

}  // namespace torvane::media
