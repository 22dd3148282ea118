// Working images in the making. They are made in a hidden folder and move to where they are wanted
// once all are there, so that what stands there is never half a result.
#pragma once

#include "media/working_images.h"

namespace torvane::media {

enum class OldImages { kRefuse, kReplace };

class UnfinishedImages {
 public:
  // Beside the target's COLMAP images. Target folders that already hold pictures are refused, or
  // replaced whole when the new ones are installed.
  static Result<UnfinishedImages> make(WorkingImages target, OldImages old = OldImages::kRefuse);
  UnfinishedImages(UnfinishedImages&& other) noexcept;
  ~UnfinishedImages();  // with whatever is left in it

  const Path& root() const { return root_; }
  Path parent() const { return root_.parent_path(); }
  // Where the target's images are made. These folders don't exist yet.
  const WorkingImages& images() const { return images_; }

  // The frames come last: as long as they are not all there, no check takes the folders for
  // complete. After a failure nothing is left of them.
  Result<> install() const;

 private:
  UnfinishedImages(Path root, const WorkingImages& target, OldImages old);

  Path root_;
  OldImages old_;
  WorkingImages images_, target_;
};

}  // namespace torvane::media
