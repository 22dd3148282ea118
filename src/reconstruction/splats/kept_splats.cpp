#include "reconstruction/splats/kept_splats.h"

#include <bit>

namespace torvane::reconstruction {
namespace {

constexpr uint64_t kWord = 64;

bool is_inside(const SphereCrop& sphere, const Point& point) {
  double squared = 0;
  for (size_t axis = 0; axis < 3; ++axis)
    squared += (point[axis] - sphere.center[axis]) * (point[axis] - sphere.center[axis]);
  return squared <= sphere.radius * sphere.radius;
}

bool is_inside(const BoxCrop& box, const Point& point) {
  for (size_t axis = 0; axis < 3; ++axis)
    if (!(std::abs(point[axis] - box.center[axis]) <= box.size[axis] * 0.5)) return false;
  return true;
}

// Whether the splat of this record lies somewhere, and is left by the crop once it has been placed.
bool survives(const GaussianTransformPlan& plan, const std::optional<GaussianCrop>& crop,
              const char* record) {
  const Point placed = plan.place(record);
  if (!std::isfinite(placed[0] + placed[1] + placed[2])) return false;
  if (!crop) return true;
  const Point in_viewer = {-placed[0], -placed[1], placed[2]};
  return std::visit(
      [&](const auto& shape) { return is_inside(shape, in_viewer) != shape.inverted; },
      crop->value);
}

}  // namespace

KeptSplats::KeptSplats(uint64_t splat_count)
    : words_((splat_count + kWord - 1) / kWord, ~uint64_t{0}), before_(words_.size() + 1) {
  if (splat_count % kWord != 0) words_.back() >>= kWord - splat_count % kWord;
}

void KeptSplats::count_words() {
  for (size_t i = 0; i < words_.size(); ++i) before_[i + 1] = before_[i] + std::popcount(words_[i]);
}

Result<KeptSplats> KeptSplats::find(const SplatFile& model, const GaussianTransformPlan& plan,
                                    const std::optional<GaussianCrop>& crop,
                                    std::optional<std::string_view> deleted,
                                    const CancelToken& cancel, const SplatProgress& progress) try {
  const uint64_t total = model.header().vertex_count;
  const size_t stride = model.header().stride;
  KeptSplats kept(total);
  if (deleted)
    for (size_t i = 0; i < deleted->size(); ++i)
      kept.words_[i / 8] &= ~(uint64_t{static_cast<uint8_t>((*deleted)[i])} << (i % 8 * 8));

  TRY(model.stream_records(
      cancel,
      [&](uint64_t first, std::string_view records) -> Result<> {
        for (size_t i = 0; i * stride < records.size(); ++i)
          if (!survives(plan, crop, records.data() + i * stride))
            kept.words_[(first + i) / kWord] &= ~(uint64_t{1} << ((first + i) % kWord));
        return {};
      },
      [&](uint64_t first, std::string_view records) -> Result<> {
        if (progress) progress(first + records.size() / stride, total);
        return {};
      }));
  kept.count_words();
  return kept;
} catch (const std::bad_alloc&) {
  return fail("无法分配导出索引，请选择标准 PLY");
}

KeptSplats::Run KeptSplats::run_from(uint64_t kept_index, uint64_t limit) const {
  size_t word = std::ranges::upper_bound(before_, kept_index) - before_.begin() - 1;
  uint64_t bits = words_[word];
  for (uint64_t i = before_[word]; i < kept_index; ++i) bits &= bits - 1;
  Run run{.first = word * kWord + std::countr_zero(bits), .count = 0};

  uint64_t at = run.first % kWord;
  do {
    const uint64_t length = std::countr_one(words_[word] >> at);
    run.count += length;
    if (at + length < kWord) break;
    at = 0;
  } while (run.count < limit && ++word < words_.size());
  run.count = std::min(run.count, limit);
  return run;
}

}  // namespace torvane::reconstruction
