// All that is done with a splat model, on a file of any content.
#include <cstdio>
#include <cstdlib>

#include "platform/temporary_folder.h"
#include "reconstruction/splats/cleanup.h"
#include "reconstruction/splats/edited_file.h"
#include "reconstruction/splats/identity.h"
#include "reconstruction/splats/trainer_output.h"

using namespace torvane;
using namespace torvane::reconstruction;

namespace {

void require(bool holds, const char* what) {
  if (holds) return;
  std::fprintf(stderr, "does not hold: %s\n", what);
  std::abort();
}

// The edited model has the size that it says, however it is read.
void edit(const Path& source, const Path& target, const ModelEdits& edits) {
  const auto view = ExportView::open(source, edits);
  if (!view || !view->write_new(target)) return;
  const std::string written = platform::read_file(target).value();
  (void)platform::remove_file(target);
  require(written.size() == view->size(), "size");
  require(view->read(0, ExportView::kMaximumRead).value() ==
              written.substr(0, ExportView::kMaximumRead),
          "content");
  require(parse_gaussian_ply_header(written)->vertex_count == view->splat_count(), "count");
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const platform::TemporaryFolder folder;
  static const Path source = folder.path() / "source.ply", target = folder.path() / "target.ply";
  (void)platform::remove_file(source);
  (void)platform::write_new_file(source, {reinterpret_cast<const char*>(data), size});

  const auto checked = check_brush_output_ply(source);
  const auto identity = compute_gaussian_identity(source);
  if (checked && identity)
    require(checked->splat_count == identity->identity.splat_count, "one count");
  edit(source, target, {});
  edit(source, target,
       {.transform = {.position = {1, 2, 3}, .rotation = {10, 20, 30}, .scale = 2},
        .crop = GaussianCrop{SphereCrop{.radius = 3, .inverted = true}}});
  (void)run_background_cleanup(source, CleanupStrength::kStrong);
  return 0;
}
