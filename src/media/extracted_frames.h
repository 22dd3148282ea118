// The folders that ffmpeg's frames go to, and the proof that they are complete.
#pragma once

#include "media/working_images.h"

namespace torvane::media {

// Frames of two extractions must never mix: fails when one of the folders holds a picture. A
// missing folder is fine.
Result<> ensure_output_dirs_free_of_images(const std::vector<Path>& folders);

// The regular files with this extension (".png", in any case of letters), in the order of their
// names.
Result<std::vector<Path>> list_files_with_extension(const Path& folder, std::string_view extension);

// Gives every frame its second name in COLMAP's folder, replacing what has that name.
Result<> link_or_copy_images(const Path& frames, const Path& colmap_images,
                             const CancelToken& cancel = {});

struct ExtractedFrames {
  uint64_t count = 0;
  PictureSize size;
  bool masks = false;  // one for each frame
};

// Every frame has its COLMAP image and, with alpha, its mask, none is empty, and all are of one
// size.
Result<ExtractedFrames> verify_extracted_frames(const WorkingImages& images, bool alpha,
                                                const CancelToken& cancel = {});

}  // namespace torvane::media
