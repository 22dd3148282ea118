#include "pipeline/bridge/joint_bridge.h"

#include "base/failure_name.h"
#include "base/log.h"
#include "base/text.h"
#include "media/video/frame_times.h"
#include "media/working_files.h"
#include "pipeline/bridge/attempt.h"
#include "pipeline/bridge/messages.h"
#include "pipeline/bridge/plan.h"
#include "pipeline/bridge/takeover.h"
#include "pipeline/bridge/workspace.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/recovery/retry_archive.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/state/discarded_work.h"
#include "project/document.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

using enum BridgeBackfillStatus;

bool is_allowed(const InputCheckpoint& inputs) {
  const auto& plan = inputs.execution_plan;
  return !inputs.imported_reconstruction &&
         std::holds_alternative<CaptureInputs>(inputs.request.value) &&
         (!plan || (plan->bridge.enabled && plan->bridge.max_joint_rounds > 0));
}

Result<> archive_workspace(Run& run) {
  const Path workspace = bridge_workspace(run.paths).work_dir;
  if (!platform::path_exists(workspace)) return {};
  queue_for_archive(run.state, workspace.filename());
  PreparationLog log(run);
  const auto archived = archive_retry_caches(run, log);
  run.state.retry_cache_pending.clear();  // what waits there would stop the run
  return archived;
}

Result<PlannerBridgeMetrics> describe_first_model(const Run& run) {
  const auto found = TRY(reconstruction::check_sparse_registration(
      run.authoritative_model(), count_pictures(run.inputs().sources)));
  return PlannerBridgeMetrics{.trigger_ratio = bridge_trigger_ratio(),
                              .initial_input_images = found.input_images,
                              .initial_registered_images = found.registered_images,
                              .initial_points3d = found.points,
                              .final_input_images = found.input_images,
                              .final_registered_images = found.registered_images,
                              .final_points3d = found.points};
}

CollectionTelemetry& begin_telemetry(Run& run, PlannerBridgeMetrics bridge) {
  auto& telemetry = run.inputs().telemetry;
  if (!telemetry) telemetry.emplace();
  const auto& hardware = run.state.resolved_hardware;
  if (hardware)
    telemetry->gpu_vendor = value_of<process::GpuVendorClass>(lower_ascii(hardware->device_vendor))
                                .value_or(process::GpuVendorClass::kUnknown);
  if (run.state.actual_transparency)
    telemetry->initial_reconstruction = {
        .input_images = bridge.initial_input_images,
        .registered_images = bridge.initial_registered_images,
        .points3d = bridge.initial_points3d,
        .backend = hardware ? hardware->colmap_backend : process::ColmapBackend::kCpu,
        .allow_two_view_tracks = *run.state.actual_transparency};
  telemetry->bridge = bridge;
  return *telemetry;
}

// With another reconstruction, before this one was made anew.
bool has_had_its_round(const PreparedCapture& source) {
  return source.names.size() > source.frames->selected_frames.size();
}

// Which frame is shown when. It is read once more where that has gone, and for projects of earlier
// versions, which didn't keep it.
Result<Path> find_frame_times(Run& run, size_t capture, const PreparedCapture& video) {
  Path file = run.capture_folder(capture) / media::kFrameTimesFile;
  if (platform::path_exists(file) || !video.frames->bridge_source_frames) return file;
  run.context.report({.stage = PipelineStage::kExtractingFrames,
                      .substage = "videoTimestamps",
                      .message = "正在读取视频帧时间信息"});
  const auto times =
      TRY(media::read_frame_times(run.engines, video.originals.front(), run.context));
  TRY(platform::create_folders(file.parent_path()));
  TRY(media::write_working_file(file, TRY(json::pretty_text(times))));
  return file;
}

