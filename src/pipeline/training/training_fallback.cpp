#include "pipeline/training/training_fallback.h"

#include "activity/redaction.h"
#include "base/cut_text.h"
#include "pipeline/state/discarded_work.h"
#include "pipeline/training/trainer_run.h"

namespace torvane::pipeline {

Result<bool> take_training_fallback(Run& run, const Error& failure) {
  PipelineStateFile& state = run.state;
  auto& plan = state.inputs->execution_plan;
  if (!plan || !plan->fallback.allow_algorithm_fallback ||
      plan->fallback.training_fallbacks_used > 0)
    return false;
  engines::BrushTrainingCheckpoint& training = state.brush_training;
  if (ran_out_of_graphics_memory(failure)) {
    auto smaller = TRY(smaller_trainer_settings(run, failure));
    if (!smaller && std::holds_alternative<SparsePointsSeed>(plan->training_seed.value))
      return false;
    if (smaller) training.resolved = std::move(smaller);
  } else {
    training.resolved.reset();
    training.initial_resolved.reset();
  }

  plan->fallback.training_fallbacks_used = 1;
  plan->training_seed = {SparsePointsSeed()};
  if (ReshootRecipe* recipe = reshoot_recipe(state)) {
    ++recipe->training_fallbacks;
    recipe->actual.training = TrainingMode::kCold;
    recipe->warm_parameters.reset();
  }
  training.fine_splat_budget.reset();
  forget_trained_model(state);
  return true;
}

Error with_earlier_failure(const Run& run, const Error& error,
                           const std::optional<Error>& earlier) {
  if (!earlier || error.is_cancelled()) return error;
  constexpr size_t kMostBytes = 2048;
  const std::string text = activity::redact_log_text(
      earlier->text(), activity::collect_private_tokens({run.paths.root}));
  return error.with_context("#previous_attempt_context_only=true\n" +
                            std::string(first_bytes(text, kMostBytes)));
}

}  // namespace torvane::pipeline
