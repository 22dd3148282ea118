#include "engines/brush/output.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/text.h"

namespace torvane::engines {
namespace {

using activity::EngineRuntimeState;
using activity::TrainingRuntime;

std::string_view before(std::string_view text, std::string_view marker) {
  return text.substr(0, text.find(marker));
}

// The value of "key=value" among the words of a text.
std::optional<std::string_view> value_in(std::string_view text, std::string_view key) {
  for (std::string_view word : words(text)) {
    const size_t equals = word.find('=');
    if (equals != std::string_view::npos && word.substr(0, equals) == key)
      return word.substr(equals + 1);
  }
  return std::nullopt;
}

template <class T, class Member>
void read_number(std::optional<std::string_view> text, Member& member) {
  if (const auto number = text ? parse_number<T>(*text) : std::nullopt) member = *number;
}

// Several can be true of one line; the last one then counts.
void read_phase(EngineRuntimeState& state, std::string_view line) {
  constexpr std::pair<std::string_view, const char*> kPhases[] = {
      {"GPU initialization started", "gpuInitialization"},
      {"GPU initialization completed", "loading"},
      {"Loading dataset", "loading"},
      {"Loading initial splats", "loading"},
      {"Trainer preparation started", "trainerPreparation"},
      {"Start training loop", "training"},
      {"First training step started", "training"},
      {"Running evaluation for iteration", "evaluation"},
      {"Export started:", "exporting"},
      {"Export succeeded", "training"},
      {"Export failed after", "training"},
      {"Training loop completed", "finishing"},
      {"Done training!", "finishing"}};
  if (line == "Initial splat initialization started")
    set_runtime_phase(state, "splatInitialization");
  for (const auto& [marker, phase] : kPhases)
    if (line.contains(marker)) set_runtime_phase(state, phase);
  if (line.contains("LOD ") &&
      (line.contains("Decimating") || line.contains("Computing sensitivity")))
    set_runtime_phase(state, "lodPreparation");
}

// "GPU initialization completed: backend=Vulkan device=Card A type=DiscreteGpu driver_info=581.15"
void read_device(activity::RuntimeSnapshot& snapshot, std::string_view line) {
  if (const auto name = parse_trainer_device_line(line)) {
    snapshot.device = *name;
    if (const auto memory = text_after(line, " memory_mib: "))
      snapshot.config["device_total_memory_mb"] = before(before(*memory, ","), " ");
  }
  if (!line.contains("GPU initialization completed")) return;
  if (const auto backend = value_in(line, "backend")) snapshot.backend = *backend;
  if (const auto device = text_after(line, "device="))
    snapshot.device = trim(before(*device, " type="));
  if (const auto driver = text_after(line, " driver_info="))
    snapshot.config["device_driver_version"] = trim(*driver);
}

TrainingRuntime& training_of(activity::RuntimeSnapshot& snapshot) {
  return snapshot.training ? *snapshot.training : snapshot.training.emplace();
}

void read_config(activity::RuntimeSnapshot& snapshot, std::string_view line) {
  if (!line.contains("Training config:") && !line.contains("Export config:")) return;
  const std::string_view config = *text_after(line, "config:");
  for (std::string_view word : words(config)) {
    if (const size_t equals = word.find('='); equals != std::string_view::npos)
      snapshot.config[std::string(word.substr(0, equals))] = word.substr(equals + 1);
  }
  read_number<uint64_t>(value_in(config, "total_iters"), training_of(snapshot).total);
  read_number<uint64_t>(value_in(config, "start_iter"), training_of(snapshot).start_iter);
}

void read_splat_count(activity::RuntimeSnapshot& snapshot, std::string_view line) {
  const auto count = parse_splat_count_line(line);
  if (!count) return;
  training_of(snapshot).splat_count = count->splats;
  if (count->iteration) training_of(snapshot).iteration = count->iteration;
}

// "PSNR 27.1, ssim 0.91"
void read_quality(activity::RuntimeSnapshot& snapshot, std::string_view line) {
  const auto psnr = text_after(line, "PSNR ");
  const auto ssim = psnr ? text_after(*psnr, ", ssim ") : std::nullopt;
  if (!ssim) return;
  read_number<double>(before(*psnr, ","), training_of(snapshot).psnr);
  read_number<double>(before(*ssim, " "), training_of(snapshot).ssim);
}

void read_speed(EngineRuntimeState& state, activity::Instant now) {
  TrainingRuntime& training = training_of(state.snapshot);
  training.steps_per_second.reset();
  training.remaining_seconds.reset();
  if (state.snapshot.phase != "training" || !training.iteration) return;
  const auto last =
      std::exchange(state.previous_progress, {{now, *training.iteration, training.lod}});
  if (!last || last->lod != training.lod || last->iteration >= *training.iteration) return;
  const double seconds = std::chrono::duration<double>(now - last->at).count();
  if (seconds <= 0 || seconds > 10) return;
  const double speed = static_cast<double>(*training.iteration - last->iteration) / seconds;
  training.steps_per_second = speed;
  if (training.total >= training.iteration)
    training.remaining_seconds = static_cast<double>(*training.total - *training.iteration) / speed;
}

// "Training progress: iteration=400 total=30000 lod=0"
void read_progress(EngineRuntimeState& state, std::string_view line, activity::Instant now) {
  const auto progress = text_after(line, "Training progress:");
  if (!progress) return;
  // Nothing else tells that an evaluation is over.
  if (state.snapshot.phase == "evaluation") set_runtime_phase(state, "training");
  TrainingRuntime& training = training_of(state.snapshot);
  read_number<uint64_t>(value_in(*progress, "iteration"), training.iteration);
  read_number<uint64_t>(value_in(*progress, "total"), training.total);
  read_number<uint32_t>(value_in(*progress, "lod"), training.lod);
  read_speed(state, now);
}

}  // namespace

void read_trainer_line(EngineRuntimeState& state, std::string_view line, activity::Instant now) {
  read_phase(state, line);
  read_device(state.snapshot, line);
  read_config(state.snapshot, line);
  read_splat_count(state.snapshot, line);
  read_quality(state.snapshot, line);
  read_progress(state, line, now);
}

std::optional<std::string_view> parse_trainer_device_line(std::string_view line) {
  if (!line.contains("Created wgpu compute server on device AdapterInfo")) return std::nullopt;
  const auto name = text_after(line, "AdapterInfo { name: \"");
  if (!name || !name->contains('"')) return std::nullopt;
  return before(*name, "\"");
}

std::optional<SplatCount> parse_splat_count_line(std::string_view line) {
  // "Refine iter 3000, 1250000 splats"
  if (const auto refined = text_after(line, "Refine iter ")) {
    const auto iteration = parse_number<uint64_t>(before(*refined, ","));
    const auto rest = text_after(*refined, ",");
    if (!iteration || !rest || !rest->contains(" splats")) return std::nullopt;
    const auto splats = parse_number<uint64_t>(trim(before(*rest, " splats")));
    return splats ? std::optional(SplatCount{iteration, *splats}) : std::nullopt;
  }
  if (!line.contains("Initial splats initialized in")) return std::nullopt;
  // "Initial splats initialized in 0.12s: 5000 splats"
  const size_t colon = line.rfind(": ");
  if (colon == std::string_view::npos) return std::nullopt;
  const std::string_view rest = trim(line.substr(colon + 2));
  const auto splats = parse_number<uint64_t>(before(rest, " "));
  return splats ? std::optional(SplatCount{{}, *splats}) : std::nullopt;
}

std::optional<uint32_t> parse_memory_limit_line(std::string_view line) {
  const auto rest = text_after(line, "Model limited by memory: ");
  return rest ? parse_number<uint32_t>(before(*rest, " ")) : std::nullopt;
}

bool parse_trainer_completion_line(std::string_view line) {
  const std::string lower = lower_ascii(line);
  return std::ranges::any_of(
      std::array<std::string_view, 4>{"training loop completed", "done training!",
                                      "export succeeded", "export failed after"},
      [&](std::string_view marker) { return lower.contains(marker); });
}

}  // namespace torvane::engines
