// Is the reconstruction good enough to train from?
#include <set>

#include "pipeline/reshoot/connection_proof.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/stages/publication.h"
#include "pipeline/stages/reconstruction.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/capture_messages.h"
#include "pipeline/state/discarded_work.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/registration.h"

namespace torvane::pipeline {
namespace {

// Of the sources with pictures, without the finished project that others are added to.
struct Joined {
  size_t sources = 0;
  size_t missing = 0;  // none of their pictures is in the model
};

// Each source's share of the model, also kept with the source.
Result<Joined> count_joined_sources(Run& run) {
  const auto registered = TRY(reconstruction::read_registered_names(run.authoritative_model()));
  Joined joined;
  for (PreparedCapture& source : run.inputs().sources) {
    source.adopted = std::ranges::count_if(
        source.names, [&](const std::string& name) { return registered.contains(name); });
    if (source.id == kBaseProjectId || source.names.empty()) continue;
    ++joined.sources;
    joined.missing += source.adopted == 0;
  }
  run.inputs().source_adoption = build_source_adoption(run.inputs().sources);
  return joined;
}

Result<reconstruction::SparseRegistration> count_registered(const Run& run) {
  return reconstruction::check_sparse_registration(run.authoritative_model(),
                                                   count_pictures(run.inputs().sources));
}

// Photos that were taken far apart have few points in common at first sight. Videos get more frames
// instead.
Result<bool> joined_badly(const Run& run) {
  const auto& sources = run.inputs().sources;
  if (sources.size() != 1 || sources[0].video || sources[0].id == kBaseProjectId) return false;
  return TRY(count_registered(run)).below_minimum();
}

// Every step is saved before the next begins: whatever ends the run, the next one neither repeats a
// finished step nor takes the old model for the new one.
Result<> match_more(Run& run) {
  PipelineStateFile& state = run.state;
  state.matching_complete = state.reconstruction_complete = false;
  forget_trained_model(state);
  state.gps.reset();
  state.stage = PipelineStage::kMatching;
  run.inputs().expanded_matching = true;
  TRY(save_checkpoint(run));
  TRY(match_pictures(run));
  state.matching_complete = true;
  state.stage = PipelineStage::kReconstructing;
  return {};
}

Result<> reconstruct_again(Run& run) {
  run.state.reconstruction_complete = false;
  TRY(save_checkpoint(run));
  TRY(reconstruct(run));
  run.state.reconstruction_complete = true;
  return save_checkpoint(run);
}

enum class Verdict { kAccepted, kRefused, kNothingNew };

Verdict judge(const Run& run, const Joined& joined) {
  const bool nothing_new = joined.sources > 0 && joined.missing == joined.sources;
  const auto& plan = run.inputs().execution_plan;
  if (!plan) return nothing_new && run.state.reshoot ? Verdict::kNothingNew : Verdict::kAccepted;
  if (nothing_new && plan->success.require_any_new_source) return Verdict::kNothingNew;
  const bool enough = joined.missing == 0 || plan->success.allow_partial_new_sources;
  return enough ? Verdict::kAccepted : Verdict::kRefused;
}

Result<> report_registration(const Run& run) {
  const auto found = TRY(count_registered(run));
  run.context.report({.stage = PipelineStage::kValidatingReconstruction,
                      .fraction = 1.0F,
                      .message = fmt::format("注册 {}/{} 张 · 三维点 {}", found.registered_images,
                                             found.input_images, found.points),
                      .current = found.registered_images,
                      .total = found.input_images,
                      .unit = "images"});
  const auto joined = registration_of_joined(run.inputs(), found);
  for (const auto& warning :
       {partial_capture_warning(run.inputs()), low_registration_warning(joined),
        failed_bridge_warning(run.inputs(), run.state.bridge_backfill, joined),
        mirrored_photos_warning(run.inputs(), run.paths.frames_dir, run.authoritative_model()),
        one_place_warning(run.database())})
    if (warning)
      run.context.report({.stage = PipelineStage::kValidatingReconstruction,
                          .message = *warning,
                          .warning = true});
  return {};
}

}  // namespace

Result<> accept_reconstruction(Run& run) {
  if (run.inputs().imported_reconstruction) return {};
  run.report(PipelineStage::kValidatingReconstruction, "正在核验注册率和三维点", 0);
  while (true) {
    const Joined joined = TRY(count_joined_sources(run));
    if (!run.inputs().expanded_matching && (joined.missing > 0 || TRY(joined_badly(run)))) {
      TRY(match_more(run));
      TRY(reconstruct_again(run));
      continue;
    }
    const Verdict verdict = judge(run, joined);
    if (verdict == Verdict::kAccepted) {
      TRY(record_connection_proof(run, run.authoritative_model()));
      return report_registration(run);
    }
    if (verdict == Verdict::kRefused || !take_reconstruction_fallback(run))
      return captures_not_joined_error();
    TRY(reconstruct_again(run));
  }
}

}  // namespace torvane::pipeline
