#include "media/panorama_sizes.h"

#include <limits>

#include "base/failure_name.h"
#include "media/pictures/cube_faces.h"
#include "media/pictures/picture_segments.h"
#include "presets/tier_limits.h"

namespace torvane::media {

FrameSizePlan plan_panorama_sizes(uint32_t width, Quality tier) {
  FrameSizePlan plan{.sfm_width = width, .field_of_view_degrees = kFaceFieldOfView};
  if (tier != Quality::kHigh) plan.sfm_width = panorama_feature_width(width, tier) / 4 * 4;
  plan.sfm_height = plan.sfm_width / 2;
  plan.face_size = plan.sfm_width / 4;
  return plan;
}

uint32_t panorama_feature_width(uint32_t width, Quality tier) {
  return std::min(width, presets::tier_limits(tier).panorama_width);
}

size_t panoramas_at_once(PictureSize size) {
  constexpr uint64_t kMemory = uint64_t{2} << 30, kForms = 3;
  const uint64_t bytes = std::max<uint64_t>(1, uint64_t{size.width} * size.height * 4 * kForms);
  return std::clamp<uint64_t>(kMemory / bytes, 1,
                              std::max(1u, std::thread::hardware_concurrency()));
}

Result<> check_panorama_size(PictureSize size) {
  if (uint64_t{size.width} * size.height <= kPictureMemoryLimit / 4) return {};
  return fail(FailureName::kUnusableCaptures, "Panorama image exceeds the 512 MiB decode limit");
}

Result<> check_panorama_plan(const FrameSizePlan& plan, uint64_t count) {
  constexpr uint64_t kMostImages = 715'827'883;
  __extension__ using Wide = unsigned __int128;
  const Wide pixels =
      Wide{9} * plan.sfm_width * plan.sfm_height + Wide{36} * plan.face_size * plan.face_size;
  if (plan.face_size == 0 || count >= kMostImages ||
      pixels * count > std::numeric_limits<uint64_t>::max())
    return fail(unsupported_panorama_folder_error());
  return check_panorama_size({.width = plan.sfm_width, .height = plan.sfm_height});
}

}  // namespace torvane::media
