#include "trainer/options.h"

#include <CLI/CLI.hpp>

namespace trainer {

std::optional<int> parse_options(int argc, char** argv, Options& o) {
  CLI::App app(
      "Trains a Gaussian-splat model from photos whose cameras are known: on the best graphics "
      "card, "
      "or on the one that CUBECL_WGPU_DEFAULT_DEVICE names, such as DiscreteGpu(256).",
      "brush_app");
  app.set_version_flag("--version", "brush-cli 1.0.0");
  app.option_defaults()->always_capture_default()->multi_option_policy(
      CLI::MultiOptionPolicy::TakeLast);
  app.add_option("dataset", o.dataset,
                 "Folder with images, sparse/0 and perhaps masks and init.ply")
      ->required();
  app.add_option("--seed", o.seed, "Begins the random numbers");

  app.add_option("--total-train-iters", o.total_steps, "Steps of training; each looks at one photo")
      ->check(CLI::PositiveNumber)
      ->group("Training");
  app.add_option("--max-resolution", o.max_resolution,
                 "Longer side of the photos; larger ones shrink")
      ->check(CLI::PositiveNumber)
      ->group("Training");
  app.add_option("--sh-degree", o.sh_degree, "How much a colour may depend on the direction")
      ->check(CLI::Range(0, kMaxDegree))
      ->group("Training");
  app.add_option("--alpha-mode", o.alpha_mode,
                 "What transparent pixels mean: not looked at, or nothing there")
      ->check(CLI::IsMember({"masked", "transparent"}))
      ->group("Training");
  app.add_option("--max-scene-batch-cache-size", o.picture_memory,
                 "Memory for photos; where it is little they are packed, or read again each time")
      ->transform(CLI::AsSizeValue(false))
      ->group("Training");

  app.add_option("--refine-every", o.refine_every, "Steps between refinements")
      ->check(CLI::PositiveNumber)
      ->group("Growth");
  app.add_option("--max-splats", o.max_splats, "The model never grows beyond")->group("Growth");
  app.add_option("--growth-grad-threshold", o.growth_threshold,
                 "Splats that the photos pull at more than this may divide")
      ->group("Growth");
  app.add_option("--growth-select-fraction", o.growth_share, "This share of them does")
      ->check(CLI::Range(0.0, 1.0))
      ->group("Growth");
  app.add_option("--growth-start-iter", o.growth_start, "First step with growth")->group("Growth");
  app.add_option("--growth-stop-iter", o.growth_stop,
                 "Last step with growth; half of all steps when not given")
      ->group("Growth");

  app.add_option("--lr-mean", o.rate_mean, "For positions")->group("Learning rates");
  app.add_option("--lr-mean-end", o.rate_mean_end, "For positions, at the end")
      ->group("Learning rates");
  app.add_option("--lr-coeffs-dc", o.rate_color, "For colours")->group("Learning rates");
  app.add_option("--lr-opac", o.rate_opacity, "For opacities")->group("Learning rates");
  app.add_option("--lr-scale", o.rate_scale, "For sizes")->group("Learning rates");
  app.add_option("--lr-rotation", o.rate_rotation, "For rotations")->group("Learning rates");
  app.add_option("--mean-noise-weight", o.noise, "Random movement of faint splats")
      ->group("Learning rates");

  app.add_option("--export-every", o.export_every, "Steps between exports")
      ->check(CLI::PositiveNumber)
      ->group("Export");
  app.add_option("--export-path", o.export_folder, "Folder for exports")->group("Export");
  app.add_option("--export-name", o.export_name, "File name; {iter} becomes the step")
      ->group("Export");

  app.add_option("--eval-split-every", o.test_every_view,
                 "Holds every so many-th photo out of training to judge the model by")
      ->check(CLI::Range(2, 1'000'000))
      ->group("Evaluation");
  app.add_option("--eval-every", o.test_every_step, "Steps between evaluations")
      ->check(CLI::PositiveNumber)
      ->group("Evaluation");
  app.add_flag("--eval-save-to-disk", o.save_tests,
               "Writes photo and rendered picture, side by side")
      ->group("Evaluation");

  try {
    app.parse(argc, argv);
  } catch (const CLI::ParseError& error) {
    return app.exit(error);
  }
  if (app.count("--growth-stop-iter") == 0) o.growth_stop = o.total_steps / 2;
  return std::nullopt;
}

}  // namespace trainer
