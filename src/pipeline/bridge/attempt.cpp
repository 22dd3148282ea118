#include "pipeline/bridge/attempt.h"

#include "media/pictures/image_projection.h"
#include "media/source_images.h"
#include "media/video/frame_extraction.h"
#include "media/video/frame_times.h"
#include "media/video/panorama_video.h"
#include "pipeline/bridge/workspace.h"
#include "pipeline/recovery/database_copy.h"
#include "pipeline/recovery/needed_captures.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/stages/features.h"
#include "pipeline/stages/pair_list.h"
#include "pipeline/stages/stages.h"
#include "process/adjusted_progress.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/mapping/matching.h"

namespace torvane::pipeline {
namespace {

using Names = std::vector<std::string>;

// The same run, in other folders. Its plan may not change there: the run goes on by its own.
Run in_workspace(const Run& run) {
  Run attempt{.context = run.context,
              .engines = run.engines,
              .paths = bridge_workspace(run.paths),
              .project = run.project,
              .state = run.state,
              .attempt_id = run.attempt_id,
              .begun_model = run.authoritative_model()};
  if (auto& plan = attempt.inputs().execution_plan) plan->fallback.allow_algorithm_fallback = false;
  return attempt;
}

class Attempt {
 public:
  explicit Attempt(const Run& run) : run_(run), attempt_(in_workspace(run)) {}

  Result<JoinedModel> make() {
    const project::ProjectPaths& paths = attempt_.paths;
    for (const Path& folder :
         {paths.colmap_dir, paths.frames_dir, paths.colmap_frames_dir, paths.masks_dir})
      TRY(platform::create_folders(folder));
    TRY_CONTEXT(backup_colmap_database(run_.paths.root, run_.database(), attempt_.database(),
                                       run_.cancel()),
                "bridge_operation=copy_database_snapshot\npath_role=colmap_database");
    first_model_ = TRY(reconstruction::read_colmap_images(run_.authoritative_model()));

    std::vector<PreparedCapture>& sources = attempt_.inputs().sources;
    std::vector<Names> added(sources.size());
    for (size_t i = 0; i < sources.size(); ++i)
      if (!sources[i].bridge_frames.empty()) added[i] = TRY(take_frames(sources[i], i));
    TRY(link_first_pictures());
    JoinedModel result;
    TRY(find_all_features(added, result.additions));
    TRY(match(result.additions));
    auto found = find_better_model();
    if (!found && !found.error().is_cancelled()) {
      attempt_.begun_model.reset();
      found = find_better_model();
    }
    result.registration = TRY(std::move(found));
    result.sources = std::move(sources);
    return result;
  }

 private:
  // The source's planned frames, among its others in the workspace. Gives their names.
  Result<Names> take_frames(PreparedCapture& source, size_t position) {
    const auto& captures = std::get<CaptureInputs>(run_.inputs().request.value).items;
    const auto capture = std::ranges::find(captures, source.id, &CaptureInput::id);
    if (capture == captures.end()) return fail("Missing bridge source");
    TRY(check_capture_unchanged(run_, *capture));
    if (!source.video) return fail("Missing bridge video");
    if (source.names.empty()) return fail("Missing initial frames");
    const auto prefix = frame_namespace(source);
    if (!prefix) return fail("Invalid video frame namespace");

    run_.context.report({.stage = PipelineStage::kExtractingFrames,
                         .source = source.id,
                         .message = "FFmpeg 开始提取画面"});
    const media::WorkingImages images = TRY(media::begin_source_images(
        attempt_.paths.work_dir / fmt::format("source-{:04}", position)));
    const auto size =
        TRY(media::read_image_projection_info(run_.paths.frames_dir / source.names.front()));
    const auto extracted =
        TRY(media::extract_frames(run_.engines,
                                  {.video = source.originals.front(),
                                   .target = images,
                                   .alpha = source.video->has_alpha,
                                   .size = size.stored_size,
                                   .log_path = run_.paths.logs_dir / "joint-bridge-frames.log",
                                   .earlier_colours = !source.true_colours},
                                  source.bridge_frames, run_.context));
    if (extracted.count != source.bridge_frames.size()) return fail("Incomplete bridge extraction");
    media::WorkingImages shared = prepared_images(attempt_.paths);
    shared.prefix = *prefix;
    const Names names = TRY(media::share_source_images(images, shared, run_.cancel()));
    const Path times = run_.capture_folder(capture - captures.begin()) / media::kFrameTimesFile;
    const auto records = TRY(media::panorama_frame_records(
        {.source_sha256 = source.panorama_records.front().source_sha256}, source.id,
        source.originals.front(), source.bridge_frames, times, names));
    std::ranges::copy(records, std::back_inserter(source.panorama_records));
    return names;
  }

