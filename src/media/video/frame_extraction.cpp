#include "media/video/frame_extraction.h"

#include <cmath>

#include "engines/engine_failure_signals.h"
#include "engines/engine_step.h"
#include "engines/ffprobe.h"
#include "media/unfinished_images.h"
#include "media/video/ffmpeg_arguments.h"
#include "media/video/ffmpeg_filters.h"
#include "media/video/frame_map.h"
#include "media/video/frame_statistics.h"
#include "media/video/picture_colours.h"
#include "platform/files.h"
#include "process/engine_process.h"

namespace torvane::media {
namespace {

// What ffmpeg is given to fill.
Result<ExtractionFiles> extraction_files(const UnfinishedImages& work, bool alpha) {
  TRY(platform::create_folders(work.images().frames));
  if (alpha) TRY(platform::create_folders(work.images().masks));
  return ExtractionFiles{.frames = work.images().frames,
                         .masks = work.images().masks,
                         .script = work.root() / "selection.ffscript",
                         .frame_statistics = work.root() / "frames.stats",
                         .mask_statistics = work.root() / "masks.stats"};
}

Result<FrameExtraction> with_absolute_video(FrameExtraction extraction) {
  if (!platform::is_file(extraction.video)) return fail(Error::unsupported_path(extraction.video));
  extraction.video = TRY(platform::absolute_path(extraction.video));
  return extraction;
}

// The plan in the order of the video.
Result<std::vector<PlannedFrame>> validate_exact_plan(std::vector<PlannedFrame> plan) {
  if (plan.empty()) return fail("Quality v2 did not select any source frames");
  for (const PlannedFrame& frame : plan)
    if (!std::isfinite(frame.timestamp_seconds))
      return fail("Quality v2 frame plan contains a non-finite timestamp");
  std::ranges::stable_sort(plan, {}, &PlannedFrame::source_frame_index);
  if (std::ranges::adjacent_find(plan, {}, &PlannedFrame::source_frame_index) != plan.end())
    return fail("Quality v2 frame plan contains duplicate source indices");
  return plan;
}

// Not every file says it. Of a video that was turned on its side ffmpeg gives no lines any more.
bool may_be_interlaced(const engines::VideoProbe& video) {
  const json::Value* order = video.said.find("field_order");
  const bool progressive = order && order->string() && *order->string() == "progressive";
  return !progressive && video.info.rotation % 180 == 0;
}

Result<PictureForm> picture_form(const engines::EnginePaths& engines,
                                 const FrameExtraction& extraction, process::RunContext& run) {
  PictureForm form{.alpha = extraction.alpha, .size = extraction.size};
  const auto probe = engines::probe_media(engines, extraction.video, run);
  TRY(run.cancel.check());
  if (!probe) return form;  // ffmpeg will say what is wrong with it
  form.track = std::to_string(probe->track);
  form.interlaced = may_be_interlaced(*probe);
  form.colours = extraction.earlier_colours ? earlier_colours(probe->said, extraction.alpha)
                                            : picture_colours(probe->said, extraction.alpha);
  return form;
}

Result<process::EngineProcessOutput> run_ffmpeg(const engines::EnginePaths& engines,
                                                const FrameExtraction& extraction,
                                                const UnfinishedImages& work,
                                                std::vector<std::string> arguments, uint64_t total,
                                                process::RunContext& run) {
  const process::ProcessObserver live_view = run.show_engine(PipelineEngine::kFfmpeg);
  const auto observe = [&](const process::ProcessEvent& event) {
    if (live_view) live_view(event);
    const auto* line = std::get_if<process::OutputLine>(&event);
    if (!line || line->stream != platform::Stream::kOutput) return;
    if (const auto frame = progress_value(line->line, "frame"))
      run.report({.current = *frame, .total = total, .unit = "frames"});
  };
  return process::run_engine_process({.executable = engines.ffmpeg,
                                      .arguments = std::move(arguments),
                                      .working_directory = work.parent(),
                                      .log_path = extraction.log_path,
                                      .output_tail_limit = engines::kKeptOutput,
                                      .observer = observe},
                                     run);
}

// What ffmpeg said last, on a line of its own.
std::string failure_detail(const process::EngineProcessOutput& output) {
  const std::string tail = process_output_tail(output);
  return tail.empty() ? "" : "\n" + tail;
}

Path map_path(const UnfinishedImages& work) { return work.parent() / "frame-extraction-map.json"; }

void append_engine_log_line(const std::optional<Path>& log_path, std::string_view text) {
  if (!log_path) return;
  if (const auto log = platform::File::append(*log_path))
    (void)log->write(fmt::format("\n[Torvane] {}\n", text));
}

// Compares what ffmpeg says it has written with the plan, and keeps the comparison.
Result<ExtractionOutcome> prove_frames(const FrameExtraction& extraction,
                                       const UnfinishedImages& work, const ExtractionFiles& files,
                                       std::vector<PlannedFrame> plan, std::string_view progress) {
  const size_t planned_count = plan.size();
  ExtractionOutcome outcome{.planned = std::move(plan),
                            .alpha = extraction.alpha,
                            .drop_frames = progress_value(progress, "drop_frames")};
  outcome.image_count =
      TRY(list_files_with_extension(files.frames, extraction.alpha ? ".png" : ".jpg")).size();
  if (extraction.alpha)
    outcome.mask_count = TRY(list_files_with_extension(files.masks, ".png")).size();

  std::optional<std::string> error;
  if (auto frames = parse_frame_statistics(files.frame_statistics, planned_count)) {
    outcome.frames = *std::move(frames);
  } else {
    error = "FFmpeg exact frame statistics are unavailable: " + frames.error().detail();
  }
  if (extraction.alpha && !error) {
    if (auto masks = parse_frame_statistics(files.mask_statistics, planned_count)) {
      outcome.masks = *std::move(masks);
    } else {
      error = "FFmpeg alpha-mask frame statistics are unavailable: " + masks.error().detail();
    }
  }

  if (extraction.may_end_early && !outcome.frames.empty())
    outcome.planned.resize(std::min(outcome.planned.size(), outcome.frames.size()));
  const FrameMappingCheck check = error ? FrameMappingCheck() : evaluate_frame_mapping(outcome);
  const std::string summary = error ? *error : frame_mapping_summary(outcome, check);
  if (!check.mapping_valid) error = summary;
  write_frame_extraction_map(map_path(work), outcome, check, error);
  append_engine_log_line(extraction.log_path, summary);
  if (error) return fail(*error);
  return outcome;
}

// ffmpeg numbers its pictures in the order of its account; each gets the number of its frame.
Result<> name_by_source_frame(const Path& folder, std::string_view ending,
                              const std::vector<FrameStatisticsRecord>& records) {
  for (size_t i = 0; i < records.size(); ++i) {
    const std::string written = fmt::format("{}{:06}{}", kFramePrefix, i + 1, ending);
    const std::string name = source_frame_name(records[i].source_frame_index, ending);
    TRY(platform::rename_replacing(folder / written, folder / name));
  }
  return {};
}

// The pictures, with their COLMAP images, go to where they are wanted.
Result<ExtractedFrames> deliver(const UnfinishedImages& work, bool alpha,
                                const CancelToken& cancel) {
  const WorkingImages& images = work.images();
  TRY(link_or_copy_images(images.frames, images.colmap_images, cancel));
  const ExtractedFrames extracted = TRY(verify_extracted_frames(images, alpha, cancel));
  TRY(work.install());
  return extracted;
}

}  // namespace

Result<ExtractedFrames> extract_frames(const engines::EnginePaths& engines,
                                       const FrameExtraction& request,
                                       const std::vector<PlannedFrame>& plan,
                                       process::RunContext& run) {
  const FrameExtraction extraction = TRY(with_absolute_video(request));
  const std::vector<PlannedFrame> sorted = TRY(validate_exact_plan(plan));
  const PictureForm form = TRY(picture_form(engines, extraction, run));
  const UnfinishedImages work = TRY(UnfinishedImages::make(extraction.target));
  const ExtractionFiles files = TRY(extraction_files(work, extraction.alpha));
  (void)platform::remove_file(map_path(work));  // an older one would tell of other frames
  TRY(platform::write_new_file(files.script,
                               build_selection_script(build_select_expression(sorted), form)));

  const auto output = TRY(run_ffmpeg(engines, extraction, work,
                                     build_exact_extraction_args(extraction.video, files, form),
                                     sorted.size(), run));
  if (!output.success()) {
    const auto code = output.termination.exit_code;
    return fail(engines::video_failure(
        output, request.video,
        fmt::format("FFmpeg failed to extract the Quality v2 frame list, exit code {}{}",
                    code ? fmt::format("Some({})", *code) : "None", failure_detail(output))));
  }

  const ExtractionOutcome outcome =
      TRY(prove_frames(extraction, work, files, sorted, output.standard_output));
  TRY(name_by_source_frame(files.frames, extraction.alpha ? ".png" : ".jpg", outcome.frames));
  if (extraction.alpha) TRY(name_by_source_frame(files.masks, ".png.png", outcome.frames));
  return deliver(work, extraction.alpha, run.cancel);
}

Result<ExtractedFrames> extract_frames_at_rate(const engines::EnginePaths& engines,
                                               const FrameExtraction& request,
                                               const FramePlan& plan, process::RunContext& run) {
  const FrameExtraction extraction = TRY(with_absolute_video(request));
  const PictureForm form = TRY(picture_form(engines, extraction, run));
  const UnfinishedImages work = TRY(UnfinishedImages::make(extraction.target));
  const ExtractionFiles files = TRY(extraction_files(work, extraction.alpha));
  const auto output =
      TRY(run_ffmpeg(engines, extraction, work,
                     build_ffmpeg_extract_args(extraction.video, files, plan.sampling_fps, form),
                     plan.estimated_frames, run));
  if (!output.success()) {
    return fail(engines::video_failure(
        output, request.video,
        fmt::format("FFmpeg {}失败，退出码 {}{}",
                    extraction.alpha ? "透明画面或 Alpha Mask 提取" : "画面提取",
                    output.termination.exit_code_text(), failure_detail(output))));
  }
  return deliver(work, extraction.alpha, run.cancel);
}

}  // namespace torvane::media
