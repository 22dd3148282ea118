// Taking 200 frames out of a 4K video as merivon does, with the proof of every frame, against the
// bare ffmpeg command that writes the same pictures.
#include <benchmark/benchmark.h>

#include "media/video/ffmpeg_arguments.h"
#include "media/video/frame_extraction.h"
#include "platform/temporary_folder.h"
#include "process/engine_process.h"

namespace torvane::media {
namespace {

constexpr uint64_t kFrames = 600, kTaken = 200;

struct Bench {
  Bench() {
    process::RunContext run;
    (void)process::run_engine_process(
        {.executable = engines.ffmpeg,
         .arguments = {"-v", "error", "-f", "lavfi", "-i",
                       "testsrc2=s=3840x2160:r=30:d=" + std::to_string(kFrames / 30), "-c:v",
                       "libx264", "-preset", "ultrafast", "-pix_fmt", "yuv420p", video.native()}},
        run);
    plan = plan_uniform_frames(kTaken, kFrames, kFrames, 30);
  }

  const platform::TemporaryFolder folder;
  const Path video = folder.path() / "video.mp4";
  const engines::EnginePaths engines = engines::resolve_engine_dir();
  const PictureSize size{1920, 1080};
  std::vector<PlannedFrame> plan;
};

Bench& bench() {
  static Bench instance;
  return instance;
}

void extract(benchmark::State& state) {
  const Path work = bench().folder.path() / "work";
  for (auto _ : state) {
    process::RunContext run;
    const auto extracted = extract_frames(bench().engines,
                                          {.video = bench().video,
                                           .target = {.frames = work / "frames",
                                                      .colmap_images = work / "images",
                                                      .masks = work / "masks"},
                                           .size = bench().size},
                                          bench().plan, run);
    if (!extracted) state.SkipWithError(extracted.error().text().c_str());
    state.PauseTiming();
    (void)platform::remove_tree(work);
    state.ResumeTiming();
  }
}

void bare_ffmpeg(benchmark::State& state) {
  const Path work = bench().folder.path() / "bare";
  const ExtractionFiles files{.frames = work,
                              .script = bench().folder.path() / "script",
                              .frame_statistics = work / "frames.stats"};
  (void)platform::write_new_file(
      files.script,
      build_selection_script(build_select_expression(bench().plan), {.size = bench().size}));
  std::string command;
  for (const std::string& argument : build_exact_extraction_args(bench().video, files, false))
    command += " '" + argument + "'";
  for (auto _ : state) {
    (void)platform::create_folders(work);
    if (std::system((bench().engines.ffmpeg.native() + command + " >/dev/null 2>&1").c_str()) != 0)
      state.SkipWithError("ffmpeg failed");
    state.PauseTiming();
    (void)platform::remove_tree(work);
    state.ResumeTiming();
  }
}

BENCHMARK(extract)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);
BENCHMARK(bare_ffmpeg)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(5);

}  // namespace
}  // namespace torvane::media