  // COLMAP only reads them.
  Result<> link_first_pictures() {
    for (const PreparedCapture& source : run_.inputs().sources) {
      for (const std::string& name : source.names) {
        TRY(run_.cancel().check());
        TRY(link(&project::ProjectPaths::frames_dir, name));
        TRY(link(&project::ProjectPaths::colmap_frames_dir, name));
        const std::string mask = media::mask_path({}, name);
        if (platform::path_exists(run_.paths.masks_dir / mask))
          TRY(link(&project::ProjectPaths::masks_dir, mask));
      }
    }
    // The reconstruction that the run only adds to.
    const Path base = base_model(run_.paths), linked = base_model(attempt_.paths);
    if (!platform::path_exists(base)) return {};
    TRY(platform::create_folders(linked));
    for (const std::string& name : TRY(platform::list_folder(base)))
      TRY(platform::link_or_copy_new(base / name, linked / name, run_.cancel()));
    return {};
  }
  Result<> link(Path project::ProjectPaths::*folder, const std::string& name) {
    return platform::link_or_copy_new(run_.paths.*folder / name, attempt_.paths.*folder / name,
                                      run_.cancel());
  }

  // Told as one piece of work, however many videos get frames.
  Result<> find_all_features(const std::vector<Names>& added, Names& done) {
    uint64_t total = 0;
    for (const Names& names : added) total += names.size();
    const process::AdjustedProgress progress(run_.context, [&](process::StepProgress& step) {
      if (step.unit == "images") process::count_in_whole(step, done.size(), total);
    });
    for (size_t i = 0; i < added.size(); ++i) {
      if (added[i].empty()) continue;
      TRY(find_features(i, added[i]));
      std::ranges::copy(added[i], std::back_inserter(done));
    }
    return {};
  }

  Result<> find_features(size_t position, const Names& added) {
    PreparedCapture& source = attempt_.inputs().sources[position];
    const auto known = std::ranges::find_if(first_model_, [&](const auto& image) {
      return std::ranges::count(source.names, image.name) > 0;
    });
    if (known == first_model_.end()) return fail("Bridge source has no registered camera");
    attempt_.colmap_log = "joint-bridge-features.log";
    run_.report(PipelineStage::kExtractingFeatures, "正在提取画面信息");
    TRY(extract_group_features(
        attempt_, {.source = position, .names = added, .reused_camera = known->camera_id}));
    run_.context.report({.source = ""});

    // From now on in the order of the video.
    std::vector<media::FrameOrigin> records = source.panorama_records;
    std::ranges::stable_sort(records, {}, &media::FrameOrigin::timestamp_seconds);
    source.names.clear();
    for (const auto& record : records) source.names.push_back(record.prepared_name);
    if (source.frames) source.frames->extracted_frames = source.names.size();
    return {};
  }

  Result<reconstruction::SparseRegistration> find_better_model() {
    TRY(reconstruct(attempt_));
    TRY(check_is_better());
    return reconstruction::check_sparse_registration(attempt_.authoritative_model(),
                                                     count_pictures(attempt_.inputs().sources));
  }

  // More of the first pictures than before, and of each source nearly all that were there: the
  // other half of a video, or a video in place of the photos, would take from the user what he had.
  // The new frames themselves don't count.
  Result<> check_is_better() const {
    const auto had = TRY(reconstruction::read_registered_names(run_.authoritative_model()));
    const auto has = TRY(reconstruction::read_registered_names(attempt_.authoritative_model()));
    size_t gained = 0, lost = 0;
    for (const PreparedCapture& source : run_.inputs().sources) {
      size_t kept = 0, gone = 0;
      for (const std::string& name : source.names) {
        const bool was_there = had.contains(name), is_there = has.contains(name);
        kept += was_there && is_there;
        gone += was_there && !is_there;
        gained += !was_there && is_there;
      }
      if (gone * 10 > kept + gone) return fail("Bridge registration regressed");
      lost += gone;
    }
    if (gained < lost) return fail("Bridge registration regressed");
    if (gained == lost) return fail("Bridge registration did not improve");
    return {};
  }

  // Each new frame with those around it.
  Result<> match(const Names& additions) {
    constexpr size_t kReach = reconstruction::kFollowingFrames;
    const Path file = attempt_.paths.colmap_dir / "bridge-pairs.txt";
    PairList pairs = TRY(PairList::create(file));
    for (const PreparedCapture& source : attempt_.inputs().sources) {
      const Names& names = source.names;
      for (size_t i = 0; i < names.size(); ++i) {
        if (std::ranges::count(additions, names[i]) == 0) continue;
        const size_t end = std::min(i + kReach + 1, names.size());
        for (size_t k = i - std::min(i, kReach); k < end; ++k)
          if (k != i) TRY(pairs.add(names[i], names[k]));
      }
    }
    TRY(pairs.close());
    attempt_.colmap_log = "joint-bridge-matching.log";
    run_.report(PipelineStage::kMatching, "正在匹配图像");
    TRY(reconstruction::run_colmap_matches_importer(
        {.database = attempt_.database(), .gpu = attempt_.colmap_gpu()}, file,
        attempt_.colmap_step(), run_.context));
    attempt_.colmap_log = run_.colmap_log;
    return {};
  }

  const Run& run_;
  Run attempt_;
  std::vector<reconstruction::ColmapImage> first_model_;
};

}  // namespace

Result<JoinedModel> run_joint_bridge(const Run& run) { return Attempt(run).make(); }

}  // namespace torvane::pipeline
