#include "reconstruction/splats/cleanup.h"

#include <cmath>
#include <numeric>

#include "base/threads.h"
#include "reconstruction/splats/deletion_bitmap.h"
#include "reconstruction/splats/splat_file.h"
#include "reconstruction/splats/voxel_grid.h"

namespace torvane::reconstruction {
namespace {

struct CleanupLevel {
  float minimum_opacity;
  float maximum_scale_ratio;  // to the median
  float dense_voxel_factor;   // of the median mass of a voxel
  float component_factor;     // of the largest component's mass
};
constexpr CleanupLevel kLevels[] = {
    {0.02, 40, 0.15, 0.05}, {0.05, 20, 0.35, 0.15}, {0.1, 10, 0.6, 0.4}};

constexpr size_t kFewestForVoxels = 64;

constexpr float CleanupSample::*kAxes[] = {&CleanupSample::x, &CleanupSample::y, &CleanupSample::z};

// Calls step(i) for each splat. A large model takes a while, so a cancel is heard on the way.
Result<> for_each_splat(size_t count, const CancelToken& cancel, const auto& step) {
  constexpr size_t kBetweenChecks = 1 << 16;
  for (size_t i = 0; i < count;) {
    TRY(cancel.check());
    for (const size_t end = std::min(count, i + kBetweenChecks); i < end; ++i) step(i);
  }
  return {};
}

// The element that would have this rank if the values were sorted; they change places.
template <class T>
T ranked(std::vector<T>& values, size_t rank) {
  std::ranges::nth_element(values, values.begin() + rank);
  return values[rank];
}

// Positions of the samples, those of one region after each other.
Result<std::vector<uint32_t>> spatial_order(std::span<const CleanupSample> samples,
                                            const CancelToken& cancel) {
  constexpr size_t kRegions = 32;  // along each axis
  std::array<float, 3> low{}, size{};
  for (size_t axis = 0; axis < 3; ++axis) {
    std::vector<float> some;
    for (size_t i = 0; i < samples.size(); i += samples.size() / 10000 + 1)
      if (std::isfinite(samples[i].*kAxes[axis])) some.push_back(samples[i].*kAxes[axis]);
    if (some.empty()) continue;
    low[axis] = ranked(some, some.size() / 50);
    size[axis] = (ranked(some, some.size() - 1 - some.size() / 50) - low[axis]) / kRegions;
  }
  const auto region_of = [&](const CleanupSample& sample) {
    size_t region = 0;
    for (size_t axis = 0; axis < 3; ++axis) {
      const float place = (sample.*kAxes[axis] - low[axis]) / size[axis];
      region = region * kRegions +
               static_cast<size_t>(place > 0 ? std::min<float>(place, kRegions - 1) : 0);
    }
    return region;
  };

  std::vector<uint32_t> next(kRegions * kRegions * kRegions + 1);
  TRY(for_each_splat(samples.size(), cancel, [&](size_t i) { ++next[region_of(samples[i]) + 1]; }));
  std::partial_sum(next.begin(), next.end(), next.begin());
  std::vector<uint32_t> order(samples.size());
  TRY(for_each_splat(samples.size(), cancel,
                     [&](size_t i) { order[next[region_of(samples[i])]++] = i; }));
  return order;
}

class CleanupPass {
 public:
  CleanupPass(std::span<const CleanupSample> samples, const CleanupLevel& level,
              const CancelToken& cancel)
      : samples_(samples), level_(level), cancel_(cancel), kept_(samples.size()) {}

  // For each splat whether it stays.
  Result<std::vector<uint8_t>> run() {
    TRY(remove_faint());
    TRY(remove_huge());
    TRY(remove_detached());
    return std::move(kept_);
  }

 private:
  Result<> for_each(const auto& step) const {
    return for_each_splat(samples_.size(), cancel_, step);
  }

  Result<> remove_faint() {
    return for_each([&](size_t i) {
      const auto& [x, y, z, opacity, scale] = samples_[i];
      const bool finite = std::isfinite(x) && std::isfinite(y) && std::isfinite(z) &&
                          std::isfinite(opacity) && std::isfinite(scale);
      kept_[i] = finite && opacity >= level_.minimum_opacity;
    });
  }

