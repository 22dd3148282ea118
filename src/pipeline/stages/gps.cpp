// Places the sparse model where the photos were taken.
#include <set>

#include "base/text.h"
#include "pipeline/gps/gps_reconstruction.h"
#include "pipeline/gps/gps_records.h"
#include "pipeline/gps/true_scale.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/reconstruction.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/discarded_work.h"
#include "platform/files.h"
#include "project/document.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {
namespace {

constexpr const char* kWithoutGps = "GPS 辅助未启用，已切换为不使用 GPS 的生成方式。";

void tell(const Run& run, std::string message) {
  run.context.report({.stage = PipelineStage::kReconstructing, .message = std::move(message)});
}
void warn(const Run& run, std::string message) {
  run.context.report(
      {.stage = PipelineStage::kReconstructing, .message = std::move(message), .warning = true});
}

// An addition to a model in true scale keeps that, whatever becomes of its own positions.
void warn_of_scale(const Run& run) {
  if (!run.state.gps->has_true_scale) warn(run, kWithoutGps);
}

void tell_without_gps(const Run& run, std::string_view reason) {
  warn(run, fmt::format("[GPS] Reverting to the original non-GPS reconstruction: {}", reason));
  warn_of_scale(run);
}

// For good: with the same positions and the same model it would end in the same way.
void revert_to_non_gps_reconstruction(Run& run, std::string_view reason) {
  run.state.gps->status = "fallback";
  tell_without_gps(run, reason);
}

// The captures of which some photos know their place.
std::vector<std::string> detected_sources(const InputCheckpoint& inputs,
                                          const std::vector<GpsRecord>& records) {
  std::set<std::string_view> placed;
  for (const GpsRecord& record : records) placed.insert(record.name);
  std::vector<std::string> ids;
  for (const PreparedCapture& source : inputs.sources)
    if (std::ranges::any_of(source.names, [&](const auto& name) { return placed.contains(name); }))
      ids.push_back(source.id);
  return ids;
}

// What an earlier run has come to, where it had the same positions and the same model.
Result<bool> keep_outcome(const Run& run, const GpsCheckpoint& attempt) {
  const GpsCheckpoint& gps = *run.state.gps;
  if (gps.fingerprint != attempt.fingerprint || gps.input_identity != attempt.input_identity)
    return false;
  if (gps.status == "fallback") warn_of_scale(run);
  if (gps.status == "fallback" || gps.status == "absent") return true;
  if (gps.status == "pending") return false;
  const auto model = current_sparse_model(run);
  TRY(run.cancel().check());
  if (!model) return false;
  tell(run, "[GPS] Reusing validated local GPS reconstruction cache");
  return true;
}

Result<> place_model(Run& run, GpsManifest manifest, bool keeps_origin) {
  tell(run, "[GPS] detected");
  GpsCheckpoint& gps = *run.state.gps;
  GpsRequest request{.mapper = TRY(mapper_command(run))};
  // A model that has its place keeps it, also where the new photos don't help.
  gps.has_true_scale = keeps_origin && request.mapper.input_model;
  const bool true_scale = has_metric_gps_reference(manifest.records, *manifest.origin);
  if (!true_scale && !has_sufficient_gps_geometry(manifest.records, *manifest.origin)) {
    revert_to_non_gps_reconstruction(run, "insufficient GPS geometry or positioning accuracy");
    return {};
  }
  request.manifest = std::move(manifest);
  request.true_scale = true_scale;
  const auto made = TRY(run_gps_reconstruction(run, request));
  if (!made) {
    revert_to_non_gps_reconstruction(run, "native GPS alignment did not pass validation");
    return {};
  }
  gps.output_identity = TRY(reconstruction::hash_sparse_model_files(made->model, run.cancel()));
  gps.transform = made->transform;
  gps.status = made->transform ? "complete" : "matching";
  gps.has_true_scale |= made->transform.has_value();
  tell(run, true_scale
                ? "[GPS] Validated local metric georeference; north and scale are estimates, not "
                  "survey guarantees"
                : "[GPS] GPS used only for matching candidates; no new geographic orientation or "
                  "metric scale");
  return {};
}

Result<> evaluate_gps_outcome(Run& run) {
  const GpsPositions found = TRY(gather_gps_records(run));
  run.inputs().gps_assistance =
      GpsAssistance{.detected_source_ids = detected_sources(run.inputs(), found.records)};
  if (!found.records.empty())
    run.report(PipelineStage::kReconstructing, "正在按照片的拍摄位置放置模型");
  GpsCheckpoint attempt{.fingerprint = TRY(gps_records_fingerprint(found.records))};
  if (!found.records.empty()) {
    const std::string model =
        TRY(reconstruction::hash_sparse_model_files(run.authoritative_model(), run.cancel()));
    attempt.input_identity = TRY(gps_input_identity(model, found.origin));
  }
  if (TRY(keep_outcome(run, attempt))) return {};

  GpsManifest manifest{.records = found.records,
                       .origin = choose_gps_origin(found.origin, found.records)};
  attempt.manifest_identity = TRY(gps_manifest_identity(manifest));
  const Path file = gps_manifest_path(run.paths.work_dir);
  TRY(platform::remove_tree(file.parent_path()));  // never beside the state of another attempt
  run.state.gps = std::move(attempt);
  forget_trained_model(run.state);
  TRY(save_checkpoint(run));  // from here on the earlier model is nobody's
  TRY(platform::create_folders(file.parent_path()));
  TRY(project::save_json_document(file, manifest));
  if (!manifest.records.empty())
    return place_model(run, std::move(manifest), found.origin.has_value());
  run.state.gps->status = "absent";
  return {};
}

// Nothing else could go on either.
bool ends_run(const Error& error) {
  const EngineFailure* failure = error.engine_failure();
  return error.is_cancelled() || error.io_kind() == IoKind::kStorageFull ||
         (failure && failure->failure_class == FailureClass::kMapperStorage);
}

// COLMAP has found no way to place the model.
bool is_refusal(const Error& error) {
  const EngineFailure* failure = error.engine_failure();
  if (!failure || failure->termination.exit_code != 1) return false;
  const std::string said = lower_ascii(failure->detail);
  return said.contains("alignment failed") || said.contains("not enough") ||
         said.contains("insufficient");
}

}  // namespace

Result<> apply_gps(Run& run) {
  auto& gps = run.state.gps;
  if (!gps || gps->version != 1) gps = GpsCheckpoint();  // another version's says nothing here
  if (gps->status == "fallback" && gps->database_recovery_visual_only) {
    warn_of_scale(run);
    return {};
  }
  if (const auto evaluated = evaluate_gps_outcome(run); !evaluated) {
    if (ends_run(evaluated.error())) return evaluated;
    // Another failure may pass: the next run tries again.
    gps->status = is_refusal(evaluated.error()) ? "fallback" : "pending";
    const std::string reason = evaluated.error().text();
    tell_without_gps(run, lines(reason).front());
  }
  if (auto& assistance = run.inputs().gps_assistance)
    assistance->status = gps->status == "pending" ? "fallback" : gps->status;
  return {};
}

}  // namespace torvane::pipeline
