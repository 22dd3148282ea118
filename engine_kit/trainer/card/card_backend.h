// Trains on a graphics card. The processor hands over one step after another, a few ahead of the
// card, and waits for it only when it wants to know or change something.
#pragma once

#include <deque>

#include "trainer/backend.h"
#include "trainer/card/learning.h"
#include "trainer/card/refining.h"

namespace trainer::card {

// What a training needs: for each splat, with its moments and the two tiles on which a small one is
// seen; and for each pixel of a photo, with the large ones of plain walls, of which up to 500 lie
// over each other.
constexpr uint64_t kBytesPerSplat = 650, kBytesPerPixel = 160;

class CardBackend : public Backend {
 public:
  static Result<std::unique_ptr<CardBackend>> open(std::unique_ptr<Device> device,
                                                   const Model& model, size_t photos);

  Result<float> step(const Step& step) override;
  Result<std::vector<float>> pulls() override;
  Result<> refine(const Refinement& refinement) override;
  Result<Model> model() override;

 private:
  // A step that the card may still be busy with, with all that is needed to do it again.
  struct Pending {
    Camera camera;
    int degree = 0;
    Learning::Step learning;
    uint32_t photo = 0;
    bool has_alpha = false;
    Buffer pixels;
    size_t room = 0;  // for pairs
    uint64_t submitted = 0;
  };
  struct Outcome {
    float loss;
    uint32_t pairs;  // that there are; the step did nothing unless there was room for all
  };

  CardBackend(std::unique_ptr<Device> device, std::unique_ptr<KernelList> list, size_t splats,
              size_t photos)
      : device_(std::move(device)),
        list_(std::move(list)),
        drawing_(*list_),
        learning_(*list_),
        refining_(*device_, *list_),
        splats_(splats),
        photos_(photos) {}
  Result<> clear_pulls();
  Result<> make_room(const Camera& camera);
  Result<> run(Pending& pending);
  // Waits until so few steps are under way.
  Result<> settle(size_t left);

  const std::unique_ptr<Device> device_;
  const std::unique_ptr<KernelList> list_;
  Drawing drawing_;
  Learning learning_;
  Refining refining_;
  SplatBlocks model_, moments_;
  size_t splats_, photos_, pairs_ = 0;
  std::array<Pending, 3> pending_;
  std::deque<size_t> under_way_;  // among them, the first one first
  size_t next_ = 0;
  Buffer outcomes_;  // one for each of them
  float loss_ = 0;   // of the last step that has ended
};

}  // namespace trainer::card
