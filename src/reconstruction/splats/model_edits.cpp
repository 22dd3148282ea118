#include "reconstruction/splats/model_edits.h"

#include "reconstruction/splats/deletion_bitmap.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::reconstruction {

Result<ModelEdits> read_model_edits(const Path& project, const GaussianTransform& transform,
                                    const GaussianEditing& editing, const Path& model) {
  const uint64_t splat_count = TRY(check_brush_output_ply(model)).splat_count;
  const GaussianEditing bound = TRY(validate_gaussian_editing(editing, splat_count));
  ModelEdits edits{.transform = transform, .crop = bound.crop};
  if (bound.deleted_count > 0) edits.deleted = TRY(read_deletion_bitmap(project, bound));
  return edits;
}

}  // namespace torvane::reconstruction
