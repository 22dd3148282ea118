// A folder of one's own that no other user can look into, and that is gone with the object.
#pragma once

#include "platform/files.h"
#include "platform/random.h"
#include "platform/user_folders.h"

namespace torvane::platform {

class TemporaryFolder {
 public:
  // Made in the system's folder for temporary files, if that is possible at all.
  TemporaryFolder() {
    std::error_code error;
    const Path system = std::filesystem::temp_directory_path(error);
    path_ = (error ? Path("/tmp") : system) / ("torvane-" + random_uuid().text());
    (void)create_private_folder(path_);
  }
  ~TemporaryFolder() { (void)remove_tree(path_); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;

  const Path& path() const { return path_; }

 private:
  Path path_;
};

}  // namespace torvane::platform
