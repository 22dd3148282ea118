#include "reconstruction/mapping/camera_groups.h"

#include "base/failure_name.h"
#include "media/photos/image_sequence.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::reconstruction {
namespace {

using media::PictureSize;

Result<std::vector<media::ImageProjectionInfo>> read_headers(const Path& folder,
                                                             const std::vector<std::string>& names,
                                                             const CancelToken& cancel) {
  std::vector<Path> paths;
  for (const std::string& name : names) paths.push_back(TRY(resolve_contained_file(folder, name)));
  return media::scan_image_headers_parallel(paths, cancel);
}

bool fits(PictureSize size, PictureSize first, uint32_t policy) {
  return size == first ||
         (policy == 2 && size == PictureSize{.width = first.height, .height = first.width});
}

}  // namespace

Result<CameraGroups> group_photos_by_camera(const Path& folder,
                                            const std::vector<std::string>& names,
                                            std::optional<uint32_t> policy,
                                            const CancelToken& cancel) {
  CameraGroups groups;
  if (!policy) {
    for (const std::string& name : names) groups.push_back({name});
    return groups;
  }
  if (*policy != 1 && *policy != 2)
    return fail(fmt::format("Unsupported camera grouping policy version: {}", *policy));
  if (names.empty())
    return fail(FailureName::kTooFewPictures,
                "图片序列文件夹中至少需要 2 张 JPG、JPEG 或 PNG 图片");

  const auto photos = TRY(read_headers(folder, names, cancel));
  const PictureSize first = photos.front().stored_size;
  std::map<std::pair<uint32_t, uint32_t>, std::vector<std::string>> by_size;
  for (size_t i = 0; i < photos.size(); ++i) {
    const PictureSize size = photos[i].stored_size;
    if (!fits(size, first, *policy)) return fail(media::different_size_error(photos[i], first));
    by_size[{size.width, size.height}].push_back(names[i]);
  }
  for (auto& [size, group] : by_size) groups.push_back(std::move(group));
  return groups;
}

Result<std::optional<uint32_t>> find_reusable_camera(const Path& base_model,
                                                     const Path& base_database, const Path& folder,
                                                     const std::vector<std::string>& names,
                                                     const CancelToken& cancel) {
  const auto cameras = TRY(read_colmap_cameras(base_model));
  const ColmapDatabase database = TRY(ColmapDatabase::open_immutable(base_database));
  ColmapRows count = TRY(database.query("SELECT COUNT(*) FROM cameras"));
  TRY(count.next());
  if (cameras.size() != 1 || TRY(count.number<uint64_t>(0)) != 1 || cameras[0].is_equirectangular())
    return std::nullopt;
  const auto pictures = TRY(read_headers(folder, names, cancel));
  const bool all_fit =
      std::ranges::all_of(pictures, [&](const media::ImageProjectionInfo& picture) {
        return picture.exif_orientation == 1 && picture.stored_size.width == cameras[0].width &&
               picture.stored_size.height == cameras[0].height;
      });
  return all_fit ? std::optional(cameras[0].camera_id) : std::nullopt;
}

}  // namespace torvane::reconstruction
