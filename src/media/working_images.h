// The three working folders that COLMAP's steps read: the prepared frames, the images that COLMAP
// sees (the same files, or pictures over black where frames are transparent) and its masks. A
// frame, its COLMAP image and its mask belong together by name.
#pragma once

#include <optional>

#include "base/cancel_token.h"
#include "media/pictures/picture_header.h"

namespace torvane::media {

constexpr std::string_view kFramePrefix = "frame_";
constexpr std::string_view kReshootPrefix = "reshoot_";  // photos that were added later

struct WorkingImages {
  Path frames;
  Path colmap_images;
  Path masks;
  // Only files whose names begin with it are looked at.
  std::string_view prefix = kFramePrefix;
  // With version 1, COLMAP images of transparent frames are flattened over black. Without a policy
  // they are the frames themselves, as older projects have them.
  std::optional<uint32_t> preparation_policy;
  // Photos are named by source_frame_name(), not counted from 1.
  bool numbered_as_in_source = false;
  // They leave the program as the user's own, who may edit them: no file is then a second name of a
  // photo.
  bool for_user = false;
};

struct VerifiedImages {
  uint64_t image_count = 0;
  uint64_t mask_count = 0;
  bool masks_expected = false;
};

// "frame_000001.jpg" for the first picture; an unsupported path when it is none by its name.
Result<std::string> prepared_frame_name(const WorkingImages& images, size_t index,
                                        const Path& source);
// "frame_0000000007.jpg" for the one with number 7 in its source, when that is kept in the name.
std::string source_frame_name(uint64_t index, std::string_view ending);
// Of the frame "frame_000001.jpg": "frame_000001.jpg.png".
Path mask_path(const Path& masks, const Path& frame);

// Fails unless the folders hold exactly this many frames, each with the right COLMAP image and,
// when masks are expected, a valid mask.
Result<VerifiedImages> check_working_images(const WorkingImages& images, uint64_t expected_count,
                                            bool masks_expected, const CancelToken& cancel = {});

// Checks the single frame of this name. Says whether a mask belongs to it.
Result<bool> verify_saved_image(const WorkingImages& images, const std::string& name,
                                bool mask_expected, const CancelToken& cancel = {});

// One frame and its COLMAP image have the same content.
Result<> verify_colmap_image_matches_prepared_frame(const Path& frame, const Path& colmap_image);
// One frame, its COLMAP image under a preparation policy, and its mask, if there is one.
Result<> verify_colmap_image_matches_frame(const Path& frame, const Path& colmap_image,
                                           const Path& mask, const CancelToken& cancel = {});

struct ExtractedFrame {
  Path frame;
  Path colmap_image;
  std::optional<Path> mask;
};

// Frames that FFmpeg has written: all there, of one size, each with the same COLMAP image and,
// where one is named, a valid mask. Gives their size.
Result<PictureSize> verify_frame_files(const std::vector<ExtractedFrame>& frames,
                                       const CancelToken& cancel = {});

// Only the policies that this version knows.
Result<> check_preparation_policy(std::optional<uint32_t> version);

}  // namespace torvane::media
