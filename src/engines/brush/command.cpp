#include "engines/brush/command.h"

#include "engines/arguments.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

constexpr uint32_t kHighestShDegree = 3;

using Arguments = std::vector<std::string>;

void add_warm_start(Arguments& arguments, const WarmStartParameters& start) {
  add_option(arguments, "--growth-start-iter", start.growth_start);
  add_option(arguments, "--sh-degree", start.sh_degree);
  add_option(arguments, "--lr-mean", start.lr_mean);
  add_option(arguments, "--lr-mean-end", start.lr_mean_end);
  add_option(arguments, "--lr-coeffs-dc", start.lr_coeffs_dc);
  add_option(arguments, "--lr-opac", start.lr_opac);
  add_option(arguments, "--lr-scale", start.lr_scale);
  add_option(arguments, "--lr-rotation", start.lr_rotation);
  add_option(arguments, "--mean-noise-weight", start.mean_noise_weight);
}

// The model to begin with grows as a new one does, and its colours stay as rich as they are.
void add_initial_model(Arguments& arguments, uint32_t sh_degree) {
  add_option(arguments, "--growth-start-iter", 0);
  add_option(arguments, "--sh-degree", sh_degree);
}

void add_preset(Arguments& arguments, const presets::BrushTrainingPreset& preset) {
  add_option(arguments, "--total-train-iters", preset.total_steps);
  add_option(arguments, "--max-resolution", preset.max_resolution);
  add_option(arguments, "--refine-every", preset.refine_every);
  add_option(arguments, "--max-splats", preset.max_splats);
  if (const auto& growth = preset.densification) {
    add_option(arguments, "--growth-grad-threshold", growth->growth_grad_threshold);
    add_option(arguments, "--growth-select-fraction", growth->growth_select_fraction);
    add_option(arguments, "--growth-stop-iter", growth->growth_stop_iter);
  }
}

// The faces of panoramas: six times as many images, which don't all have to be in memory.
bool is_large_dataset(const Path& folder) {
  return platform::path_exists(folder / "manifest.json") &&
         platform::path_exists(folder / "signature.json");
}

}  // namespace

Result<std::vector<std::string>> build_trainer_arguments(const BrushTraining& training) {
  Arguments arguments;
  if (training.warm_start) {
    add_warm_start(arguments, *training.warm_start);
  } else if (const auto degree = training.initial_sh_degree) {
    if (degree > kHighestShDegree) return fail("Unsupported initialization SH degree");
    add_initial_model(arguments, *degree);
  }
  add_preset(arguments, training.preset);
  if (is_large_dataset(training.dataset))
    add_option(arguments, "--max-scene-batch-cache-size", "2GiB");
  add_option(arguments, "--export-every", training.preset.total_steps);  // once, at the end
  add_option(arguments, "--export-path", training.export_folder);
  add_option(arguments, "--export-name", kTrainerExport);
  arguments.push_back(argument_text(training.dataset));
  if (training.alpha != AlphaInterpretation::kRuntimeDefault)
    add_option(arguments, "--alpha-mode", name_of(training.alpha));
  return arguments;
}

std::vector<std::pair<std::string, std::string>> build_trainer_environment(const TrainingGpu& gpu) {
  std::vector<std::pair<std::string, std::string>> environment;
  if (gpu.brush_device) environment.emplace_back("CUBECL_WGPU_DEFAULT_DEVICE", *gpu.brush_device);
  std::string log(kTrainerLogTargets);
  if (const char* ours = std::getenv("RUST_LOG"); ours && *ours)
    log = fmt::format("{},{}", ours, log);
  environment.emplace_back("RUST_LOG", std::move(log));
  if (!std::getenv("RUST_BACKTRACE")) environment.emplace_back("RUST_BACKTRACE", "1");
  return environment;
}

}  // namespace torvane::engines
