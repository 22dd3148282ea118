#include "engines/brush/runtime_observer.h"

#include "activity/engine_runtime.h"
#include "engines/brush/output.h"

namespace torvane::engines {
namespace {

using activity::EngineRuntimeState;
using activity::RuntimeSnapshot;

// Each returns whether there is something to tell at once.
struct Change {
  EngineRuntimeState& state;
  PipelineEngine engine;

  bool operator()(const process::Started& started) const {
    state.snapshot.process_id = started.process_id;
    set_runtime_phase(state, "running");
    return true;
  }
  bool operator()(const process::OutputLine& output) const {
    state.last_output = std::chrono::steady_clock::now();
    if (engine != PipelineEngine::kBrush) return false;
    const std::string phase = state.snapshot.phase;
    read_trainer_line(state, output.line, state.last_output);
    return state.snapshot.phase != phase;
  }
  bool operator()(const process::ProcessResources& sample) const {
    RuntimeSnapshot& snapshot = state.snapshot;
    if (sample.process_id != snapshot.process_id) return false;
    snapshot.resources = sample;
    for (const process::GpuResources& gpu : sample.gpus) {
      if (gpu.name == snapshot.device && gpu.memory_total_mib)
        snapshot.config["device_total_memory_mb"] = std::to_string(*gpu.memory_total_mib);
    }
    return true;
  }
  bool operator()(const process::Heartbeat&) const { return true; }
  bool operator()(const process::Exited&) const {
    set_runtime_phase(state, "stopped");
    return true;
  }
  bool operator()(const process::LogOpened&) const { return false; }
  bool operator()(const process::LogClosed&) const { return false; }
};

}  // namespace

process::ProcessObserver observe_runtime(PipelineEngine engine, RuntimeListener listener) {
  return [state = std::make_shared<EngineRuntimeState>(), engine,
          listener = std::move(listener)](const process::ProcessEvent& event) {
    std::optional<RuntimeSnapshot> picture;
    {
      std::lock_guard lock(state->mutex);
      if (std::visit(Change{*state, engine}, event))
        picture = publish_runtime_snapshot(*state, std::chrono::steady_clock::now());
    }
    if (picture) listener(*picture);
  };
}

}  // namespace torvane::engines
