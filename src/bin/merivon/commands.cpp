#include "bin/merivon/commands.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "bin/merivon/generate.h"
#include "bin/merivon/reader.h"
#include "engines/ffprobe.h"
#include "engines/health.h"
#include "json/json.h"
#include "media/accepted_files.h"
#include "media/photos/image_sequence.h"
#include "media/photos/image_staging.h"
#include "media/pictures/picture_advice.h"
#include "media/video/frame_extraction.h"
#include "media/video/video_frames.h"
#include "platform/files.h"

namespace torvane::merivon {
namespace {

Result<Output> run_command(const Health&, const Console& console) {
  console.run.report({.message = "Checking the engines"});
  auto checks = engines::check_all_engines(console.engines, engines::GpuDetectionMode::kForceFresh,
                                           console.run.cancel);
  TRY(console.run.cancel.check());
  // After its first line an engine that works tells which graphics cards it doesn't use.
  std::vector<std::string_view> remarks;
  for (const engines::EngineCheck& check : checks) {
    const auto told = check.can_start ? text_after(check.detail, "\n") : check.detail;
    if (told) remarks.push_back(*told);
  }
  const std::string remark = join(remarks, "\n");
  for (engines::EngineCheck& check : checks) {
    check.detail = in_result(check.detail);
    if (check.acceleration) check.acceleration->reason = in_result(check.acceleration->reason);
  }
  return Output{TRY(json::pretty_text(checks)), remark};
}

Result<media::ImageSequence> read_image_folder(const Path& folder, const Console& console) {
  auto images =
      media::analyze_image_folder(folder, media::SequenceSizes::kSame, console.run.cancel);
  if (!images)
    return fail(images.error().about(folder).with_advice(media::advice_for_folder(folder)));
  if (!images->left_out.empty())
    console.run.report(
        {.message = media::broken_copies_warning(images->left_out), .warning = true});
  if (const auto others = media::captures_beside_pictures(folder); !others.empty())
    console.run.report({.message = media::unused_captures_warning(others), .warning = true});
  if (const auto others = media::pictures_of_other_formats(folder); !others.empty())
    console.run.report({.message = media::other_formats_warning(others), .warning = true});
  return images;
}

// Whatever is no folder is taken for a video.
Result<engines::VideoInfo> as_video(Result<engines::VideoInfo> info, const Path& input) {
  if (info) return info;
  const Error failure = info.error().about(input);
  if (!media::is_supported_image_file(input) || !platform::is_file(input)) return fail(failure);
  const Path folder = TRY(platform::absolute_path(input)).parent_path();
  return fail(failure.with_advice("图片请以整个文件夹给出：" + shown(folder)));
}

Result<engines::VideoInfo> read_video(const Path& video, const Console& console) {
  console.run.report({.message = "Counting the video's frames"});
  return as_video(media::read_video_info(console.engines, video, console.run), video);
}

Result<std::string> run_command(const Probe& probe, const Console& console) {
  if (platform::is_folder(probe.input))
    return json::pretty_text(TRY(read_image_folder(probe.input, console)).info);
  return json::pretty_text(TRY(
      as_video(engines::probe_video_info(console.engines, probe.input, console.run), probe.input)));
}

Result<std::string> run_command(const Plan& plan, const Console& console) {
  const presets::GenerationPolicy policy = TRY(policy_from_args(plan.policy));
  if (platform::is_folder(plan.input)) {
    const auto images = TRY(read_image_folder(plan.input, console));
    return json::pretty_text(media::plan_image_set(images.info.image_count));
  }
  return json::pretty_text(media::plan_automatic_video_frames(
      policy, TRY(read_video(plan.input, console)), plan.quality));
}

// Masks and COLMAP's images lie beside the frames' folder.
media::WorkingImages working_images(const Path& output) {
  // A path that ends in a slash would count as its own parent.
  const Path frames = tidy(output);
  const Path parent = frames.has_parent_path() ? frames.parent_path() : Path(".");
  return {.frames = frames,
          .colmap_images = parent / "colmap_frames",
          .masks = parent / "masks",
          .for_user = true};
}

Result<std::string> extract_images(const Extract& extract, const Console& console) {
  auto images = TRY(read_image_folder(extract.input, console));
  TRY(media::leave_out_damaged_photos(images, console.run));
  const media::WorkingImages target = working_images(extract.output);
  const auto prepared = TRY(media::prepare_photos(images, target, console.run));
  return fmt::format("prepared {} images in {} and {} masks in {}", prepared.image_count,
                     shown(extract.output), prepared.mask_count, shown(target.masks));
}

Result<std::string> extract_video(const Extract& extract, const presets::GenerationPolicy& policy,
                                  const Console& console) {
  for (const Path& engine : {console.engines.ffprobe, console.engines.ffmpeg})
    if (!platform::is_file(engine))
      return fail(Error::of(Error::Kind::kEngineMissing, shown(engine)).about(engine));
  const engines::VideoInfo info = TRY(read_video(extract.input, console));
  const auto plan = media::plan_automatic_video_frames(policy, info, extract.quality);

  // The tier high takes its largest frames, whatever this machine could train.
  const std::optional<uint64_t> memory =
      extract.quality == Quality::kHigh ? std::optional(UINT64_MAX) : std::nullopt;
  const media::FrameExtraction extraction{
      .video = extract.input,
      .target = working_images(extract.output),
      .alpha = info.has_alpha,
      .size = media::working_size(info, extract.quality, memory),
      .may_end_early = true};
  const auto extracted =
      TRY(media::extract_frames(console.engines, extraction, plan.selected_frames, console.run));
  if (!extracted.masks)
    return fmt::format("extracted {} frames to {}", extracted.count, shown(extract.output));
  return fmt::format("extracted {0} RGBA frames to {1} and {0} masks to {2}", extracted.count,
                     shown(extract.output), shown(extraction.target.masks));
}

Result<std::string> run_command(const Extract& extract, const Console& console) {
  const presets::GenerationPolicy policy = TRY(policy_from_args(extract.policy));
  auto extracted = platform::is_folder(extract.input) ? extract_images(extract, console)
                                                      : extract_video(extract, policy, console);
  if (extracted) return extracted;
  return fail(extracted.error().about(extract.output));
}

Result<Output> run_command(const Generate& request, const Console& console) {
  return generate(request, console);
}

}  // namespace

Result<Output> run_console_command(const Cli& cli, const CancelToken& interrupted) {
  ProgressLine progress;
  process::RunContext run;
  run.cancel = interrupted;
  run.progress = [&](const process::StepProgress& step) {
    step.warning ? progress.warn(step.message) : progress.show(step);
  };
  const Console console{
      cli.engine_dir ? engines::EnginePaths::below(*cli.engine_dir) : engines::resolve_engine_dir(),
      run, progress};
  const auto run_any = [&](const auto& command) -> Result<Output> {
    return Output{TRY(run_command(command, console))};
  };
  auto result = std::visit(run_any, cli.command);
  if (result || result.error().kind() != Error::Kind::kEngineMissing) return result;
  return fail(
      result.error().with_advice("请用 --engine-dir 或环境变量 KESTRANO_ENGINE_DIR "
                                 "指定引擎文件夹"));
}

}  // namespace torvane::merivon
