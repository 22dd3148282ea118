#include "trainer/card/learning.h"

#include "trainer/card/shaders.h"

namespace trainer::card {
namespace {

// compare.comp's groups for each channel.
uint32_t parts_each(size_t width, size_t height) {
  constexpr size_t kColumns = 108, kRows = 64;
  return uint32_t((width + kColumns - 1) / kColumns * ((height + kRows - 1) / kRows));
}

uint32_t tile_count(const Camera& camera) {
  const View view(camera, 0, 0, 0);
  return view.across * view.down;
}

}  // namespace

Result<> Learning::make_room(size_t splats, size_t pairs, size_t width, size_t height) {
  TRY(list_.fit(gradient, width * height * 16));
  TRY(list_.fit(parts_, 4 * parts_each(width, height) * 16));
  for (Buffer& part : sums) TRY(list_.fit(part, (pairs + 3) / 4 * sizeof(Sums)));
  return list_.fit(pulls, splats * 4);
}

void Learning::compare(const Drawing& drawing, const Camera& camera, const Photo& photo,
                       uint32_t loss) {
  const auto width = uint32_t(camera.width), height = uint32_t(camera.height);
  const uint32_t parts = parts_each(width, height);
  list_.run_long(shaders::compare, 4 * parts,
                 {&drawing.picture, &photo.pixels, &exposures, &gradient, &parts_},
                 std::array{0u, width, height, photo.index, uint32_t(photo.has_alpha)});
  list_.run(shaders::exposures, 1, {&parts_, &exposures, &losses},
            std::array{photo.index, photo.count, parts, loss});
}

void Learning::learn(const Drawing& drawing, const Camera& camera, const SplatBlocks& model,
                     const SplatBlocks& moments, const Step& step) {
  list_.run_long(
      shaders::measure, tile_count(camera),
      {&drawing.view, &drawing.footprints, &drawing.tiles, &drawing.begins, &drawing.ends,
       &drawing.pairs, &drawing.picture, &gradient, &sums[0], &sums[1], &sums[2], &sums[3]});
  struct {
    uint32_t first = 0;
    float mean, rotation, scale, opacity, color, detail;
    float first_correction, second_correction;
    float shaking;
    uint32_t seed;
  } numbers = {.mean = step.rates.mean[0],
               .rotation = step.rates.rotation[0],
               .scale = step.rates.scale[0],
               .opacity = step.rates.opacity,
               .color = step.rates.sh[0],
               .detail = step.rates.sh[3],
               .first_correction = step.first_correction,
               .second_correction = step.second_correction,
               .shaking = step.shaking,
               .seed = step.seed};
  list_.separate();
  for (size_t i = 0; i < model.buffers().size(); ++i) {
    list_.run_beside(shaders::learn, groups_for(model.stride()),
                     {&drawing.view, &drawing.footprints, &drawing.tiles, &model.buffers()[i],
                      &moments.buffers()[i], &pulls, &drawing.pair_count, &sums[0], &sums[1],
                      &sums[2], &sums[3]},
                     numbers);
    numbers.first += model.stride();
  }
}

}  // namespace trainer::card
