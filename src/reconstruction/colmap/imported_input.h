// A reconstruction that COLMAP has already made, to be trained from as it is.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/cancel_token.h"
#include "base/paths.h"
#include "base/result.h"
#include "json/type.h"

namespace torvane::reconstruction {

struct ColmapInput {
  Path model;   // folder
  Path images;  // folder
  std::optional<Path> database;
  std::optional<std::string> identity;  // of an earlier validation

  bool operator==(const ColmapInput&) const = default;
  static const json::Type& json();
};

struct ValidatedColmapInput {
  std::string identity;                  // stays the same while no file changes
  std::vector<std::string> image_names;  // all that are registered, in the model's order
  uint64_t points3d = 0;
  uint64_t camera_count = 0;
  bool uses_equirectangular = false;
  // The given database can serve a later reshoot. False without one.
  bool database_fits = false;

  bool operator==(const ValidatedColmapInput&) const = default;
};

// Proves that the model is complete and sound, that the trainer can use its cameras, and that every
// picture is there in its camera's size. Fails as load_validated_sparse_model() does, or with
// "INPUT_CHANGED" when files change meanwhile or differ from what the input's identity stands for.
//
// An answer is remembered while the files keep their sizes and times. One validation runs at a
// time.
Result<ValidatedColmapInput> validate_reusable_colmap_input(const ColmapInput& input,
                                                            const CancelToken& cancel = {});

}  // namespace torvane::reconstruction
