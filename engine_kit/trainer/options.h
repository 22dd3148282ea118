// The command line.
#pragma once

#include <optional>
#include <string>

#include "base/paths.h"
#include "trainer/splat.h"

namespace trainer {

struct Options {
  torvane::Path dataset;
  uint64_t seed = 42;

  uint64_t total_steps = 30000;
  uint32_t max_resolution = 1920;
  int sh_degree = kMaxDegree;

  uint64_t refine_every = 200;
  uint64_t growth_start = 0, growth_stop = 0;
  float growth_threshold = 0.003f, growth_share = 0.2f;
  uint64_t max_splats = 10'000'000;

  // How far a value moves in a step; the mean's is in parts of the scene's size. All fall evenly,
  // by logarithm: the mean's to its end, the others to a tenth.
  double rate_mean = 1e-3, rate_mean_end = 1e-5;
  double rate_color = 0.02, rate_opacity = 0.025, rate_scale = 0.04, rate_rotation = 0.01;
  float noise = 0;

  std::string alpha_mode;  // masked, transparent or empty
  uint64_t picture_memory = 4ull << 30;

  uint64_t export_every = 5000;
  torvane::Path export_folder = ".";
  std::string export_name = "export_{iter}.ply";

  uint64_t test_every_view = 0;  // these are held out of training
  uint64_t test_every_step = 1000;
  bool save_tests = false;
};

// The exit status where the program has nothing more to do.
std::optional<int> parse_options(int argc, char** argv, Options& options);

}  // namespace trainer
