#include "trainer/card/trial.h"

#include <ctime>

#include "trainer/card/learning.h"
#include "trainer/card/moments.h"
#include "trainer/card/photo.h"
#include "trainer/card/refining.h"
#include "trainer/processor.h"
#include "trainer/test_scenes.h"

namespace trainer::card {
namespace {

constexpr int kDegree = kMaxDegree;

// With everything that a photo can have.
Picture some_photo(const Camera& camera) {
  Picture photo{camera.width, camera.height, {}};
  for (int y = 0; y < photo.height; ++y) {
    for (int x = 0; x < photo.width; ++x) {
      for (int plane = 0; plane < int(photo.planes.size()); ++plane) {
        const double value = std::sin(0.1 * x + plane) * std::cos(0.07 * y + plane);
        photo.planes[size_t(plane)].push_back(uint8_t(127 + 127 * value));
      }
    }
  }
  return photo;
}

// What one step finds out, and how long that takes.
struct Findings {
  explicit Findings(size_t splats) : gradients(splats), pulls(splats) {}

  float loss = 0;
  Model gradients;
  std::vector<float> pulls;
  double seconds = 0;
};

// Stands still while the system lets another program work: a busy processor is no slow one.
double seconds_at_work() {
  timespec time;
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return double(time.tv_sec) + double(time.tv_nsec) * 1e-9;
}

Findings ask_processor(Renderer& renderer, const Model& model, const Camera& camera,
                       const Picture& photo) {
  Findings found(model.size());
  const double start = seconds_at_work();
  Image slopes;
  Gains gains = {1, 1, 1};
  found.loss = compare(renderer.render(model, camera, kDegree), photo, gains, slopes);
  renderer.backward(model, slopes, [&](uint32_t splat, const Splat& gradient, float pull) {
    found.gradients[splat] = gradient;
    found.pulls[splat] = pull;
  });
  found.seconds = seconds_at_work() - start;
  return found;
}

Result<Findings> ask_card(Device& device, const Model& model, const Camera& camera,
                          const Picture& photo) {
  const auto list = TRY(KernelList::open(device));
  Drawing drawing(*list);
  Learning learning(*list);
  const size_t count = model.size(), pairs = 32 * count;
  const auto width = size_t(camera.width), height = size_t(camera.height);
  TRY(drawing.make_room(count, pairs, width, height));
  TRY(learning.make_room(count, pairs, width, height));
  std::vector<uint32_t> words(packed_words(photo));
  pack(photo, words);
  Buffer pixels = TRY(Buffer::make(device, words.size() * sizeof(uint32_t)));
  TRY(pixels.write(std::span<const uint32_t>(words)));
  constexpr std::array<float, 4> kExposure = {1, 1, 1, 0};
  learning.exposures = TRY(Buffer::make(device, sizeof kExposure));
  TRY(learning.exposures.write(std::span<const float>(kExposure)));
  learning.losses = TRY(Buffer::make(device, sizeof(float)));
  TRY(learning.pulls.clear());
  SplatBlocks splats = TRY(SplatBlocks::make(device, count));
  TRY(splats.write(model));

  // With second moments of 1 a step changes each value by its gradient.
  constexpr float kRate = 1000;
  Splat ones;
  std::fill_n(values(ones), kSplatFloats, std::bit_cast<float>(pack_moments(0, 1)));
  SplatBlocks moments = TRY(SplatBlocks::make(device, count));
  TRY(moments.write(Model(count, ones)));
  Learning::Step step{.first_correction = 10, .second_correction = 1 / 0.999f};
  std::fill_n(values(step.rates), kSplatFloats, kRate);

  drawing.draw(splats, count, camera, kDegree);
  learning.compare(drawing, camera, {pixels, true, 0, 1}, 0);
  learning.learn(drawing, camera, splats, moments, step);
  TRY(list->finish());

  Findings found(count);
  found.seconds = list->seconds();
  TRY(learning.losses.read(std::span(&found.loss, 1)));
  TRY(learning.pulls.read(std::span(found.pulls)));
  TRY(splats.read(found.gradients));
  for (size_t i = 0; i < count; ++i) {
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

bool is_near(const Model& ours, const Model& theirs) {
  bool near = true;
  for (int k = 0; k < kSplatFloats; ++k) near &= is_near(column(ours, k), column(theirs, k));
  return near;
}

// Some splats divide, and the last ones go to where others were.
Result<bool> grows_right(Device& device, const Model& model) {
  constexpr uint32_t kDivided = 100, kMoved = 40;
  const auto count = uint32_t(model.size()), most = count + kDivided;
  Refinement refinement{.count = most - kMoved};
  for (uint32_t i = 0; i < kDivided; ++i) refinement.divided.push_back({i, count + i});
  for (uint32_t i = 1; i <= kMoved; ++i) refinement.moved.push_back({most - i, count / 2 + i});

  const auto list = TRY(KernelList::open(device));
  SplatBlocks splats = TRY(SplatBlocks::make(device, count));
  TRY(splats.write(model));
  SplatBlocks moments = TRY(SplatBlocks::make(device, count));
  TRY(Refining(device, *list).refine(splats, moments, refinement));
  Model ours(refinement.count);
  TRY(splats.read(ours));
  Processor processor(model, 1);
  TRY(processor.refine(refinement));
  return is_near(ours, TRY(processor.model()));
}

}  // namespace

Result<bool> computes_right(Device& device) {
  Model model = some_splats(1000, 0.2f);
  // Those on more than 32 tiles go another way than small ones.
  for (Splat& splat : std::span(model).first(20)) {
    for (float& scale : splat.scale) scale += 3;
  }
  const Camera camera = camera_of(150, 110);
  const Picture photo = some_photo(camera);
  const Findings ours = TRY(ask_card(device, model, camera, photo));
  Renderer renderer;
  const Findings theirs = ask_processor(renderer, model, camera, photo);
  return std::abs(ours.loss - theirs.loss) < 1e-3 && is_near(ours.pulls, theirs.pulls) &&
         is_near(ours.gradients, theirs.gradients) && TRY(grows_right(device, model));
}

Result<bool> is_slower(Device& device) {
  const Model model = some_splats(15'000, 0.15f);
  const Camera camera = camera_of(400, 300);
  const Picture photo = some_photo(camera);
  Renderer renderer;
  double card = 1e9, processor = 1e9;
  // The fastest counts: a card's clock goes on while it works for others.
  for (int i = 0; i < 3 && card > processor / 2; ++i) {
    card = std::min(card, TRY(ask_card(device, model, camera, photo)).seconds);
    processor = std::min(processor, ask_processor(renderer, model, camera, photo).seconds);
  }
  return card > processor;
}

}  // namespace trainer::card
