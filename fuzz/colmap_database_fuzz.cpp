// COLMAP's database as somebody else's program has left it.
#include "platform/temporary_folder.h"
#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/database_fingerprint.h"

using namespace torvane;
using namespace torvane::reconstruction;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const platform::TemporaryFolder folder;
  static const Path path = folder.path() / "database.db";
  static const ColmapSparseModel model = {
      .cameras = {{1, ColmapCameraModel::kPinhole, 640, 480, {500, 500, 320, 240}}},
      .images = {{.image_id = 1, .camera_id = 1, .name = "a.jpg", .observations = {{1, 2}}}}};
  (void)platform::remove_file(path);
  (void)platform::write_new_file(path, {reinterpret_cast<const char*>(data), size});

  (void)fingerprint_colmap_database_stable(path);
  // Also without the check of the whole file that comes first elsewhere.
  if (const auto database = ColmapDatabase::open_immutable(path))
    (void)check_sparse_model_against_database(*database, model, DatabaseUse::kMoreImages);
  return 0;
}
