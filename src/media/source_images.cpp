#include "media/source_images.h"

#include "media/accepted_files.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

// Missing folders hold nothing.
Result<std::vector<std::string>> names_in(const Path& folder) {
  if (!platform::path_exists(folder)) return {};
  return platform::list_folder(folder);
}

Result<> remove_with_prefix(const Path& folder, std::string_view prefix) {
  for (const std::string& name : TRY(names_in(folder)))
    if (name.starts_with(prefix)) TRY(platform::remove_file(folder / name));
  return {};
}

}  // namespace

Result<WorkingImages> begin_source_images(const Path& folder) {
  TRY(platform::remove_tree(folder));
  TRY(platform::create_folders(folder));
  return WorkingImages{.frames = folder / "frames",
                       .colmap_images = folder / "colmap_frames",
                       .masks = folder / "masks",
                       .numbered_as_in_source = true};
}

Result<std::vector<std::string>> share_source_images(const WorkingImages& source,
                                                     const WorkingImages& shared,
                                                     const CancelToken& cancel) {
  const std::string prefix(shared.prefix);
  std::vector<std::string> names;
  for (const Path& frame : TRY(read_dir_sorted(source.frames)))
    names.push_back(prefix + frame.filename().native());

  // The frames go first and come last: without them nothing takes the other folders for complete.
  for (const Path* folder : {&shared.frames, &shared.colmap_images, &shared.masks})
    TRY(remove_with_prefix(*folder, prefix));
  for (const auto folder :
       {&WorkingImages::masks, &WorkingImages::colmap_images, &WorkingImages::frames}) {
    const std::vector<std::string> files = TRY(names_in(source.*folder));
    if (files.empty()) continue;
    TRY(platform::create_folders(shared.*folder));
    for (const std::string& name : files) {
      TRY(cancel.check());
      TRY(platform::rename_replacing(source.*folder / name, shared.*folder / (prefix + name)));
    }
  }
  for (const Path* folder : {&source.frames, &source.colmap_images, &source.masks})
    TRY(platform::remove_tree(*folder));
  return names;
}

}  // namespace torvane::media
