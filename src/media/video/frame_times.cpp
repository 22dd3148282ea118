#include "media/video/frame_times.h"

#include <cmath>
#include <limits>

#include "base/numbers.h"
#include "base/text.h"
#include "engines/engine_failure_signals.h"
#include "engines/engine_step.h"
#include "engines/ffprobe.h"
#include "engines/video_formats.h"
#include "json/file.h"
#include "json/record.h"
#include "platform/files.h"
#include "process/engine_process.h"

namespace torvane::media {
namespace {

constexpr size_t kMostFrames = 1'000'000;

bool usable(const std::vector<FrameTime>& times) {
  if (times.empty() || times.size() >= kMostFrames) return false;
  for (size_t i = 0; i < times.size(); ++i) {
    if (times[i].source_frame_index != i || !std::isfinite(times[i].timestamp_seconds))
      return false;
    if (i > 0 && times[i].timestamp_seconds < times[i - 1].timestamp_seconds) return false;
  }
  return true;
}

std::unexpected<Error> unusable() { return fail("视频帧时间戳不可用、非单调或超出 100 万帧限制"); }

}  // namespace

JSON_RECORD(FrameTime, required("sourceFrameIndex", &FrameTime::source_frame_index),
            required("pts", &FrameTime::pts),
            required("timestampSeconds", &FrameTime::timestamp_seconds));

std::optional<FrameTime> parse_frame_time(std::string_view line) {
  std::optional<std::string_view> pts, seconds;
  for (std::string_view field : split(line, '|')) {
    const size_t equals = field.find('=');
    if (equals == std::string_view::npos) continue;
    const std::string_view key = field.substr(0, equals), value = field.substr(equals + 1);
    if (key == "best_effort_timestamp") pts = value;
    if (key == "best_effort_timestamp_time") seconds = value;
  }
  if (!pts && !seconds) return std::nullopt;
  constexpr double kUnknown = std::numeric_limits<double>::quiet_NaN();
  return FrameTime{
      .pts = parse_number<int64_t>(pts.value_or("")).value_or(0),
      .timestamp_seconds = parse_number<double>(seconds.value_or("")).value_or(kUnknown)};
}

Result<std::vector<FrameTime>> read_frame_times(const engines::EnginePaths& engines,
                                                const Path& video, process::RunContext& run) {
  const Path input = TRY(platform::absolute_path(video));
  const uint32_t track = TRY(engines::probe_media(engines, video, run)).track;
  std::vector<FrameTime> times;
  const auto observe = [&](const process::ProcessEvent& event) {
    const auto* line = std::get_if<process::OutputLine>(&event);
    if (!line || line->stream != platform::Stream::kOutput || times.size() == kMostFrames) return;
    if (auto time = parse_frame_time(line->line)) {
      time->source_frame_index = times.size();
      times.push_back(*time);
      run.report({.current = times.size(), .unit = "frames"});
    }
  };
  const auto output = TRY(process::run_engine_process(
      {.executable = engines.ffprobe,
       .arguments = {"-v", "error", "-threads", "0", "-format_whitelist", engines::kVideoFormats,
                     "-select_streams", std::to_string(track), "-show_frames", "-show_entries",
                     "frame=best_effort_timestamp,best_effort_timestamp_time", "-of",
                     "compact=p=0:nk=0", input.native()},
       .output_tail_limit = engines::kKeptOutput,
       .observer = observe},
      run));
  if (!output.success())
    return fail(engines::video_failure(output, video, process_output_tail(output)));
  // In AVI files the last frames may have none.
  while (!times.empty() && !std::isfinite(times.back().timestamp_seconds)) times.pop_back();
  return times;
}

Result<std::vector<PlannedFrame>> read_kept_frame_times(const Path& file, uint64_t frame_count,
                                                        const std::vector<uint64_t>& frames) {
  const auto times = TRY(json::read_file<std::vector<FrameTime>>(file));
  if (!usable(times)) return unusable();
  if (times.size() != frame_count) return fail("Panorama bridge source time index is inconsistent");
  std::vector<PlannedFrame> planned;
  for (const uint64_t frame : frames) {
    if (frame >= times.size()) return fail("Panorama bridge frame index is out of range");
    planned.push_back({frame, times[frame].timestamp_seconds});
  }
  return planned;
}

Result<std::vector<FrameTime>> apply_frame_times(FramePlan& plan, std::vector<FrameTime> times) {
  if (!usable(times)) return unusable();
  const uint64_t total = times.size();
  if (plan.selected_frames.empty()) {
    const uint64_t count = std::max<uint64_t>(1, std::min(plan.estimated_frames, total));
    plan.selected_frames = plan_uniform_frames(count, total, total, 0);
  }
  for (auto* frames : {&plan.selected_frames, &plan.candidate_frames}) {
    for (PlannedFrame& frame : *frames) {
      if (frame.source_frame_index >= total) return fail("视频帧数量与抽帧计划不一致");
      frame.timestamp_seconds = times[frame.source_frame_index].timestamp_seconds;
    }
  }

  const uint64_t selected = plan.selected_frames.size();
  plan.estimated_frames = selected;
  if (plan.bridge_source_frames) {
    plan.retention_ratio = static_cast<double>(selected) / static_cast<double>(total);
    if (selected <= total) {
      plan.bridge_source_frames = total;
      plan.rescue_max_frames = selected + std::min(selected / 5, total - selected);
    }
    return times;
  }
  std::vector<bool> planned(total);
  for (const auto* frames : {&plan.selected_frames, &plan.candidate_frames})
    for (const PlannedFrame& frame : *frames) planned[frame.source_frame_index] = true;
  std::erase_if(times, [&](const FrameTime& time) { return !planned[time.source_frame_index]; });
  return times;
}

}  // namespace torvane::media
