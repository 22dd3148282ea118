// What the user has changed in a finished model without touching its file: a crop, deleted splats
// (their bitmap has a file of its own, deletion_bitmap.h) and a revision that counts the saves.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <variant>

#include "base/enumerations.h"
#include "base/result.h"
#include "json/record.h"

namespace torvane::reconstruction {

struct SphereCrop {
  std::array<double, 3> center{};
  double radius = 0;
  bool inverted = false;

  bool operator==(const SphereCrop&) const = default;
  static const json::Type& json();
};

struct BoxCrop {
  std::array<double, 3> center{};
  std::array<double, 3> size{};  // whole edges
  bool inverted = false;

  bool operator==(const BoxCrop&) const = default;
  static const json::Type& json();
};

// What lies inside is kept, or, inverted, what lies outside. Measured where the viewer shows the
// placed model.
struct GaussianCrop {
  std::variant<SphereCrop, BoxCrop> value;

  bool operator==(const GaussianCrop&) const = default;
  static const json::Type& json();
};

struct GaussianEditing {
  std::optional<GaussianCrop> crop;
  uint64_t revision = 0;            // 0: nothing saved yet
  uint64_t source_splat_count = 0;  // 0: not yet bound to a model
  uint64_t deleted_count = 0;
  std::optional<CleanupStrength> cleanup;

  bool operator==(const GaussianEditing&) const = default;
  static const json::Type& json();
};

// What the desktop pages send to begin a save.
struct GaussianEditDraft {
  std::optional<GaussianCrop> crop;
  uint64_t base_revision = 0;

  static const json::Type& json();
};

Result<> validate_gaussian_crop(const GaussianCrop& crop);

// The same edits bound to a model of this many splats, or the reason why they don't belong to it.
Result<GaussianEditing> validate_gaussian_editing(GaussianEditing editing, uint64_t splat_count);

}  // namespace torvane::reconstruction