// Which frames each video is to get.
Result<> plan_round(Run& run) {
  TRY(archive_workspace(run));  // of an earlier reconstruction
  CollectionTelemetry& telemetry = begin_telemetry(run, TRY(describe_first_model(run)));
  PlannerBridgeMetrics& bridge = *telemetry.bridge;
  const auto in_model = TRY(reconstruction::read_registered_names(run.authoritative_model()));

  std::vector<BridgeBackfillPlan> plans;
  const auto& captures = std::get<CaptureInputs>(run.inputs().request.value).items;
  for (size_t i = 0; i < captures.size(); ++i) {
    const auto source =
        std::ranges::find(run.inputs().sources, captures[i].id, &PreparedCapture::id);
    if (source == run.inputs().sources.end()) return fail("Missing bridge source");
    if (!source->video || !source->frames || has_had_its_round(*source)) continue;
    source->bridge_frames.clear();
    std::set<uint64_t> registered;
    for (const auto& record : source->panorama_records)
      if (in_model.contains(record.prepared_name)) registered.insert(record.source_index);
    if (registered.empty()) continue;  // no frame leads from there to the model
    const auto& plan =
        plans.emplace_back(build_bridge_backfill_plan(*source->frames, registered, run.cancel()));
    TRY(run.cancel().check());
    tell_bridge_plan(run, plan);
    if (!plan.selected_frame_indices.empty())
      source->bridge_frames = TRY(resolve_bridge_frame_times(
          *source->frames, plan.selected_frame_indices, TRY(find_frame_times(run, i, *source))));
    bridge.available_budget += plan.available_budget;
    bridge.requested_frames += source->bridge_frames.size();
    bridge.internal_bridge_count += plan.internal_bridge_count;
    bridge.edge_extension_count += plan.edge_extension_count;
  }
  run.inputs().bridge_used = true;
  settle_joint_bridge(run.state,
                      bridge.requested_frames > 0 ? kRunning : classify_bridge_plans(plans));
  return save_checkpoint(run);
}

// The sources that are to give frames and whose video can't be reached.
std::vector<std::string> find_missing_videos(const Run& run) {
  std::vector<std::string> missing;
  for (const CaptureInput& capture : std::get<CaptureInputs>(run.inputs().request.value).items) {
    const auto source = std::ranges::find(run.inputs().sources, capture.id, &PreparedCapture::id);
    if (source != run.inputs().sources.end() && !source->bridge_frames.empty() &&
        has_vanished(capture.source))
      missing.push_back(capture.id);
  }
  return missing;
}

// Half a model takes as long to train as a whole one, and the video may only be in another room:
// the user is asked for it, once.
Result<> ask_for_videos(Run& run) {
  const std::string& first = run.state.bridge_backfill.missing_videos.front();
  const auto& captures = std::get<CaptureInputs>(run.inputs().request.value).items;
  const auto capture = std::ranges::find(captures, first, &CaptureInput::id);
  TRY(platform::remove_tree(bridge_workspace(run.paths).work_dir));
  settle_joint_bridge(run.state, kRunning);
  TRY(save_checkpoint(run));
  return fail(named(FailureName::kMissingVideo, Error::message("补充画面所需的视频不在原处"))
                  .about(given_paths(capture->source).front()));
}

// The run goes on without those that are still missing. False when no other is to give frames.
bool leave_out_missing_videos(Run& run) {
  const auto still_missing = find_missing_videos(run);
  std::vector<std::string>& asked_for = run.state.bridge_backfill.missing_videos;
  std::erase_if(asked_for,
                [&](const std::string& id) { return !std::ranges::count(still_missing, id); });
  bool others = false;
  for (PreparedCapture& source : run.inputs().sources) {
    if (std::ranges::count(asked_for, source.id)) source.bridge_frames.clear();
    others = others || !source.bridge_frames.empty();
  }
  return others;
}

// The second attempt is the last: it counts as failed before it begins, so that a machine that it
// brings down gets on without it.
Result<> begin_attempt(Run& run) {
  if (!platform::path_exists(bridge_workspace(run.paths).work_dir)) return {};
  settle_joint_bridge(run.state, kFailedRolledBack);
  TRY(save_checkpoint(run));
  return archive_workspace(run);
}

