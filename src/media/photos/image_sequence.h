// Photos that together are one input: are they fit to be used, and what are they?
#pragma once

#include "media/image_sequence_info.h"
#include "media/pictures/image_projection.h"
#include "media/projection_detection.h"

namespace torvane::media {

struct ImageSequence {
  std::vector<ImageProjectionInfo> images;  // in the order in which they are numbered
  ImageSequenceInfo info;
  ProjectionDetection projection;
  std::vector<Path> left_out;  // of a folder: copies that were broken off
};

enum class SequenceSizes {
  kSame,  // COLMAP drops photos of another stored size when all are of one camera
  kAny,
};

// Copies that were broken off are left out where many other pictures remain. Otherwise all stay,
// for the functions below to refuse them by name.
struct UsableImages {
  std::vector<Path> images, left_out;
};
Result<UsableImages> leave_out_broken_copies(const std::vector<Path>& images,
                                             const CancelToken& cancel = {});

std::string broken_copies_warning(const std::vector<Path>& left_out);

// Whether so few pictures are broken that it is an accident, and many others remain.
bool can_be_left_out(size_t broken, size_t all);

// For a photo that can't be of the same camera as others of the expected size.
Error different_size_error(const ImageProjectionInfo& photo, PictureSize expected);

// Reads the headers only. Fewer than two images are refused.
Result<ImageSequence> inspect_image_sequence(const std::vector<Path>& images, SequenceSizes sizes,
                                             const CancelToken& cancel = {},
                                             const HeaderProgress& progress = {});

// Inspects the pictures directly in a folder, without broken copies among many, and with the
// folder's identity as that of the projection. Fails with material_changed_error() when the folder
// changes meanwhile.
Result<ImageSequence> analyze_image_folder(const Path& folder, SequenceSizes sizes,
                                           const CancelToken& cancel = {});

}  // namespace torvane::media
