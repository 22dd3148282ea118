#include "trainer/renderer.h"

#include <algorithm>
#include <bit>

#include "trainer/workers.h"

namespace trainer {
namespace {

constexpr int kTileWidth = kLanes, kTileHeight = Image::kRowMultiple;
constexpr size_t kChunk = 2048;
constexpr float kDark = 1e-3f;  // light that is left where nothing behind matters any more
constexpr size_t kDarkInterval = 16;

using Column = Lanes[kTileHeight];

// The splat's alpha along a row of a tile, in steps that share what stays the same.
struct AlphaOfRows {
  Lanes dx, constant, linear, square;

  INLINE AlphaOfRows(const Footprint& f, int x) {
    constexpr Lanes kCentres = {0.5f, 1.5f, 2.5f, 3.5f, 4.5f, 5.5f, 6.5f, 7.5f};
    dx = kCentres + (float(x) - f.x);
    constant = f.xx * dx * dx + f.peak;
    linear = f.xy * dx;
    square = Lanes{} + f.yy;
  }
  INLINE Lanes operator()(float dy) const {
    const Lanes alpha = power_of_two(constant + dy * (linear + dy * square));
    return alpha >= kLeastAlpha ? alpha : Lanes{};
  }
};

// Which pixels a splat reaches along one axis, in a band of pixels across it.
class Reach {
 public:
  // Its centre and the coefficients of its exponent, those of the axis last.
  Reach(const Footprint& f, float centre_across, float across, float centre, float along)
      : centre_across_(centre_across), centre_(centre) {
    const float flatness = 1 - f.xy * f.xy / (4 * across * along);
    // A little more, because alpha is rounded: the more, the longer and thinner the splat is.
    const float fall = (f.peak - std::log2(kLeastAlpha)) * (1 + 4e-6f / flatness) + 1e-3f;
    slope_ = -f.xy / (2 * along);
    square_ = -fall / along;
    narrowing_ = across / along * flatness;
    end_at_ = -f.xy / (2 * across) * std::sqrt(square_ / flatness);
  }

  // Of these pixels. What is no number leaves all of them.
  Range within(Range pixels, Range band) const {
    const float low = float(band.first) + 0.5f - centre_across_;
    const float high = float(band.last) + 0.5f - centre_across_;
    const float begin_at = std::clamp(-end_at_, low, high);
    const float end_at = std::clamp(end_at_, low, high);
    const float begin = std::ceil(centre_ + slope_ * begin_at - half(begin_at) - 0.5f);
    const float end = std::floor(centre_ + slope_ * end_at + half(end_at) - 0.5f);
    const float first = float(pixels.first), last = float(pixels.last);
    return {int16_t(std::min(std::max(first, begin), last + 1)),
            int16_t(std::max(std::min(last, end), first - 1))};
  }

 private:
  float half(float at) const { return std::sqrt(std::max(square_ - narrowing_ * at * at, 0.f)); }