Result<> attempt_and_take_over(Run& run) {
  TRY(begin_attempt(run));
  const auto start = std::chrono::steady_clock::now();
  auto joined = run_joint_bridge(run);
  const uint64_t taken = milliseconds_since(start);
  PlannerBridgeMetrics& bridge = *run.inputs().telemetry->bridge;
  bridge.duration_ms = bridge.duration_ms.value_or(0) + taken;
  if (!joined) return fail(joined.error());
  const reconstruction::SparseRegistration& found = joined->registration;

  BridgePublication publication{.checkpoint = run.inputs(),
                                .model = "colmap/authoritative",
                                .additions = std::move(joined->additions)};
  publication.checkpoint.sources = std::move(joined->sources);
  PlannerBridgeMetrics& result = *publication.checkpoint.telemetry->bridge;
  result.added_frames = publication.additions.size();
  result.final_input_images = found.input_images;
  result.final_registered_images = found.registered_images;
  result.final_points3d = found.points;
  TRY(project::save_json_document(bridge_publication_file(run.paths), publication));
  settle_joint_bridge(run.state, kRunning);
  TRY(save_checkpoint(run));
  if (TRY(reconcile_bridge_publication(run)))
    tell_bridge_result(run, *run.inputs().telemetry->bridge);
  return {};
}

// Only an attempt that ended by itself counts: what the user has stopped begins anew with the next
// run, unless it waits to be taken over.
Result<> forget_stopped_attempt(Run& run) {
  if (run.state.bridge_backfill.status != kFailedRolledBack &&
      run.state.bridge_backfill.status != kRunning)
    return {};
  if (!platform::path_exists(bridge_publication_file(run.paths)))
    TRY(platform::remove_tree(bridge_workspace(run.paths).work_dir));
  settle_joint_bridge(run.state, kRunning);
  return save_checkpoint(run);
}

Result<> keep_first_model(Run& run, const std::string& identity, const Error& reason) {
  if (TRY(reconstruction::hash_sparse_model_files(run.authoritative_model(), run.cancel())) !=
      identity)
    return fail("Bridge initial model changed during the attempt");
  log::warning("pipeline::bridge", "The first model is kept: {}", reason.text());
  // The disk may be full of it, and the run needs room to go on.
  TRY(platform::remove_tree(bridge_workspace(run.paths).work_dir));
  settle_joint_bridge(run.state, kFailedRolledBack);
  run.context.report({.source = ""});
  run.context.report({.stage = PipelineStage::kValidatingReconstruction,
                      .message = "Bridge Backfill 未采用，继续使用初始模型：" + reason.detail(),
                      .warning = true});
  return {};
}

Result<> bridge(Run& run) {
  const auto& telemetry = run.inputs().telemetry;
  const bool is_planned =
      run.state.bridge_backfill.status == kRunning && telemetry && telemetry->bridge;
  if (!is_planned) TRY(plan_round(run));
  if (run.state.bridge_backfill.status != kRunning) return {};
  if (!run.can_be_continued) run.state.bridge_backfill.missing_videos = find_missing_videos(run);
  if (leave_out_missing_videos(run)) return attempt_and_take_over(run);
  settle_joint_bridge(run.state, kFailedRolledBack);
  return save_checkpoint(run);
}

}  // namespace

Result<> publish_joint_bridge(Run& run) {
  const BridgeBackfillStatus status = run.state.bridge_backfill.status;
  if (!is_allowed(run.inputs()) || (status != kNotEvaluated && status != kRunning)) return {};
  const std::string identity =
      TRY(reconstruction::hash_sparse_model_files(run.authoritative_model(), run.cancel()));
  const auto done = bridge(run);
  if (done) return done;
  if (const auto stopped = run.cancel().check(); !stopped) {
    // The user waits for the end of the run, whatever becomes of the attempt.
    if (const auto forgotten = forget_stopped_attempt(run); !forgotten)
      log::warning("pipeline::bridge", "The stopped attempt counts: {}", forgotten.error().text());
    return stopped;
  }
  if (auto missing = find_missing_videos(run); !missing.empty()) {
    run.state.bridge_backfill.missing_videos = std::move(missing);
    if (run.can_be_continued) return ask_for_videos(run);
  }
  return keep_first_model(run, identity, done.error());
}

}  // namespace torvane::pipeline
