// What the numbers of a picture mean as colours. Phones write Display P3 and some cameras Adobe
// RGB, but the trainer, and whoever looks at a model, takes all numbers for those of sRGB.
#pragma once

#include <memory>
#include <optional>

#include "media/pictures/picture.h"

namespace torvane::media {

class ColourProfile {
 public:
  // Nothing where the file's colours are those of sRGB or look the same. A file without a profile,
  // or with one that can't be read, counts so, too.
  static std::optional<ColourProfile> of(const Path& file);

  // The same colours in numbers of sRGB; one that it doesn't have becomes the nearest that it has.
  // Grey pictures stay as they are.
  void convert_to_srgb(Picture& picture) const;

 private:
  explicit ColourProfile(std::shared_ptr<void> profile) : profile_(std::move(profile)) {}

  std::shared_ptr<void> profile_;
};

// The picture once more, with numbers of sRGB and what its EXIF says about the camera. The format
// stays, and so does the picture.
Result<> write_in_srgb(const Path& picture, const std::optional<ColourProfile>& profile,
                       const Path& destination);

}  // namespace torvane::media
