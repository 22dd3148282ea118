#include "reconstruction/splats/editing.h"

#include <algorithm>
#include <cmath>

namespace torvane::reconstruction {

JSON_RECORD(SphereCrop, required("center", &SphereCrop::center),
            required("radius", &SphereCrop::radius), defaulted("inverted", &SphereCrop::inverted));
JSON_RECORD(BoxCrop, required("center", &BoxCrop::center), required("size", &BoxCrop::size),
            defaulted("inverted", &BoxCrop::inverted));
JSON_TAGGED(GaussianCrop, "kind", "sphere", "box");

JSON_RECORD(GaussianEditing, nullable("crop", &GaussianEditing::crop),
            defaulted("revision", &GaussianEditing::revision),
            defaulted("sourceSplatCount", &GaussianEditing::source_splat_count),
            defaulted("deletedCount", &GaussianEditing::deleted_count),
            nullable("cleanup", &GaussianEditing::cleanup));

JSON_RECORD(GaussianEditDraft, nullable("crop", &GaussianEditDraft::crop),
            required("baseRevision", &GaussianEditDraft::base_revision));

namespace {

bool is_place(double value) { return std::isfinite(value); }
bool is_length(double value) { return value >= 1e-6 && value <= 1e12; }

bool is_usable(const SphereCrop& sphere) {
  return std::ranges::all_of(sphere.center, is_place) && is_length(sphere.radius);
}
bool is_usable(const BoxCrop& box) {
  return std::ranges::all_of(box.center, is_place) && std::ranges::all_of(box.size, is_length);
}

}  // namespace

Result<> validate_gaussian_crop(const GaussianCrop& crop) {
  if (!std::visit([](const auto& shape) { return is_usable(shape); }, crop.value))
    return fail("Gaussian 裁切区域包含无效的位置或尺寸");
  return {};
}

Result<GaussianEditing> validate_gaussian_editing(GaussianEditing editing, uint64_t splat_count) {
  if (editing.source_splat_count != 0 && editing.source_splat_count != splat_count)
    return fail("编辑状态与当前 Gaussian 文件的 Splat 数量不一致");
  if (editing.deleted_count > splat_count) return fail("编辑状态中的删除数量无效");
  if (editing.crop) TRY(validate_gaussian_crop(*editing.crop));
  editing.source_splat_count = splat_count;
  return editing;
}

}  // namespace torvane::reconstruction
