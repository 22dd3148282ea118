#include "media/video/video_preparation.h"

#include <limits>

#include "engines/ffprobe.h"
#include "json/json.h"
#include "media/video/frame_times.h"
#include "media/video/video_frames.h"
#include "media/working_files.h"
#include "platform/files.h"
#include "presets/reconstruction_settings.h"
#include "process/adjusted_progress.h"

namespace torvane::media {
namespace {

constexpr float kTimesShare = 0.5;  // of the work on a video where exact times are read

// Reading them takes as long as decoding the whole video.
bool needs_exact_times(const VideoPreparation& preparation) {
  return preparation.panorama || (preparation.policy && preparation.policy->version >= 4);
}

void report(const process::RunContext& run, PipelineStage stage, std::string message,
            std::optional<float> fraction = {}) {
  run.report({.stage = stage, .fraction = fraction, .message = std::move(message)});
}

void report_extraction(const process::RunContext& run, const VideoPreparation& preparation,
                       std::string message, std::optional<float> fraction = {}) {
  run.report({.stage = PipelineStage::kExtractingFrames,
              .substage = preparation.panorama ? "panoramaExtraction" : "",
              .fraction = fraction,
              .message = std::move(message)});
}

// Taking the pictures is the rest of the work.
auto counted_from(float start) {
  return [=](process::StepProgress& step) {
    process::take_fraction_from_count(step);
    process::place_in_whole(step, start, 1);
  };
}

std::optional<Path> log_in(const VideoPreparation& preparation, const char* name) {
  if (!preparation.logs) return std::nullopt;
  return *preparation.logs / name;
}

std::string describe(const engines::VideoInfo& info) {
  std::string text = fmt::format("视频 {:.1f} 秒 · {:.2f} FPS · {}×{}", info.duration, info.fps,
                                 info.width, info.height);
  if (info.has_alpha) text += fmt::format(" · 检测到 Alpha 通道（{}）", info.pixel_format);
  return text;
}

Result<FramePlan> plan_frames(const VideoPreparation& preparation, const engines::VideoInfo& info) {
  const Quality quality = preparation.quality;
  if (preparation.policy) {
    return validate_frame_sampling_options(*preparation.policy, preparation.removal_fps, info,
                                           quality);
  }
  if (preparation.automatic_optimization)
    return plan_video_frames(info, quality, FrameChoice::kCandidates);
  return plan_ratio_video_frames(info, presets::automatic_quality_settings(quality).frame_ratio);
}

// A value that the user has set, not the tier, gave the frame rate.
bool replaces_rate(const VideoPreparation& preparation) {
  const auto& policy = preparation.policy;
  return policy && (policy->frame_sampling_fps || policy->frame_sampling_ratio ||
                    (preparation.removal_fps && policy->version >= 5));
}

std::string describe(const FramePlan& plan, const engines::VideoInfo& info) {
  const uint64_t pool = plan.bridge_source_frames.value_or(plan.candidate_frames.size());
  const double seconds = std::max(info.duration, std::numeric_limits<double>::epsilon());
  return fmt::format("预计提取 {} 帧（目标 {:.2f} FPS，候选池 {} 帧 / 最高约 {:.2f} FPS）",
                     plan.estimated_frames, plan.sampling_fps, pool,
                     static_cast<double>(pool) / seconds);
}

// The first half of the work on a video: all of it is decoded, as for its pictures.
Result<std::vector<FrameTime>> read_times(const engines::EnginePaths& engines, const Path& video,
                                          uint64_t expected, process::RunContext& run) {
  const process::AdjustedProgress progress(run, [=](process::StepProgress& step) {
    step.total = std::max(expected, step.current);
    process::take_fraction_from_count(step);
    process::place_in_whole(step, 0, kTimesShare);
  });
  return read_frame_times(engines, video, run);
}

// The plan by the frames' exact times, which are kept beside their folder.
Result<FramePlan> plan_by_exact_times(const engines::EnginePaths& engines,
                                      const VideoPreparation& preparation,
                                      engines::VideoInfo& counted, process::RunContext& run) {
  TRY(plan_frames(preparation, counted));  // wrong options are refused before the long reading
  run.report({.stage = PipelineStage::kExtractingFrames,
              .substage = preparation.panorama ? "panoramaTimestamps" : "videoTimestamps",
              .message = "正在读取视频帧时间信息"});
  std::vector<FrameTime> times =
      TRY(read_times(engines, preparation.video, counted.total_frames, run));
  counted.total_frames = times.size();
  FramePlan plan = TRY(plan_frames(preparation, counted));
  const std::vector<FrameTime> kept = TRY(apply_frame_times(plan, std::move(times)));
  report_extraction(run, preparation,
                    preparation.panorama ? "正在提取全景画面" : "FFmpeg 开始提取画面");
  const Path folder = TRY(platform::absolute_path(preparation.target.frames)).parent_path();
  TRY(platform::create_folders(folder));
  TRY(write_working_file(folder / kFrameTimesFile, TRY(json::pretty_text(kept))));
  return plan;
}

Result<FramePlan> plan_by_count(const engines::EnginePaths& engines,
                                const VideoPreparation& preparation, engines::VideoInfo& counted,
                                process::RunContext& run) {
  counted.total_frames = TRY(engines::count_video_frames(engines, preparation.video, run));
  return plan_frames(preparation, counted);
}

// The plan of a damaged video that ended after so many of the planned frames.
void end_early(FramePlan& plan, uint64_t extracted) {
  plan.selected_frames.resize(extracted);
  const uint64_t last = plan.selected_frames.back().source_frame_index;
  std::erase_if(plan.candidate_frames,
                [&](const PlannedFrame& frame) { return frame.source_frame_index > last; });
  plan.estimated_frames = extracted;
  plan.rescue_max_frames = plan.candidate_frames.size();
}

}  // namespace

Result<PreparedVideoFrames> prepare_video_frames(const engines::EnginePaths& engines,
                                                 const VideoPreparation& preparation,
                                                 process::RunContext& run) {
  report(run, PipelineStage::kProbingVideo, "正在读取视频信息");
  const engines::VideoInfo info = TRY(engines::probe_video_info(
      engines, preparation.video, run, log_in(preparation, "ffprobe.log")));
  report(run, PipelineStage::kProbingVideo, describe(info), 1.0f);

  report(run, PipelineStage::kPlanningFrames, "正在规划均匀抽帧");
  engines::VideoInfo counted = info;  // with the number of frames that there really are
  const bool exact_times = needs_exact_times(preparation);
  FramePlan plan = exact_times ? TRY(plan_by_exact_times(engines, preparation, counted, run))
                               : TRY(plan_by_count(engines, preparation, counted, run));
  report(run, PipelineStage::kPlanningFrames, describe(plan, info), 1.0f);
  const auto metrics = [&] {
    return compute_frame_plan_metrics(preparation.quality, counted, plan,
                                      replaces_rate(preparation));
  };
  if (preparation.planned) preparation.planned(metrics());
  if (lacks_frames(info, counted.total_frames))
    run.report({.message = incomplete_video_warning(preparation.video), .warning = true});

  report_extraction(
      run, preparation,
      info.has_alpha ? "FFmpeg 正在同步提取透明 PNG 画面与 COLMAP Mask" : "FFmpeg 开始提取画面");
  const FrameExtraction extraction{.video = preparation.video,
                                   .target = preparation.target,
                                   .alpha = info.has_alpha,
                                   .size = preparation.size,
                                   .log_path = log_in(preparation, "ffmpeg.log"),
                                   .may_end_early = !exact_times,
                                   .earlier_colours = preparation.earlier_colours};
  const process::AdjustedProgress progress(run, counted_from(exact_times ? kTimesShare : 0));
  // Chosen frames have their times; at a rate, other frames would be taken for them.
  const bool exact = preparation.automatic_optimization || !plan.selected_frames.empty();
  const ExtractedFrames extracted =
      exact ? TRY(extract_frames(engines, extraction, plan.selected_frames, run))
            : TRY(extract_frames_at_rate(engines, extraction, plan, run));
  if (extracted.count < plan.selected_frames.size()) end_early(plan, extracted.count);
  const PictureSize& wanted = preparation.size;
  if (extracted.size != wanted)
    return fail(fmt::format("FFmpeg produced {}x{} frames; expected {}x{}", extracted.size.width,
                            extracted.size.height, wanted.width, wanted.height));
  report_extraction(run, preparation,
                    extracted.masks
                        ? fmt::format("已提取 {0} 张透明 PNG 和 {0} 张 Mask", extracted.count)
                        : fmt::format("已提取 {} 帧", extracted.count),
                    1.0f);
  return PreparedVideoFrames{.info = info,
                             .plan = plan,
                             .metrics = metrics(),
                             .frame_count = extracted.count,
                             .mask_count = extracted.masks ? extracted.count : 0,
                             .image_format = extracted.masks ? "png" : "jpeg",
                             .alpha = extracted.masks};
}

}  // namespace torvane::media
