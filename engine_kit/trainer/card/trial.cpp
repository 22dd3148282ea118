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

// What one step finds out.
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

// A model and a photo on the card.
class OnCard {
 public:
  static Result<std::unique_ptr<OnCard>> open(Device& device, const Model& model,
                                              const Camera& camera, const Picture& photo) {
    std::unique_ptr<OnCard> card(new OnCard(TRY(KernelList::open(device)), camera, model.size()));
    const size_t count = model.size(), pairs = 32 * count;
    const auto width = size_t(camera.width), height = size_t(camera.height);
    TRY(card->drawing_.make_room(count, pairs, width, height));
    Learning& learning = card->learning_;
    TRY(learning.make_room(count, pairs, width, height));
    std::vector<uint32_t> words(packed_words(photo));
    pack(photo, words);
    card->photo_ = TRY(Buffer::make(device, words.size() * sizeof(uint32_t)));
    TRY(card->photo_.write(std::span<const uint32_t>(words)));
    constexpr std::array<float, 4> kExposure = {1, 1, 1, 0};
    learning.exposures = TRY(Buffer::make(device, sizeof kExposure));
    TRY(learning.exposures.write(std::span<const float>(kExposure)));
    learning.losses = TRY(Buffer::make(device, sizeof(float)));
    TRY(learning.pulls.clear());
    card->splats_ = TRY(SplatBlocks::make(device, count));
    TRY(card->splats_.write(model));
    // With second moments of 1 a step changes each value by its gradient, times the rate.
    Splat ones;
    std::fill_n(values(ones), kSplatFloats, std::bit_cast<float>(pack_moments(0, 1)));
    card->moments_ = TRY(SplatBlocks::make(device, count));
    TRY(card->moments_.write(Model(count, ones)));
    return card;
  }

  // Tells how many seconds it took.
  Result<double> step(float rate) {
    Learning::Step step{.first_correction = 10, .second_correction = 1 / 0.999f};
    std::fill_n(values(step.rates), kSplatFloats, rate);
    const double before = list_->seconds();
    drawing_.draw(splats_, count_, camera_, kDegree);
    learning_.compare(drawing_, camera_, {photo_, true, 0, 1}, 0);
    learning_.learn(drawing_, camera_, splats_, moments_, step);
    TRY(list_->finish());
    return list_->seconds() - before;
  }

  // Of the first step.
  Result<Findings> find(const Model& model) {
    constexpr float kRate = 1000;
    TRY(step(kRate));
    Findings found(count_);
    TRY(learning_.losses.read(std::span(&found.loss, 1)));
    TRY(learning_.pulls.read(std::span(found.pulls)));
    TRY(splats_.read(found.gradients));
    for (size_t i = 0; i < count_; ++i) {
      for (int k = 0; k < kSplatFloats; ++k) {
        float& value = values(found.gradients[i])[k];
        value = (values(model[i])[k] - value) / kRate;
      }
    }
    return found;
  }

 private:
  OnCard(std::unique_ptr<KernelList> list, const Camera& camera, size_t count)
      : list_(std::move(list)),
        drawing_(*list_),
        learning_(*list_),
        camera_(camera),
        count_(count) {}

  const std::unique_ptr<KernelList> list_;
  Drawing drawing_;
  Learning learning_;
  const Camera camera_;
  const size_t count_;
  Buffer photo_;
  SplatBlocks splats_, moments_;
};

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
  const Findings ours = TRY(TRY(OnCard::open(device, model, camera, photo))->find(model));
  Renderer renderer;
  const Findings theirs = ask_processor(renderer, model, camera, photo);
  return std::abs(ours.loss - theirs.loss) < 1e-3 && is_near(ours.pulls, theirs.pulls) &&
         is_near(ours.gradients, theirs.gradients) && TRY(grows_right(device, model));
}

Result<double> time_awake(const std::function<Result<double>()>& step,
                          const std::function<double()>& clock) {
  constexpr double kMost = 0.5, kSteady = 0.1;  // seconds
  const double start = clock();
  double least = 1e9, fallen_to = least, fell = start;
  for (double now = start; now - start < kMost && now - fell < kSteady; now = clock()) {
    least = std::min(least, TRY(step()));
    if (least < 0.98 * fallen_to) fallen_to = least, fell = clock();
  }
  return least;
}

Result<double> find_slowness(Device& device) {
  const Model model = some_splats(15'000, 0.15f);
  const Camera camera = camera_of(400, 300);
  const Picture photo = some_photo(camera);
  const auto on_card = TRY(OnCard::open(device, model, camera, photo));
  // At this rate the model stays as it is.
  const double card = TRY(time_awake(
      [&] { return on_card->step(0); },
      [] {
        return std::chrono::duration<double>(std::chrono::steady_clock::now().time_since_epoch())
            .count();
      }));
  Renderer renderer;
  double processor = 1e9;
  for (int i = 0; i < 3; ++i)
    processor = std::min(processor, ask_processor(renderer, model, camera, photo).seconds);
  return card / processor;
}

}  // namespace trainer::card