  float centre_across_, centre_;
  float slope_, square_, narrowing_;
  float end_at_;  // across, where it reaches farthest
};

INLINE bool is_dark(const Column& light) {
  Bits any{};
  for (const Lanes& l : light) any |= l > kDark;
  int32_t result = 0;
  for (int i = 0; i < kLanes; ++i) result |= any[i];
  return result == 0;
}

FOR_EACH_CPU void draw_tile(const Footprint* footprints, std::span<const InTile> splats,
                            Image& picture, int x, int y) {
  Column red{}, green{}, blue{}, light;
  for (Lanes& l : light) l = Lanes{} + 1;
  for (size_t i = 0; i < splats.size(); ++i) {
    const Footprint& f = footprints[splats[i].footprint];
    const AlphaOfRows alpha_of(f, x);
    for (int r = splats[i].rows.first - y; r <= splats[i].rows.last - y; ++r) {
      const Lanes weight = alpha_of(float(y + r) + 0.5f - f.y) * light[r];
      red[r] += weight * f.color[0];
      green[r] += weight * f.color[1];
      blue[r] += weight * f.color[2];
      light[r] -= weight;
    }
    if (i % kDarkInterval == kDarkInterval - 1 && is_dark(light)) break;
  }
  for (int r = 0; r < kTileHeight; ++r) {
    *picture.lanes(0, x, y + r) = red[r];
    *picture.lanes(1, x, y + r) = green[r];
    *picture.lanes(2, x, y + r) = blue[r];
    *picture.lanes(3, x, y + r) = light[r];
  }
}

// Goes through the splats as draw_tile does. What lies behind a splat is the finished picture
// without what has been passed; only its product with the gradient is needed.
FOR_EACH_CPU void measure_tile(const Footprint* footprints, std::span<const InTile> splats,
                               const Image& picture, const Image& gradient, int x, int y,
                               PixelSums* sums) {
  Column red, green, blue, light, behind;
  for (int r = 0; r < kTileHeight; ++r) {
    red[r] = *gradient.lanes(0, x, y + r);
    green[r] = *gradient.lanes(1, x, y + r);
    blue[r] = *gradient.lanes(2, x, y + r);
    behind[r] = red[r] * *picture.lanes(0, x, y + r) + green[r] * *picture.lanes(1, x, y + r) +
                blue[r] * *picture.lanes(2, x, y + r) +
                *gradient.lanes(3, x, y + r) * *picture.lanes(3, x, y + r);
    light[r] = Lanes{} + 1;
  }
  for (size_t i = 0; i < splats.size(); ++i) {
    const Footprint& f = footprints[splats[i].footprint];
    const AlphaOfRows alpha_of(f, x);
    Lanes d{}, dy{}, dyy{}, d_red{}, d_green{}, d_blue{};
    for (int r = splats[i].rows.first - y; r <= splats[i].rows.last - y; ++r) {
      const float from_centre = float(y + r) + 0.5f - f.y;
      const Lanes alpha = alpha_of(from_centre);
      const Lanes weight = alpha * light[r];
      d_red += weight * red[r];
      d_green += weight * green[r];
      d_blue += weight * blue[r];
      const Lanes shine = red[r] * f.color[0] + green[r] * f.color[1] + blue[r] * f.color[2];
      behind[r] -= weight * shine;
      const Lanes d_exponent = weight * shine - behind[r] * alpha / (1 - alpha);
      const Lanes d_exponent_y = d_exponent * from_centre;
      d += d_exponent;
      dy += d_exponent_y;
      dyy += d_exponent_y * from_centre;
      light[r] -= weight;
    }
    PixelSums& s = sums[f.first_sums + uint32_t(y / kTileHeight - f.top / kTileHeight)];
    const Lanes dx = d * alpha_of.dx;
    s.add(sum_each(d, dx, dy, dx * alpha_of.dx, dy * alpha_of.dx, dyy, d_red, d_green),
          sum(d_blue));
    if (i % kDarkInterval == kDarkInterval - 1 && is_dark(light)) break;
  }
}

// Sorts by the 22 leading bits of the depth that vary: finer than depths matter.
template <class Entry>
void sort_by_depth(std::vector<Entry>& entries, std::vector<Entry>& spare) {
  spare.resize(entries.size());
  for (const int shift : {9, 20}) {
    uint32_t ends[2049] = {};
    for (const Entry& e : entries) ++ends[(e.depth >> shift & 2047) + 1];
    for (int i = 0; i < 2048; ++i) ends[i + 1] += ends[i];
    for (const Entry& e : entries) spare[ends[e.depth >> shift & 2047]++] = e;
    entries.swap(spare);
  }
}

}  // namespace

const Image& Renderer::render(std::span<const Splat> model, const Camera& camera, int degree) {
  camera_ = camera, degree_ = degree;
  picture_.resize(camera.width, camera.height);
  project_all(model);
  rows_.resize(size_t(camera.height + kTileHeight - 1) / kTileHeight);
  in_parallel(rows_.size(), [&](size_t i) {
    TileRow& row = rows_[i];
    fill(row, int(i));
    uint32_t begin = 0;
    for (size_t tile = 0; tile < row.tile_ends.size(); ++tile) {
      const uint32_t end = row.tile_ends[tile];
      draw_tile(footprints_.data(), std::span(row.in_tiles).subspan(begin, end - begin), picture_,
                int(tile) * kTileWidth, int(i) * kTileHeight);
      begin = end;
    }
  });
  return picture_;
}

void Renderer::project_all(std::span<const Splat> model) {
  const size_t chunks = (model.size() + kChunk - 1) / kChunk;
  footprints_.resize(chunks * kChunk);
  row_ranges_.resize(chunks * kChunk);
  chunk_counts_.resize(chunks);
  std::vector<uint32_t> chunk_sums(chunks + 1);
  in_parallel(chunks, [&](size_t chunk) {
    const size_t begin = chunk * kChunk, end = std::min(begin + kChunk, model.size());
    size_t count = begin;
    uint32_t sums = 0;
    for (size_t i = begin; i < end; ++i) {
      Footprint& f = footprints_[count];
      if (!project(model[i], camera_, degree_, f)) continue;
      f.splat = uint32_t(i);
      f.first_sums = sums;
      const Range range{int16_t(f.top / kTileHeight), int16_t(f.bottom / kTileHeight)};
      row_ranges_[count++] = range;
      sums += uint32_t(range.last - range.first + 1);
    }
    chunk_counts_[chunk] = uint32_t(count - begin);
    chunk_sums[chunk + 1] = sums;
  });
  for (size_t chunk = 0; chunk < chunks; ++chunk) {
    chunk_sums[chunk + 1] += chunk_sums[chunk];
    for (size_t i = 0; i < chunk_counts_[chunk]; ++i) {
      footprints_[chunk * kChunk + i].first_sums += chunk_sums[chunk];
    }
  }
  sums_.resize(chunk_sums.back());
}

void Renderer::fill(TileRow& row, int index) const {
  row.entries.clear();
  for (size_t chunk = 0; chunk < chunk_counts_.size(); ++chunk) {
    const size_t begin = chunk * kChunk, end = begin + chunk_counts_[chunk];
    for (size_t i = begin; i < end; ++i) {
      const auto [first, last] = row_ranges_[i];
      if (first <= index && index <= last) {
        row.entries.push_back({std::bit_cast<uint32_t>(footprints_[i].depth), uint32_t(i)});
      }
    }
  }
  sort_by_depth(row.entries, row.sorted);

  const size_t tiles = size_t(camera_.width + kTileWidth - 1) / kTileWidth;
  const int top = index * kTileHeight, bottom = top + kTileHeight - 1;
  const auto rows_of = [&](const Footprint& f) {
    return Range{int16_t(std::max<int>(f.top, top)), int16_t(std::min<int>(f.bottom, bottom))};
  };
  row.tile_ends.assign(tiles + 1, 0);
  row.tiles.clear();
  for (const Entry& e : row.entries) {
    const Footprint& f = footprints_[e.footprint];
    Range columns{f.left, f.right};
    if (f.left / kTileWidth < f.right / kTileWidth)
      columns = Reach(f, f.y, f.yy, f.x, f.xx).within(columns, rows_of(f));
    row.tiles.push_back({int16_t(columns.first / kTileWidth), int16_t(columns.last / kTileWidth)});
    for (int t = row.tiles.back().first; t <= row.tiles.back().last; ++t)
      ++row.tile_ends[size_t(t) + 1];
  }
  for (size_t t = 0; t < tiles; ++t) row.tile_ends[t + 1] += row.tile_ends[t];
  row.in_tiles.resize(row.tile_ends.back());
  for (size_t i = 0; i < row.entries.size(); ++i) {
    const uint32_t footprint = row.entries[i].footprint;
    const Footprint& f = footprints_[footprint];
    const auto put = [&](int tile, Range rows) {
      row.in_tiles[row.tile_ends[size_t(tile)]++] = {footprint, rows};
    };
    const auto [first, last] = row.tiles[i];
    if (first == last) {
      put(first, rows_of(f));
      continue;
    }
    const Reach reach(f, f.x, f.xx, f.y, f.yy);
    for (int t = first; t <= last; ++t) {
      const int left = t * kTileWidth;
      put(t, reach.within(rows_of(f), {int16_t(left), int16_t(left + kTileWidth - 1)}));
    }
  }
  row.tile_ends.pop_back();  // every beginning has moved to its tile's end
}

void Renderer::backward(std::span<const Splat> model, const Image& gradient, const Visit& visit) {
  in_parallel(rows_.size(), [&](size_t i) {
    TileRow& row = rows_[i];
    for (const Entry& e : row.entries) {
      const Footprint& f = footprints_[e.footprint];
      sums_[f.first_sums + i - size_t(f.top / kTileHeight)] = {};
    }
    uint32_t begin = 0;
    for (size_t tile = 0; tile < row.tile_ends.size(); ++tile) {
      const uint32_t end = row.tile_ends[tile];
      measure_tile(footprints_.data(), std::span(row.in_tiles).subspan(begin, end - begin),
                   picture_, gradient, int(tile) * kTileWidth, int(i) * kTileHeight, sums_.data());
      begin = end;
    }
  });
  in_parallel(chunk_counts_.size(), [&](size_t chunk) {
    for (size_t i = chunk * kChunk; i < chunk * kChunk + chunk_counts_[chunk]; ++i) {
      const Footprint& f = footprints_[i];
      PixelSums total = sums_[f.first_sums];
      for (int r = 1; r <= row_ranges_[i].last - row_ranges_[i].first; ++r)
        total.add(sums_[f.first_sums + size_t(r)]);
      Splat change{};
      const float pull = backproject(model[f.splat], camera_, degree_, total, change);
      visit(f.splat, change, pull);
    }
  });
}

}  // namespace trainer
