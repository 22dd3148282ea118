#include "bin/merivon/commands.h"

#include "bin/merivon/output.h"
#include "bin/merivon/progress_line.h"
#include "engines/ffprobe.h"
#include "engines/health.h"
#include "media/frame_extraction.h"
#include "media/image_sequence.h"
#include "media/image_staging.h"
#include "platform/files.h"
#include "presets/resolution_plan.h"

namespace torvane::merivon {
namespace {

struct Console {
  engines::EnginePaths engines;
  process::RunContext& run;
};

Result<> run_command(const Health&, const Console& console) {
  return print_document(engines::check_all_engines(
      console.engines, engines::GpuDetectionMode::kForceFresh, console.run.cancel));
}

Result<media::ImageSequence> read_image_folder(const Path& folder, const Console& console) {
  return media::analyze_image_folder(folder, media::SequenceSizes::kSame, console.run.cancel);
}

Result<> run_command(const Probe& probe, const Console& console) {
  if (platform::is_folder(probe.input))
    return print_document(TRY(read_image_folder(probe.input, console)).info);
  return print_document(TRY(engines::probe_video_info(console.engines, probe.input, console.run)));
}

Result<> run_command(const Plan& plan, const Console& console) {
  const presets::GenerationPolicy policy = TRY(policy_from_args(plan.policy));
  if (platform::is_folder(plan.input)) {
    const auto images = TRY(read_image_folder(plan.input, console));
    return print_document(media::plan_image_set(images.info.image_count));
  }
  const auto video = TRY(engines::probe_video_info(console.engines, plan.input, console.run));
  return print_document(media::plan_automatic_video_frames(policy, video, plan.quality));
}

// Masks and COLMAP's images lie beside the frames' folder.
media::WorkingImages working_images(const Path& output) {
  // A path that ends in a slash would count as its own parent.
  const Path frames = tidy(output);
  const Path parent = frames.has_parent_path() ? frames.parent_path() : Path(".");
  return {.frames = frames, .colmap_images = parent / "colmap_frames", .masks = parent / "masks"};
}

Result<> extract_images(const Extract& extract, const Console& console) {
  const auto images = TRY(read_image_folder(extract.input, console));
  const media::WorkingImages target = working_images(extract.output);
  const auto show = [&](const media::StagingProgress& step) {
    console.run.report({.current = step.done, .total = step.total, .unit = "images"});
  };
  const auto prepared = TRY(media::stage_image_sequence(images, target, show, console.run.cancel));
  return print_line(fmt::format("prepared {} images in {} and {} masks in {}", prepared.image_count,
                                shown(extract.output), prepared.mask_count, shown(target.masks)));
}

Result<> extract_video(const Extract& extract, const Console& console) {
  for (const Path& engine : {console.engines.ffprobe, console.engines.ffmpeg})
    if (!platform::is_file(engine))
      return fail(Error::of(Error::Kind::kEngineMissing, shown(engine)));
  const presets::GenerationPolicy policy = TRY(policy_from_args(extract.policy));
  engines::VideoInfo info =
      TRY(engines::probe_video_info(console.engines, extract.input, console.run));
  info.total_frames = TRY(engines::count_video_frames(console.engines, extract.input, console.run));
  const auto plan = media::plan_automatic_video_frames(policy, info, extract.quality);

  const bool sideways = info.rotation % 180 != 0;
  // The tier high takes its largest frames, whatever this machine could train.
  const std::optional<uint64_t> memory =
      extract.quality == Quality::kHigh ? std::optional(UINT64_MAX) : std::nullopt;
  const auto sizes = presets::select_initial_brush_profile(
      extract.quality, memory, sideways ? info.height : info.width,
      sideways ? info.width : info.height, true);

  const media::FrameExtraction extraction{
      .video = extract.input,
      .target = working_images(extract.output),
      .alpha = info.has_alpha,
      .size = media::PictureSize{sizes.working_width, sizes.working_height}};
  const auto extracted =
      TRY(media::extract_frames(console.engines, extraction, plan.selected_frames, console.run));
  if (!extracted.masks) {
    return print_line(
        fmt::format("extracted {} frames to {}", extracted.count, shown(extract.output)));
  }
  return print_line(fmt::format("extracted {0} RGBA frames to {1} and {0} masks to {2}",
                                extracted.count, shown(extract.output),
                                shown(extraction.target.masks)));
}

Result<> run_command(const Extract& extract, const Console& console) {
  TRY(policy_from_args(extract.policy));
  const Result<> extracted = platform::is_folder(extract.input) ? extract_images(extract, console)
                                                                : extract_video(extract, console);
  if (extracted) return {};
  return fail(extracted.error().with_io_context("output=" + shown(extract.output)));
}

Result<> run_command(const Generate& generate, const Console&) {
  TRY(policy_from_args(generate.policy));
  if (generate.colmap_model) return fail(Error::of(Error::Kind::kColmapDisabled));
  if (generate.input.empty() && !generate.input_manifest)
    return fail(Error::of(Error::Kind::kUnsupportedInput));
  return fail(
      "merivon generate is not available in this version yet; health, probe, plan and "
      "extract are");
}

}  // namespace

Result<> run_console_command(const Cli& cli, const CancelToken& interrupted) {
  ProgressLine progress;
  process::RunContext run;
  run.cancel = interrupted;
  run.progress = [&](const process::StepProgress& step) { progress.show(step); };
  const Console console{
      cli.engine_dir ? engines::EnginePaths::below(*cli.engine_dir) : engines::resolve_engine_dir(),
      run};
  return std::visit([&](const auto& command) { return run_command(command, console); },
                    cli.command);
}

}  // namespace torvane::merivon
