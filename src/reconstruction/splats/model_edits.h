// All that a user can change in a model, together.
#pragma once

#include <optional>
#include <string>

#include "reconstruction/splats/editing.h"
#include "reconstruction/splats/transform.h"

namespace torvane::reconstruction {

struct ModelEdits {
  GaussianTransform transform;
  std::optional<GaussianCrop> crop;
  std::optional<std::string> deleted;  // see deletion_bitmap.h
};

// The saved edits of a project, with the bitmap that belongs to them. Fails when they were not made
// for the model.
Result<ModelEdits> read_model_edits(const Path& project, const GaussianTransform& transform,
                                    const GaussianEditing& editing, const Path& model);

}  // namespace torvane::reconstruction