  Result<> remove_huge() {
    std::vector<float> scales = TRY(of_kept(&CleanupSample::scale));
    if (scales.empty()) return {};
    const float median = ranked(scales, scales.size() / 2);
    if (median <= 0) return {};
    return for_each([&](size_t i) {
      if (samples_[i].scale > median * level_.maximum_scale_ratio) kept_[i] = false;
    });
  }

  // Splats that are neither in a large connected body nor beside one.
  Result<> remove_detached() {
    std::array<float, 3> low;
    float extent = 0;
    for (size_t axis = 0; axis < 3; ++axis) {
      std::vector<float> places = TRY(of_kept(kAxes[axis]));
      if (places.size() < kFewestForVoxels) return {};
      const float last = places.size() - 1;
      low[axis] = ranked(places, std::lround(last * 0.01f));
      extent = std::max(extent, ranked(places, std::lround(last * 0.99f)) - low[axis]);
    }
    if (extent <= 0) return {};

    const size_t kept_count = std::ranges::count(kept_, true);
    const float cells = std::clamp(0.75f * std::cbrt(float(kept_count)), 16.0f, 128.0f);
    TRY(fill_voxels(low, extent / cells));
    const std::vector<bool> significant = TRY(find_significant());
    if (significant.empty()) return {};
    TRY(cancel_.check());
    std::vector<bool> near = significant;
    grid_.for_each_touching_pair([&](uint32_t a, uint32_t b) {
      if (significant[a]) near[b] = true;
      if (significant[b]) near[a] = true;
    });
    return for_each([&](size_t i) {
      if (kept_[i]) kept_[i] = near[voxel_of_[i]];
    });
  }

  Result<> fill_voxels(const std::array<float, 3>& low, float size) {
    const auto voxel_at = [&](const CleanupSample& sample) -> Voxel {
      return {to_cell((sample.x - low[0]) / size), to_cell((sample.y - low[1]) / size),
              to_cell((sample.z - low[2]) / size)};
    };
    TRY(for_each([&](size_t i) {
      if (kept_[i]) grid_.mark(voxel_at(samples_[i]));
    }));
    masses_.resize(grid_.number_voxels());
    voxel_of_.resize(samples_.size());
    return for_each([&](size_t i) {
      if (!kept_[i]) return;
      voxel_of_[i] = grid_.number_of(voxel_at(samples_[i]));
      masses_[voxel_of_[i]] += samples_[i].opacity;
    });
  }

  static int32_t to_cell(float place) {
    constexpr float kLimit = 0x1p31;
    if (std::isnan(place)) return 0;
    if (place >= kLimit) return INT32_MAX;
    if (place < -kLimit) return INT32_MIN;
    return std::floor(place);
  }

  // For each voxel whether it belongs to a dense component that is large enough; empty when there
  // is none at all.
  Result<std::vector<bool>> find_significant() const {
    std::vector<double> sorted = masses_;
    const double dense = ranked(sorted, sorted.size() / 2) * level_.dense_voxel_factor;

    // Each voxel leads to an earlier one of its component, the first one to itself.
    std::vector<uint32_t> earlier(masses_.size());
    std::iota(earlier.begin(), earlier.end(), 0);
    const auto first_of = [&](uint32_t voxel) {
      while (earlier[voxel] != voxel) voxel = earlier[voxel] = earlier[earlier[voxel]];
      return voxel;
    };
    grid_.for_each_touching_pair([&](uint32_t a, uint32_t b) {
      if (masses_[a] < dense || masses_[b] < dense) return;
      const auto [low, high] = std::minmax({first_of(a), first_of(b)});
      earlier[high] = low;
    });
    TRY(cancel_.check());

    std::vector<double> component_masses(masses_.size());
    for (uint32_t voxel = 0; voxel < masses_.size(); ++voxel)
      if (masses_[voxel] >= dense) component_masses[first_of(voxel)] += masses_[voxel];
    const double largest = *std::ranges::max_element(component_masses);
    if (largest <= 0) return std::vector<bool>();
    std::vector<bool> significant(masses_.size());
    for (uint32_t voxel = 0; voxel < masses_.size(); ++voxel)
      significant[voxel] = masses_[voxel] >= dense &&
                           component_masses[first_of(voxel)] >= largest * level_.component_factor;
    return significant;
  }

