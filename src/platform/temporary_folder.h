// A folder of one's own that is gone with the object.
#pragma once

#include "platform/files.h"
#include "platform/random.h"

namespace torvane::platform {

class TemporaryFolder {
 public:
  // Made in the system's folder for temporary files, if that is possible at all.
  TemporaryFolder() {
    std::error_code error;
    const Path system = std::filesystem::temp_directory_path(error);
    path_ = (error ? Path("/tmp") : system) / ("torvane-" + random_uuid().text());
    std::filesystem::create_directory(path_, error);
  }
  ~TemporaryFolder() { (void)remove_tree(path_); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const Path& path() const { return path_; }

 private:
  Path path_;
};

}  // namespace torvane::platform
