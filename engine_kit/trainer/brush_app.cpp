// The trainer's program. What it prints is read by whoever started it, so each line has its form.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>

#include "base/text.h"
#include "trainer/adapter.h"
#include "trainer/card/card_backend.h"
#include "trainer/loss.h"
#include "trainer/model_files.h"
#include "trainer/photos.h"
#include "trainer/processor.h"
#include "trainer/starting_points.h"
#include "trainer/trainer.h"

namespace trainer {
namespace {

using torvane::fail;
using Clock = std::chrono::steady_clock;

template <class... Args>
void say(fmt::format_string<Args...> format, Args&&... args) {
  fmt::print("{}\n", fmt::format(format, std::forward<Args>(args)...));
  std::fflush(stdout);
}

double seconds_since(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

// The median distance between the splats and the middle of the cameras.
float scene_size(const Model& model, const std::vector<View>& views) {
  std::array<float, 3> middle{};
  for (const View& view : views) {
    for (size_t i = 0; i < 3; ++i) middle[i] += view.camera.position[i] / float(views.size());
  }
  std::vector<float> distances;
  for (const Splat& splat : model) {
    distances.push_back(std::hypot(splat.mean[0] - middle[0], splat.mean[1] - middle[1],
                                   splat.mean[2] - middle[2]));
  }
  const auto median = distances.begin() + long(distances.size() / 2);
  std::ranges::nth_element(distances, median);
  return std::max(*median, 1e-6f);
}

Pixels side_by_side(const Picture& photo, const Image& rendered) {
  Pixels pixels{2 * photo.width, photo.height, false, {}};
  for (int y = 0; y < photo.height; ++y) {
    for (int x = 0; x < 2 * photo.width; ++x) {
      for (int c = 0; c < 3; ++c) {
        const float value = x < photo.width ? photo.row(Picture::Plane(c), y)[x]
                                            : 255 * rendered.row(c, y)[x - photo.width];
        pixels.values.push_back(uint8_t(std::clamp(value, 0.f, 255.f)));
      }
      pixels.values.push_back(255);
    }
  }
  return pixels;
}

// How many of so many splats there is memory for, beside photos of so many pixels. There are other
// programs too.
uint64_t room_for_splats(uint64_t wanted, uint64_t pixels, card::Device* device) {
  constexpr uint64_t kOnProcessor = 1024;  // bytes for each, with its gradients, moments and pixels
  if (!device) return std::min(wanted, free_memory() / 2 / kOnProcessor);
  const card::Card& card = device->card();
  const uint64_t most =
      card.has_own_memory() ? card.memory / 8 * 7 : std::min(card.memory, free_memory() / 2);
  const uint64_t for_photos = pixels * card::kBytesPerPixel;
  const uint64_t needed = for_photos + card::SplatBlocks::room_for(wanted) * card::kBytesPerSplat;
  const uint64_t memory = card::obtainable_memory(*device, std::min(needed, most));
  if (memory >= needed) return wanted;
  const uint64_t splats = (memory - std::min(memory, for_photos)) / card::kBytesPerSplat;
  constexpr uint64_t kBlock = card::SplatBlocks::kBlock;
  return splats < kBlock ? std::bit_floor(splats) : splats / kBlock * kBlock;
}

class Run {
 public:
  // On this card, or without one on the processor.
  Run(Options options, std::unique_ptr<card::Device> device)
      : options_(std::move(options)), device_(std::move(device)) {
    options_.picture_memory = std::min(options_.picture_memory, free_memory() / 4);
  }

  Result<> run() {
    // None around it: a project that was moved away must not begin again in its old place.
    std::error_code ignored;  // an export will tell
    std::filesystem::create_directory(options_.export_folder, ignored);
    say("Loading dataset");
    auto dataset = read_dataset(options_.dataset);
    if (!dataset) return fail("Failed to load dataset: " + dataset.error().detail());
    hold_out(*dataset);
    limit_splats();
    auto photos = Photos::open(views_, options_.max_resolution, alpha(), options_.picture_memory,
                               options_.seed);
    if (!photos) return fail("Failed to load dataset: " + photos.error().detail());
    const StoredModel first = TRY(first_model(*dataset, *photos));
    say("Trainer preparation started");
    const float size = scene_size(first.splats, views_);
    Trainer trainer(options_, first, size, TRY(open_backend(first.splats)));
    say("Start training loop");
    TRY(train(trainer, *photos));
    say("Training loop completed");
    return {};
  }

 private:
  Alpha alpha() const {
    return options_.alpha_mode == "masked" ? Alpha::kMasked : Alpha::kTransparent;
  }

  Result<std::unique_ptr<Backend>> open_backend(const Model& model) {
    if (device_) return card::CardBackend::open(std::move(device_), model, views_.size());
    return std::make_unique<Processor>(model, views_.size());
  }

  void hold_out(Dataset& dataset) {
    for (size_t i = 0; i < dataset.views.size(); ++i) {
      const bool test = options_.test_every_view > 0 && i % options_.test_every_view == 0 &&
                        dataset.views.size() > 1;
      (test ? test_views_ : views_).push_back(dataset.views[i]);
    }
  }

  void limit_splats() {
    uint64_t pixels = 0;
    for (const View& view : views_)
      pixels = std::max(pixels, training_camera(view, options_.max_resolution).pixels());
    const uint64_t wanted = options_.max_splats;
    options_.max_splats = room_for_splats(wanted, pixels, device_.get());
    if (options_.max_splats < wanted) wanted_splats_ = wanted;
  }

  Result<StoredModel> first_model(const Dataset& dataset, const Photos& photos) {
    const auto start = Clock::now();
    StoredModel model;
    if (!dataset.initial_model.empty()) {
      say("Loading initial splats");
      auto stored = read_model(dataset.initial_model);
      if (!stored) return fail("Failed to load dataset: " + stored.error().detail());
      model = *std::move(stored);
    } else {
      say("Initial splat initialization started");
      auto points = TRY(fill_gaps(dataset.points, photos));
      points.resize(std::clamp<size_t>(options_.max_splats, dataset.points.size(), points.size()));
      model.splats = model_from_points(points);
    }
    if (model.splats.empty())
      return fail("Failed to load dataset: there are no points to start from");
    say("Initial splats initialized in {:.2f}s: {} splats", seconds_since(start),
        model.splats.size());
    return model;
  }

  Result<> train(Trainer& trainer, Photos& photos) {
    const auto start = Clock::now();
    auto last_line = start;
    uint64_t last_step = 0;
    while (trainer.steps() < options_.total_steps) {
      const auto photo = TRY(photos.next());
      // Early steps look at photos of half the size: what they find is coarse anyway.
      const auto& [camera, picture] = trainer.progress() < kCoarseShare ? photo->half : photo->full;
      const float loss = TRY(trainer.step(camera, picture, photo->index));
      const uint64_t step = trainer.steps();
      if (step == 1) say("First training step started");
      if (step % options_.refine_every == 0) {
        TRY(trainer.refine());
        say("Refine iter {}, {} splats", step, trainer.splats());
        if (wanted_splats_ && trainer.splats() >= options_.max_splats) {
          say("Model limited by memory: {} of {} splats", trainer.splats(), *wanted_splats_);
          wanted_splats_.reset();
        }
      }
      const bool last = step == options_.total_steps;
      if (last || seconds_since(last_line) > 2) {
        const double speed = double(step - last_step) / seconds_since(last_line);
        last_line = Clock::now(), last_step = step;
        say("Training progress: iteration={} total={} lod=0 loss={:.4f} steps_per_second={:.1f} "
            "remaining={:.0f}s",
            step, options_.total_steps, loss, speed, double(options_.total_steps - step) / speed);
      }
      if (last || step % options_.export_every == 0) TRY(save(trainer, last));
      if (!test_views_.empty() && (last || step % options_.test_every_step == 0)) {
        TRY(test(trainer, seconds_since(start)));
      }
    }
    return {};
  }

  Result<> test(const Trainer& trainer, double elapsed) const {
    say("Running evaluation for iteration {}", trainer.steps());
    const Model model = TRY(trainer.model());
    Quality total{};
    Renderer renderer;
    for (const View& view : test_views_) {
      const Camera camera = training_camera(view, options_.max_resolution);
      const Picture photo = TRY(read_picture(view, camera, alpha()));
      const Image& rendered = renderer.render(model, camera, trainer.degree());
      const auto [psnr, ssim] = judge(rendered, photo);
      total.psnr += psnr / double(test_views_.size());
      total.ssim += ssim / double(test_views_.size());
      if (options_.save_tests) {
        const std::string name = Path(view.name).stem().native();
        TRY(kit::write_png(
            options_.export_folder / fmt::format("eval_{}_{}.png", trainer.steps(), name),
            side_by_side(photo, rendered)));
      }
    }
    say("PSNR {:.3f}, ssim {:.4f} after {:.0f}s", total.psnr, total.ssim, elapsed);
    return {};
  }

  Result<> save(const Trainer& trainer, bool last) const {
    std::string name = options_.export_name;
    if (const size_t place = name.find("{iter}"); place != name.npos) {
      name.replace(place, 6, std::to_string(trainer.steps()));
    }
    say("Export started: {}", name);
    const auto written =
        write_model(options_.export_folder / name, TRY(trainer.model()), options_.sh_degree);
    if (written) {
      say("Export succeeded: {}", name);
      return {};
    }
    std::string error = fmt::format("Export at iteration {} failed: {}: {}", trainer.steps(), name,
                                    written.error().detail());
    if (const auto number = written.error().os_error()) {
      error += fmt::format(" (os error {})", *number);
    }
    if (last) return fail(error);
    say("{}", error);
    return {};
  }

  Options options_;
  std::unique_ptr<card::Device> device_;   // until the training has it
  std::optional<uint64_t> wanted_splats_;  // where there is too little memory for them
  std::vector<View> views_, test_views_;
};

int main(int argc, char** argv) {
  Options options;
  if (const auto status = parse_options(argc, argv, options)) return *status;
  say("GPU initialization started");
  const Adapters adapters = find_adapters();
  for (const std::string& card : adapters.refused) say("Not used: {}", card);
  if (!adapters.wanted) {
    std::vector<std::string> all;
    for (const Adapter& adapter : adapters.all) all.push_back(adapter.info());
    fmt::print(stderr, "No such adapter; available adapters [{}]\n", torvane::join(all, ", "));
    return 1;
  }
  const Adapter& adapter = *adapters.wanted;
  say("Created wgpu compute server on device {}", adapter.info());
  say("Trains on {}: {}", adapter.name, adapters.reason());
  std::unique_ptr<card::Device> device;
  if (adapter.card) {
    auto opened = card::Device::open(*adapter.card);
    if (!opened) {
      fmt::print(stderr, "GPU initialization failed: {}\n", opened.error().detail());
      return 1;
    }
    device = *std::move(opened);
  }
  say("GPU initialization completed: backend={} device={} type={} driver_info={}",
      adapter.backend(), adapter.name, adapter.kind, adapter.driver_info);
  Run run(options, std::move(device));
  const auto result = run.run();
  if (!result) {
    fmt::print(stderr, "{}\n", result.error().detail());
    return 1;
  }
  say("Done training!");
  return 0;
}

}  // namespace
}  // namespace trainer

int main(int argc, char** argv) { return trainer::main(argc, argv); }
