// A folder that somebody moves away while a run works in it must not begin again in its old place,
// or there would be two.
#pragma once

#include "base/paths.h"

namespace torvane::platform {

// As long as it lives, create_folders() doesn't make this folder, nor anything in it once it is
// gone.
class NeverAnew {
 public:
  explicit NeverAnew(Path folder);
  ~NeverAnew();
  NeverAnew(const NeverAnew&) = delete;
  NeverAnew& operator=(const NeverAnew&) = delete;

  static bool holds_for(const Path& folder);

 private:
  const Path folder_;
};

}  // namespace torvane::platform
