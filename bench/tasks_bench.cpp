// What 500 tasks with 200 events each cost: reading them at the program's start, saving them, and
// applying one event; and a step that reports far more often than anybody reads.
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "pipeline/run/progress.h"
#include "platform/temporary_folder.h"
#include "presets/current_config.h"
#include "tasks/records/task_events.h"
#include "tasks/records/task_store.h"

namespace torvane::tasks {
namespace {

Uuid id(uint32_t number) {
  return {{static_cast<uint8_t>(number >> 8), static_cast<uint8_t>(number)}};
}

activity::PipelineEvent event(uint64_t sequence) {
  return {.operation = activity::PipelineOperation{.source_id = "garden", .id = 3},
          .sequence = sequence,
          .timestamp = now(),
          .kind = activity::EventKind::kProgress,
          .stage = PipelineStage::kTrainingSplats,
          .substage = "training",
          .progress = 70,
          .stage_progress = 40,
          .message = fmt::format("正在生成高斯泼溅（{}/30000）", sequence),
          .current = sequence,
          .total = 30'000,
          .unit = "steps",
          .elapsed_ms = 1000 * sequence};
}

TaskRecord task(uint32_t number) {
  TaskRecord record{.task_id = id(number),
                    .run_id = id(number),
                    .input_path = "/home/anna/Videos/garden.mp4",
                    .projects_root = "/home/anna/Documents/Torvane",
                    .configuration = presets::current_pipeline_config()->document,
                    .status = TaskStatus::kRunning,
                    .runs = {{.run_id = id(number)}}};
  for (uint64_t i = 1; i <= 200; ++i) {
    auto told = event(i);
    apply_event(record, told);
  }
  return record;
}

struct Bench {
  Bench() {
    for (uint32_t i = 0; i < 500; ++i) store.put(task(i));
    if (!store.save()) std::abort();
  }
  const platform::TemporaryFolder folder;
  TaskStore store{folder.path()};
};

Bench& bench() {
  static Bench instance;
  return instance;
}

void apply_one_event(benchmark::State& state) {
  bench();
  uint64_t sequence = 200;
  for (auto _ : state) {
    auto told = event(++sequence);
    bench().store.change(id(7), [&](TaskRecord& record) { apply_event(record, told); });
  }
}
BENCHMARK(apply_one_event);

void save_after_one_event(benchmark::State& state) {
  uint64_t sequence = 200;
  for (auto _ : state) {
    auto told = event(++sequence);
    bench().store.change(id(7), [&](TaskRecord& record) { apply_event(record, told); });
    if (!bench().store.save()) state.SkipWithError("not saved");
  }
  state.SetBytesProcessed(static_cast<int64_t>(
      platform::file_status(bench().folder.path() / "tasks.json")->size * state.iterations()));
}
BENCHMARK(save_after_one_event)->Unit(benchmark::kMillisecond);

void load_at_the_start(benchmark::State& state) {
  for (auto _ : state) {
    TaskStore store(bench().folder.path());
    if (!store.load()) state.SkipWithError("not loaded");
  }
}
BENCHMARK(load_at_the_start)->Unit(benchmark::kMillisecond);

void report_in_a_flood(benchmark::State& state) {
  uint64_t told = 0;
  pipeline::RunProgress progress([&](activity::PipelineEvent) { ++told; });
  process::RunContext run;
  progress.follow(run);
  uint64_t step = 0;
  for (auto _ : state)
    run.report({.stage = PipelineStage::kTrainingSplats, .current = ++step, .total = 1ULL << 60});
  state.counters["told"] = static_cast<double>(told);
}
BENCHMARK(report_in_a_flood);

}  // namespace
}  // namespace torvane::tasks
