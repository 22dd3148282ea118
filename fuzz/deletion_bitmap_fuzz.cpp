// The saved bitmap of a model with nine splats, two of them deleted, as a damaged disk gives it.
#include <cstdlib>

#include "platform/temporary_folder.h"
#include "reconstruction/splats/deletion_bitmap.h"

using namespace torvane;
using namespace torvane::reconstruction;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const platform::TemporaryFolder project;
  static const GaussianEditing editing = {
      .revision = 5, .source_splat_count = 9, .deleted_count = 2};
  static const Path path = deletion_bitmap_path(project.path(), editing.revision);
  static const bool made = platform::create_folders(path.parent_path()).has_value();
  if (!made) std::abort();
  const std::string_view content(reinterpret_cast<const char*>(data), size);
  (void)platform::remove_file(path);
  (void)platform::write_new_file(path, content);

  // What is accepted is what would be written.
  const auto bitmap = read_deletion_bitmap(project.path(), editing);
  if (bitmap && (!write_deletion_bitmap(project.path(), 5, 9, *bitmap) ||
                 platform::read_file(path) != content))
    std::abort();
  return 0;
}
