// The six flat faces of 8192x4096 panoramas as PNG files, against ffmpeg's v360 filter making the
// same ones with its fastest settings.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "engines/engine_paths.h"
#include "platform/temporary_folder.h"
#include "process/engine_process.h"
#include "reconstruction/colmap/panorama_faces.h"

namespace torvane::reconstruction {
namespace {

constexpr int kPanoramas = 8;
constexpr uint32_t kWidth = 8192, kFace = kWidth / 4;

struct Bench {
  Bench() {
    (void)platform::create_folders(panoramas);
    // Much detail and a little noise, as photos have.
    ffmpeg({"-f", "lavfi", "-i", "testsrc2=s=8192x4096,noise=alls=12:allf=t", "-frames:v",
            std::to_string(kPanoramas), "-q:v", "2", (panoramas / "%d.jpg").native()});
  }

  bool ffmpeg(std::vector<std::string> arguments) {
    arguments.insert(arguments.begin(), {"-v", "error", "-y"});
    process::RunContext run;
    const auto output = process::run_engine_process(
        {.executable = engines.ffmpeg, .arguments = std::move(arguments)}, run);
    return output && output->success();
  }

  const platform::TemporaryFolder folder;
  const Path panoramas = folder.path() / "panoramas", faces = folder.path() / "faces";
  const engines::EnginePaths engines = engines::resolve_engine_dir();
};

template <class Make>
void measure(benchmark::State& state, Make make) {
  static Bench bench;
  for (auto _ : state) {
    if (!make(bench)) state.SkipWithError("no faces");
    state.PauseTiming();
    (void)platform::remove_tree(bench.faces);
    state.ResumeTiming();
  }
  state.counters["megapixels"] = benchmark::Counter(6e-6 * kFace * kFace * kPanoramas,
                                                    benchmark::Counter::kIsIterationInvariantRate);
}

void merivon(benchmark::State& state) {
  ColmapSparseModel model{
      .cameras = {{1, ColmapCameraModel::kEquirectangular, kWidth, kWidth / 2, {8192, 4096}}}};
  std::vector<media::FrameOrigin> records;
  for (int i = 1; i <= kPanoramas; ++i) {
    records.push_back({.prepared_name = fmt::format("{}.jpg", i)});
    model.images.push_back({.camera_id = 1, .name = records.back().prepared_name});
  }
  measure(state, [&](Bench& bench) {
    process::RunContext run;
    const auto faces = write_panorama_face_model(
        model, records,
        {.panoramas = bench.panoramas, .output = bench.faces, .quality = Quality::kHigh}, run);
    return faces.has_value();
  });
}

void v360(benchmark::State& state) {
  constexpr const char* kViews[] = {"yaw=0",  "yaw=180",  "yaw=-90",
                                    "yaw=90", "pitch=90", "pitch=-90"};
  measure(state, [&](Bench& bench) {
    std::string filters = "format=rgba,split=6[s0][s1][s2][s3][s4][s5]";
    std::vector<std::string> outputs;
    for (int i = 0; i < 6; ++i) {
      filters += fmt::format(";[s{0}]v360=e:flat:{1}:h_fov=92:v_fov=92:w={2}:h={2}[o{0}]", i,
                             kViews[i], kFace);
      for (const std::string& word :
           {std::string("-map"), fmt::format("[o{}]", i), std::string("-compression_level"),
            std::string("1"), std::string("-pred"), std::string("sub"),
            (bench.faces / fmt::format("%d-{}.png", i)).native()})
        outputs.push_back(word);
    }
    std::vector<std::string> arguments = {"-i", (bench.panoramas / "%d.jpg").native(),
                                          "-filter_complex", filters};
    arguments.insert(arguments.end(), outputs.begin(), outputs.end());
    return platform::create_folders(bench.faces) && bench.ffmpeg(std::move(arguments));
  });
}

BENCHMARK(merivon)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(2);
BENCHMARK(v360)->Unit(benchmark::kMillisecond)->UseRealTime()->Iterations(2);

}  // namespace
}  // namespace torvane::reconstruction
