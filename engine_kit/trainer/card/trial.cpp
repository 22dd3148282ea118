#include "trainer/card/trial.h"

#include "trainer/card/learning.h"
#include "trainer/card/moments.h"
#include "trainer/card/photo.h"
#include "trainer/renderer.h"
#include "trainer/test_scenes.h"

namespace trainer::card {
namespace {

constexpr int kWidth = 90, kHeight = 70, kDegree = kMaxDegree;
constexpr size_t kSplats = 1000, kPairs = 1 << 16;

// With everything that a photo can have.
Picture some_photo() {
  Picture photo{kWidth, kHeight, {}};
  for (int y = 0; y < kHeight; ++y) {
    for (int x = 0; x < kWidth; ++x) {
      for (int plane = 0; plane < int(photo.planes.size()); ++plane) {
        const double value = std::sin(0.1 * x + plane) * std::cos(0.07 * y + plane);
        photo.planes[size_t(plane)].push_back(uint8_t(127 + 127 * value));
      }
    }
  }
  return photo;
}

// What one step finds out.
struct Findings {
  float loss = 0;
  Model gradients{kSplats};
  std::vector<float> pulls = std::vector<float>(kSplats);
};

Findings ask_processor(const Model& model, const Camera& camera, const Picture& photo) {
  Findings found;
  Renderer renderer;
  Image slopes;
  Gains gains = {1, 1, 1};
  found.loss = compare(renderer.render(model, camera, kDegree), photo, gains, slopes);
  renderer.backward(model, slopes, [&](uint32_t splat, const Splat& gradient, float pull) {
    found.gradients[splat] = gradient;
    found.pulls[splat] = pull;
  });
  return found;
}

Result<Findings> ask_card(Device& device, const Model& model, const Camera& camera,
                          const Picture& photo) {
  const auto list = TRY(KernelList::open(device));
  Drawing drawing(*list);
  Learning learning(*list);
  TRY(drawing.make_room(kSplats, kPairs, kWidth, kHeight));
  TRY(learning.make_room(kSplats, kPairs, kWidth, kHeight));
  std::vector<uint32_t> words(packed_words(photo));
  pack(photo, words);
  Buffer pixels = TRY(Buffer::make(device, words.size() * sizeof(uint32_t)));
  TRY(pixels.write(std::span<const uint32_t>(words)));
  constexpr std::array<float, 4> kExposure = {1, 1, 1, 0};
  learning.exposures = TRY(Buffer::make(device, sizeof kExposure));
  TRY(learning.exposures.write(std::span<const float>(kExposure)));
  learning.losses = TRY(Buffer::make(device, sizeof(float)));
  TRY(learning.pulls.clear());
  SplatBlocks splats = TRY(SplatBlocks::make(device, kSplats));
  TRY(splats.write(model));

  // With second moments of 1 a step changes each value by its gradient.
  constexpr float kRate = 1000;
  Splat ones;
  std::fill_n(values(ones), kSplatFloats, std::bit_cast<float>(pack_moments(0, 1)));
  SplatBlocks moments = TRY(SplatBlocks::make(device, kSplats));
  TRY(moments.write(Model(kSplats, ones)));
  Learning::Step step{.first_correction = 10, .second_correction = 1 / 0.999f};
  std::fill_n(values(step.rates), kSplatFloats, kRate);

  drawing.draw(splats, kSplats, camera, kDegree);
  learning.compare(drawing, camera, {pixels, true, 0, 1}, 0);
  learning.learn(drawing, camera, splats, moments, step);
  TRY(list->finish());

  Findings found;
  TRY(learning.losses.read(std::span(&found.loss, 1)));
  TRY(learning.pulls.read(std::span(found.pulls)));
  TRY(splats.read(found.gradients));
  for (size_t i = 0; i < kSplats; ++i) {
    for (int k = 0; k < kSplatFloats; ++k) {
      float& value = values(found.gradients[i])[k];
      value = (values(model[i])[k] - value) / kRate;
    }
  }
  return found;
}

// One of the numbers of all splats.
std::vector<float> column(const Model& model, int number) {
  std::vector<float> column;
  for (const Splat& splat : model) column.push_back(values(splat)[number]);
  return column;
}

// Cards round in their own ways, which changes the last digits.
bool is_near(const std::vector<float>& ours, const std::vector<float>& theirs) {
  constexpr double kPart = 0.01;
  double difference = 0, size = 0;
  for (size_t i = 0; i < ours.size(); ++i) {
    difference += std::pow(double(ours[i]) - double(theirs[i]), 2);
    size += std::pow(double(theirs[i]), 2);
  }
  return difference <= kPart * kPart * size;  // false for what is no number, too
}

}  // namespace

Result<bool> computes_right(Device& device) {
  const Model model = some_splats(kSplats, 0.2f);
  const Camera camera = camera_of(kWidth, kHeight);
  const Picture photo = some_photo();
  const Findings ours = TRY(ask_card(device, model, camera, photo));
  const Findings theirs = ask_processor(model, camera, photo);
  bool right = std::abs(ours.loss - theirs.loss) < 1e-3 && is_near(ours.pulls, theirs.pulls);
  for (int k = 0; k < kSplatFloats; ++k) {
    right &= is_near(column(ours.gradients, k), column(theirs.gradients, k));
  }
  return right;
}

}  // namespace trainer::card
