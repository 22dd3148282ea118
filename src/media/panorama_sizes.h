// In which sizes full 360° x 180° panoramas are worked on.
#pragma once

#include "base/enumerations.h"
#include "base/result.h"
#include "media/photos/panorama_records.h"
#include "media/pictures/picture_header.h"

namespace torvane::media {

// The sizes alone, of frames and faces, for panoramas of this width. The tier `high` keeps all of
// it.
FrameSizePlan plan_panorama_sizes(uint32_t width, Quality tier);

// COLMAP looks for features in at most this width, whatever the panoramas have.
uint32_t panorama_feature_width(uint32_t width, Quality tier);

// How many of this size may be in memory, each in several forms.
size_t panoramas_at_once(PictureSize size);

// Fails for panoramas that are too large to be held in memory.
Result<> check_panorama_size(PictureSize size);
// Checks a whole plan. Every panorama becomes six faces later, whose number and pixels must
// still be countable.
Result<> check_panorama_plan(const FrameSizePlan& plan, uint64_t count);

}  // namespace torvane::media