  Result<std::vector<float>> of_kept(float CleanupSample::*member) const {
    std::vector<float> values;
    values.reserve(samples_.size());
    TRY(for_each([&](size_t i) {
      if (kept_[i]) values.push_back(samples_[i].*member);
    }));
    return values;
  }

  const std::span<const CleanupSample> samples_;
  const CleanupLevel& level_;
  const CancelToken& cancel_;
  std::vector<uint8_t> kept_;
  std::vector<uint32_t> voxel_of_;  // for each kept splat
  VoxelGrid grid_;
  std::vector<double> masses_;  // for each voxel the opacity in it
};

}  // namespace

Result<std::vector<CleanupSample>> read_cleanup_samples(const Path& model,
                                                        const CancelToken& cancel) {
  const SplatFile file = TRY(SplatFile::open(model));
  const GaussianPlyHeader& header = file.header();
  if (header.vertex_count > UINT32_MAX)
    return fail(unsupported_ply_error("vertex 数量超过背景清理的上限"));
  const auto place = header.offsets({"x", "y", "z"});
  const auto [opacity] = header.offsets({"opacity"});
  const auto scale = header.offsets({"scale_0", "scale_1", "scale_2"});

  std::vector<CleanupSample> samples(header.vertex_count);
  TRY(file.stream_records(cancel, [&](uint64_t first, std::string_view records) -> Result<> {
    for (size_t i = 0; i * header.stride < records.size(); ++i) {
      const char* record = records.data() + i * header.stride;
      const float longest =
          std::fmax(std::fmax(float_at(record + scale[0]), float_at(record + scale[1])),
                    float_at(record + scale[2]));
      samples[first + i] = {.x = float_at(record + place[0]),
                            .y = float_at(record + place[1]),
                            .z = float_at(record + place[2]),
                            .opacity = 1 / (1 + std::exp(-float_at(record + opacity))),
                            .scale = std::exp(longest)};
    }
    return {};
  }));
  return samples;
}

Result<CleanupMask> clean_up_gaussian_background(std::vector<CleanupSample> samples,
                                                 CleanupStrength strength,
                                                 const CancelToken& cancel) {
  // The passes look around each splat, which is several times as fast when they come in this order.
  const std::vector<uint32_t> order = TRY(spatial_order(samples, cancel));
  std::vector<CleanupSample> ordered;
  ordered.reserve(samples.size());
  TRY(for_each_splat(order.size(), cancel,
                     [&](size_t i) { ordered.push_back(samples[order[i]]); }));
  samples = {};

  std::vector<std::vector<uint8_t>> passes(static_cast<size_t>(strength) + 1);
  TRY(parallel_for(passes.size(), cancel, [&](size_t level) -> Result<> {
    passes[level] = TRY(CleanupPass(ordered, kLevels[level], cancel).run());
    return {};
  }));

  CleanupMask all{.bitmap = std::string(deletion_bitmap_size(ordered.size()), '\0'),
                  .splat_count = ordered.size()};
  TRY(for_each_splat(order.size(), cancel, [&](size_t i) {
    const bool deleted = std::ranges::any_of(passes, [&](const auto& kept) { return !kept[i]; });
    if (!deleted) return;
    all.bitmap[order[i] / 8] |= 1 << order[i] % 8;
    ++all.deleted_count;
  }));
  return all;
}

Result<CleanupMask> run_background_cleanup(const Path& model, CleanupStrength strength,
                                           const CancelToken& cancel) {
  return clean_up_gaussian_background(TRY(read_cleanup_samples(model, cancel)), strength, cancel);
}

}  // namespace torvane::reconstruction
