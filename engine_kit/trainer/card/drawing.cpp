#include "trainer/card/drawing.h"

#include "trainer/card/shaders.h"

namespace trainer::card {
namespace {

constexpr uint32_t kDigits = 256;
struct Entry {
  uint32_t key, value;
};

}  // namespace

Result<> Drawing::make_room(size_t splats, size_t pairs, size_t width, size_t height) {
  const size_t tiles = (width + kTile - 1) / kTile * ((height + kTile - 1) / kTile);
  for (Buffer* size : {&all_, &visible_, &pair_count}) TRY(list_.fit(*size, sizeof(Size)));
  TRY(list_.fit(view, sizeof(View)));
  TRY(list_.fit(needed, 4));
  TRY(list_.fit(footprints, splats * sizeof(Footprint)));
  TRY(list_.fit(this->tiles, splats * sizeof(Tiles)));
  TRY(list_.fit(by_depth_, splats * sizeof(Entry)));
  TRY(list_.fit(spare_by_depth_, splats * sizeof(Entry)));
  TRY(list_.fit(firsts_, splats * 4));
  TRY(list_.fit(counts_, Size(splats).groups * 4));
  TRY(list_.fit(this->pairs, pairs * sizeof(Entry)));
  TRY(list_.fit(spare_pairs_, pairs * sizeof(Entry)));
  TRY(list_.fit(digit_counts_, kDigits * 4 * Size(std::max(splats, pairs)).groups));
  TRY(list_.fit(digit_totals_, kDigits * 4));
  TRY(list_.fit(begins, (tiles + 1) * 4));
  TRY(list_.fit(ends, tiles * 4));
  TRY(list_.fit(picture, width * height * 16));
  pair_room_ = std::max(pair_room_, pairs);
  return {};
}

void Drawing::draw(const SplatBlocks& model, size_t splats, const Camera& camera, int degree) {
  const View numbers(camera, degree, splats, model.stride());
  const uint32_t tiles = numbers.across * numbers.down;
  list_.write(view, numbers);
  list_.write(all_, Size(splats));
  project(model);
  sort_by_depth(splats);
  spread_to_tiles();
  sort_by_tile(tiles);
  draw_tiles(tiles);
}

void Drawing::project(const SplatBlocks& model) {
  list_.separate();
  for (uint32_t first = 0; const Buffer& block : model.buffers()) {
    list_.run_beside(shaders::project, groups_for(model.stride()),
                     {&view, &block, &footprints, &tiles, &by_depth_}, first);
    first += model.stride();
  }
}

void Drawing::sort(const Buffer& size, Buffer& entries, Buffer& spare, uint32_t shift) {
  list_.run(shaders::count_digits, size, {&size, &entries, &digit_counts_}, shift);
  list_.run(shaders::scan, kDigits, {&size, &digit_counts_, &digit_totals_});
  list_.run(shaders::sort_digits, size, {&size, &entries, &digit_counts_, &digit_totals_, &spare},
            shift);
  std::swap(entries, spare);
}

void Drawing::sort_by_depth(size_t splats) {
  sort(all_, by_depth_, spare_by_depth_, 0);
  // The first time has left out what can't be seen.
  list_.run(shaders::find_size, 1, {&digit_totals_, &visible_, &needed},
            std::array{kDigits, uint32_t(splats)});
  sort(visible_, by_depth_, spare_by_depth_, 8);
  sort(visible_, by_depth_, spare_by_depth_, 16);
}

void Drawing::spread_to_tiles() {
  list_.run(shaders::count_tiles, visible_, {&visible_, &by_depth_, &tiles, &counts_});
  list_.run(shaders::scan, 1, {&visible_, &counts_, &digit_totals_});
  list_.run(shaders::find_size, 1, {&digit_totals_, &pair_count, &needed},
            std::array{1u, uint32_t(pair_room_)});
  list_.run(shaders::place_tiles, visible_, {&visible_, &by_depth_, &tiles, &counts_, &firsts_});
  list_.run(shaders::spread, pair_count,
            {&view, &visible_, &pair_count, &by_depth_, &tiles, &firsts_, &footprints, &pairs});
}

void Drawing::sort_by_tile(uint32_t tiles) {
  for (uint32_t shift = 0; tiles >> shift > 0; shift += 8) {
    sort(pair_count, pairs, spare_pairs_, shift);
  }
  list_.run(shaders::find_tiles, groups_for(tiles + 1), {&view, &pair_count, &pairs, &begins});
}

void Drawing::draw_tiles(uint32_t tiles) {
  list_.run_long(shaders::draw, tiles, {&view, &footprints, &begins, &pairs, &picture, &ends});
}

}  // namespace trainer::card
