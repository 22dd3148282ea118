// generation_trial FOLDER [CAPTURE...]: makes the project FOLDER from the captures and generates
// its model, or goes on with the project that is there. Says how much of the time the engines
// worked, and how much memory the program itself took. KESTRANO_PIPELINE_CONFIG names the settings.
//
// bench/killed_generation.py kills it again and again, and bench/placed_models.py compares the
// models of photos that know their positions with the scene.
#include <fmt/format.h>
#include <sys/resource.h>

#include <csignal>

#include "base/time.h"
#include "json/file.h"
#include "pipeline/dispatch.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/state/project_creation.h"
#include "platform/files.h"
#include "presets/current_config.h"
#include "project/project_metadata.h"

namespace torvane::pipeline {
namespace {

using Clock = std::chrono::steady_clock;

double seconds_since(Clock::time_point start) {
  return std::chrono::duration<double>(Clock::now() - start).count();
}

Result<> make_project(const Path& folder, const std::vector<Path>& captures) {
  std::vector<CaptureInput> materials = TRY(classify_input_paths(captures));
  for (CaptureInput& material : materials)
    material.identity = TRY(compute_input_identity(material.source));
  PipelineStateFile state;
  state.ordinary_image_preparation_version = 1;
  state.camera_grouping_policy_version = 2;
  state.ba_policy_version = 1;
  state.planner_enabled = true;
  state.generation_policy = presets::GenerationPolicy();
  state.inputs = InputCheckpoint{.camera_grouping_policy_version = 2,
                                 .ordinary_image_preparation_version = 1,
                                 .request = {CaptureInputs{.items = std::move(materials)}}};
  TRY(create_project_folder({.name = "trial", .folder = folder}, std::move(state)));
  return {};
}

Result<> run(const Path& folder, const std::vector<Path>& captures) {
  TRY(presets::initialize_pipeline_config());
  if (!platform::path_exists(folder / "state.json")) TRY(make_project(folder, captures));
  const auto project = TRY(json::read_file<project::ProjectMetadata>(folder / "project.json"));

  double engines = 0;
  Clock::time_point begun;
  process::RunContext context;
  context.events = [&](const process::ProcessEvent& event) {
    if (std::holds_alternative<process::LogOpened>(event)) begun = Clock::now();
    if (std::holds_alternative<process::Exited>(event) && begun != Clock::time_point())
      engines += seconds_since(std::exchange(begun, {}));
  };
  const auto start = Clock::now();
  const PipelineResult result =
      TRY(dispatch_generation_run({.paths = project::build_project_paths(project.id, folder),
                                   .engines = engines::resolve_engine_dir(),
                                   .run_id = {}},
                                  context));
  const double all = seconds_since(start);
  rusage used = {};
  ::getrusage(RUSAGE_SELF, &used);
  fmt::print(
      "{} splats, {} of {} pictures\n{:.1f} s, {:.1f} s of it in engines: {:.1f} % more\n"
      "{} MB of memory\n",
      result.splat_count, result.registered_images, result.input_images, all, engines,
      100 * (all - engines) / std::max(engines, 0.001), used.ru_maxrss / 1024);
  return {};
}

}  // namespace
}  // namespace torvane::pipeline

int main(int count, char** arguments) {
  if (count < 2) return 2;
  std::vector<torvane::Path> captures;
  for (int i = 2; i < count; ++i) captures.push_back(std::filesystem::absolute(arguments[i]));
  const auto done = torvane::pipeline::run(std::filesystem::absolute(arguments[1]), captures);
  if (!done) fmt::print(stderr, "{}\n", done.error().text());
  return done ? 0 : 1;
}
