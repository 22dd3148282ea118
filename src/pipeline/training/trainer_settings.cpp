#include "pipeline/training/trainer_settings.h"

#include "pipeline/artifacts/training_dataset.h"
#include "pipeline/training/model_coverage.h"
#include "presets/panorama_preset.h"
#include "presets/smaller_training.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

using presets::ResolvedBrushTrainingPreset;

// Generations before these versions of the policy were trained with the profile's limit alone.
bool has_splat_budget(const PipelineStateFile& state) {
  const uint32_t last_without = state.preset == Quality::kHigh ? 1 : 6;
  return state.generation_policy && state.generation_policy->version > last_without;
}

class Settings {
 public:
  Settings(Run& run, std::optional<uint64_t> memory_mib,
           const std::optional<TrustedInitialization>& initialization)
      : run_(run), state_(run.state), memory_mib_(memory_mib) {
    if (!initialization) return;
    initial_splats_ = initialization->identity.splat_count;
    new_splats_ = initialization->new_splats;
  }

  Result<ResolvedBrushTrainingPreset> resolve() {
    const TrainingDataset dataset = TRY(load_dataset_description(run_.dataset())).dataset;
    sparse_points_ = TRY(reconstruction::read_colmap_count_header(model_ / "points3D.bin"));
    if (dataset.has_erp) return panorama_settings(dataset.max_edge);
    if (!state_.planner_enabled)
      return presets::quality_brush_preset(state_.preset, false, memory_mib_, dataset.max_edge);

    if (!state_.resolution_plan) TRY(plan_resolution());
    if (has_splat_budget(state_) && !state_.brush_training.fine_splat_budget)
      state_.brush_training.fine_splat_budget =
          TRY_CONTEXT(splat_budget(),
                      "training_preparation_operation=calculate_splat_budget\n"
                      "path_role=training_images_and_model\nio_substep=read_and_validate");
    auto resolved = TRY(presets::resolve_generation_splat_budget(
        state_.preset, memory_mib_, *state_.resolution_plan,
        state_.brush_training.fine_splat_budget, sparse_points_, initial_splats_));
    make_room_for_new_splats(resolved);
    return resolved;
  }

 private:
  // Flat pictures among the faces may be larger than any of them.
  Result<ResolvedBrushTrainingPreset> panorama_settings(uint32_t max_edge) const {
    const uint32_t edge = presets::quality_brush_preset(state_.preset, true, memory_mib_, max_edge)
                              .preset.max_resolution;
    const uint64_t initial = initial_splats_.value_or(sparse_points_);
    if (state_.planner_enabled)
      return presets::check_generation_policy_limits(state_.preset, memory_mib_, edge,
                                                     sparse_points_, initial);
    return presets::check_initialization_within_budget(state_.preset, false, memory_mib_, edge,
                                                       initial);
  }

  // The model that they join fills what it is worth. Each new splat may become as many as a sparse
  // point of that model has become.
  void make_room_for_new_splats(ResolvedBrushTrainingPreset& resolved) const {
    std::optional<uint32_t>& limit = resolved.preset.max_splats;
    if (!limit || new_splats_ == 0 || new_splats_ >= sparse_points_) return;
    const uint64_t old_splats = *initial_splats_ - new_splats_;
    const uint64_t room = new_splats_ * old_splats / (sparse_points_ - new_splats_);
    const uint64_t most = resolved.configured_max_splats.value_or(UINT32_MAX);
    limit = std::max(*limit, static_cast<uint32_t>(std::min(*initial_splats_ + room, most)));
  }

  Result<> plan_resolution() {
    const auto cameras = TRY(reconstruction::read_colmap_cameras(model_));
    const auto& largest = std::ranges::max(
        cameras, {}, [](const auto& camera) { return std::max(camera.width, camera.height); });
    state_.resolution_plan = presets::select_initial_brush_profile(
        state_.preset, memory_mib_, static_cast<uint32_t>(largest.width),
        static_cast<uint32_t>(largest.height), false);
    return {};
  }

  Result<presets::FineSplatBudget> splat_budget() const {
    return compute_splat_budget(
        TRY(measure_model_coverage(model_, run_.cancel())), run_.dataset() / "images",
        state_.preset, state_.resolution_plan->brush_initial_max_resolution, run_.cancel());
  }

  Run& run_;
  PipelineStateFile& state_;
  const std::optional<uint64_t> memory_mib_;
  std::optional<uint64_t> initial_splats_;
  uint64_t new_splats_ = 0;
  const Path model_ = run_.dataset() / "sparse/0";
  uint64_t sparse_points_ = 0;
};

// Earlier versions kept in the settings how many splats the memory had room for. That says nothing
// of the next training, and a model that it goes on with may have more.
void restore_splat_limit(engines::BrushTrainingCheckpoint& training,
                         std::optional<uint64_t> initial_splats) {
  std::optional<ResolvedBrushTrainingPreset>& settings = training.resolved;
  const auto& first = training.initial_resolved;
  if (!settings || !first) return;
  if (settings->profile == first->profile) {
    settings->preset.max_splats = first->preset.max_splats;
  } else if (initial_splats && settings->preset.max_splats < initial_splats) {
    const auto smaller =
        presets::oom_retry_preset(*first, training.oom_retry_source_count, *initial_splats);
    if (smaller && smaller->profile == settings->profile) settings = smaller;
  }
}

}  // namespace

Result<> settle_trainer_settings(Run& run, std::optional<uint64_t> memory_mib,
                                 const std::optional<TrustedInitialization>& initialization) {
  engines::BrushTrainingCheckpoint& training = run.state.brush_training;
  restore_splat_limit(training, initialization ? std::optional(initialization->identity.splat_count)
                                               : std::nullopt);
  if (!training.resolved)
    training.resolved = TRY(Settings(run, memory_mib, initialization).resolve());
  if (!training.initial_resolved) training.initial_resolved = training.resolved;
  const auto limit = training.resolved->preset.max_splats;
  if (limit && initialization && *limit < initialization->identity.splat_count)
    return fail(training.oom_retry_started
                    ? "Initialization exceeds the saved OOM retry budget"
                    : "Saved Splat budget cannot contain the validated initialization without "
                      "discarding points");
  return {};
}

}  // namespace torvane::pipeline
