// Taking in 1 GB of an engine's output, against a pipe that is read in a plain loop.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <cstdio>

#include "process/engine_process.h"

namespace torvane::process {
namespace {

constexpr size_t kSize = 1 << 30;
const std::string kLine(79, 'x');
const std::string kCommand = "yes " + kLine + " | head -c " + std::to_string(kSize);

void relay(benchmark::State& run, const ProcessObserver& observer) {
  const EngineProcessRequest request = {.executable = "/bin/sh",
                                        .arguments = {"-c", kCommand},
                                        .output_tail_limit = 65536,
                                        .observer = observer};
  RunContext context;
  for (auto _ : run)
    if (!run_engine_process(request, context)) run.SkipWithError("the run failed");
  run.SetBytesProcessed(static_cast<int64_t>(run.iterations() * kSize));
}
void run_engine(benchmark::State& run) { relay(run, {}); }
void run_engine_reporting_lines(benchmark::State& run) {
  relay(run, [](const ProcessEvent& event) { benchmark::DoNotOptimize(&event); });
}
void plain_pipe(benchmark::State& run) {
  std::vector<char> buffer(1 << 18);
  for (auto _ : run) {
    std::FILE* pipe = ::popen(kCommand.c_str(), "r");
    while (::read(::fileno(pipe), buffer.data(), buffer.size()) > 0) benchmark::ClobberMemory();
    ::pclose(pipe);
  }
  run.SetBytesProcessed(static_cast<int64_t>(run.iterations() * kSize));
}
BENCHMARK(run_engine)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(run_engine_reporting_lines)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(plain_pipe)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
}  // namespace torvane::process
