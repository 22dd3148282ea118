#include "engines/engine_failure_signals.h"

#include <algorithm>
#include <csignal>

#include "base/failure_name.h"
#include "base/numbers.h"
#include "base/text.h"
#include "engines/engine_words.h"

namespace torvane::engines {
namespace {

// The trainer is a Rust program: this is how it ends after a panic, which says what was wrong.
constexpr int32_t kPanicExitCode = 101;

void keep(Evidence& evidence, std::string_view line) {
  const std::string_view start = first_characters(line, 512);
  if (evidence.size() < 4 && std::ranges::find(evidence, start) == evidence.end())
    evidence.emplace_back(start);
}

// "[time] Export at iteration 30000 failed: ...". The iteration, unless the line tells of another
// file than the final model.
std::optional<uint64_t> failed_export(std::string_view line) {
  line = trim(line);
  if (line.starts_with('[') && line.contains("] ")) line.remove_prefix(line.find("] ") + 2);
  constexpr std::string_view kStart = "Export at iteration ";
  if (!line.starts_with(kStart)) return std::nullopt;
  line.remove_prefix(kStart.size());
  const size_t blank = line.find(' ');
  const auto iteration = parse_number<uint64_t>(line.substr(0, blank));
  if (!iteration || !line.substr(blank + 1).starts_with("failed")) return std::nullopt;
  const std::string_view rest = line.substr(blank + 1 + std::string_view("failed").size());
  if (rest.empty()) return iteration;
  if (!rest.starts_with(':')) return std::nullopt;

  const auto file = text_after(rest, fmt::format(": iteration {}, ", *iteration));
  const bool other_file =
      file && !file->starts_with("final.ply.tmp:") && !file->starts_with("final.ply.tmp.ply:");
  return other_file ? std::nullopt : iteration;
}

std::optional<int32_t> reported_os_error(std::string_view line) {
  const auto number = text_after(line, "(os error ");
  return number ? parse_number<int32_t>(number->substr(0, number->find(')'))) : std::nullopt;
}

struct Verdict {
  std::optional<FailureClass> failure_class;
  Evidence evidence;
};

Verdict judge_colmap(const std::string& step, const ProcessTermination& termination,
                     const EngineFailureSignals& signals) {
  if (!signals.storage.empty()) return {FailureClass::kMapperStorage, signals.storage};
  if (termination.crashed()) return {FailureClass::kColmapCrash, signals.exception};
  if (step == "mapper" && !signals.no_model.empty())
    return {FailureClass::kMapperSource, signals.no_model};
  return {};
}

bool ended_in_gpu_initialization(const EngineFailureSignals& signals) {
  return signals.gpu_initialization_started && !signals.gpu_initialization_completed;
}

Verdict judge_brush(const ProcessTermination& termination, const EngineFailureSignals& signals) {
  if (signals.final_export) return {{}, {signals.final_export->line}};
  if (!signals.out_of_memory.empty())
    return {FailureClass::kBrushOutOfMemory, signals.out_of_memory};
  if (!signals.buffer_too_big.empty())
    return {FailureClass::kBrushResourceLimit, signals.buffer_too_big};
  if (!signals.device_lost.empty()) return {FailureClass::kBrushDeviceLost, signals.device_lost};
  if (!signals.unsupported_feature.empty())
    return {FailureClass::kBrushGpu, signals.unsupported_feature};
  if (termination.crashed() && ended_in_gpu_initialization(signals))
    return {FailureClass::kBrushGpu, {}};
  if (!signals.dataset.empty()) return {FailureClass::kBrushDataset, signals.dataset};

  const bool gave_up =
      termination.exit_code && !termination.success() && termination.exit_code != kPanicExitCode;
  const bool explained =
      !signals.storage.empty() || signals.diagnostic_seen || signals.final_export_failure_seen;
  if (gave_up && !explained) return {{}, signals.non_finite_loss};
  return {};
}

// Lines that whoever reads the log later can search for.
std::string brush_facts(const std::optional<FailureClass>& failure_class,
                        const EngineFailureSignals& signals) {
  std::string facts;
  if (const auto& failed = signals.final_export) {
    facts += fmt::format(
        "\nfailure_reason=brush_final_export_failed\nexport_iteration={}\nreported_os_error={}",
        failed->iteration, failed->os_error ? fmt::format("Some({})", *failed->os_error) : "None");
  }
  if (failure_class == FailureClass::kBrushGpu) {
    facts += signals.unsupported_feature.empty() ? "\nfailure_reason=gpu_initialization_terminated"
                                                 : "\nfailure_reason=gpu_feature_unsupported";
  }
  if (ended_in_gpu_initialization(signals)) facts += "\nexecution_phase=gpu_initialization";
  return facts;
}

// What ended the engine, whatever it was doing, by the names of failures.
std::vector<std::string> find_causes(const ProcessTermination& ended, std::string_view told) {
  std::vector<std::string> causes;
  if (was_killed(ended)) causes.emplace_back(name_of(FailureName::kKilledEngine));
  if (is_disk_full_text(told)) causes.emplace_back(name_of(IoKind::kStorageFull));
  if (is_database_locked_text(told)) causes.emplace_back(name_of(FailureName::kDatabaseInUse));
  return causes;
}

}  // namespace

void classify_engine_failure(EngineFailureSignals& signals, std::string_view line) {
  const std::pair<bool (*)(std::string_view), Evidence*> kinds[] = {
      {is_trainer_out_of_memory_text, &signals.out_of_memory},
      {is_buffer_too_big_text, &signals.buffer_too_big},
      {is_device_lost_text, &signals.device_lost},
      {is_unsupported_feature_text, &signals.unsupported_feature},
      {is_storage_failure_text, &signals.storage},
      {is_dataset_read_failure_text, &signals.dataset},
      {is_no_usable_sparse_model_text, &signals.no_model},
      {is_non_finite_loss_text, &signals.non_finite_loss},
      {is_exception_text, &signals.exception}};
  for (const auto& [matches, evidence] : kinds)
    if (matches(line)) keep(*evidence, line);

  const std::string lower = lower_ascii(line);
  signals.no_sparse_model_seen |= lower.contains("failed to create any sparse model");
  signals.diagnostic_seen |= is_diagnostic_line(line);
  signals.gpu_initialization_started |= lower.contains("gpu initialization started");
  signals.gpu_initialization_completed |= lower.contains("gpu initialization completed");

  const auto iteration = failed_export(line);
  signals.final_export_failure_seen |= iteration.has_value();
  if (iteration && iteration == signals.expected_final_iteration && !signals.final_export) {
    signals.final_export = {.line = std::string(first_characters(line, 1024)),
                            .iteration = *iteration,
                            .os_error = reported_os_error(line)};
  }
}

EngineFailure describe_engine_failure(PipelineEngine engine, std::string step,
                                      const process::EngineProcessOutput& output,
                                      const EngineFailureSignals& signals) {
  const ProcessTermination& termination = output.termination;
  const Verdict verdict = engine == PipelineEngine::kColmap
                              ? judge_colmap(step, termination, signals)
                          : engine == PipelineEngine::kBrush ? judge_brush(termination, signals)
                                                             : Verdict();
  std::string detail = process_output_tail(output);
  if (!verdict.evidence.empty())
    detail = join(verdict.evidence, "\n") + "\n--- current attempt tail ---\n" + detail;
  if (engine == PipelineEngine::kBrush) detail += brush_facts(verdict.failure_class, signals);

  auto causes = find_causes(termination, detail);
  // Also where the trainer could still say so: that is no crash, but people need the same advice.
  if (engine == PipelineEngine::kBrush && ended_in_gpu_initialization(signals))
    causes.emplace_back(name_of(FailureClass::kBrushGpu));
  const bool no_model = engine == PipelineEngine::kColmap && step == "mapper" &&
                        termination.exit_code == 1 && signals.no_sparse_model_seen &&
                        !signals.diagnostic_seen;
  return {.engine = engine,
          .step = std::move(step),
          .detail = std::move(detail),
          .termination = termination,
          .failure_class = verdict.failure_class,
          .heuristic = verdict.failure_class == FailureClass::kMapperStorage ||
                       verdict.failure_class == FailureClass::kMapperSource ||
                       verdict.failure_class == FailureClass::kBrushDataset,
          .no_usable_sparse_model = no_model,
          .final_export = engine == PipelineEngine::kBrush ? signals.final_export : std::nullopt,
          .names = causes};
}

bool was_killed(const ProcessTermination& ended) { return ended.signal == SIGKILL; }

Error with_end(const ProcessTermination& ended, const Error& error) {
  return was_killed(ended) ? named(FailureName::kKilledEngine, error) : error;
}

Error video_failure(const process::EngineProcessOutput& output, const Path& video,
                    std::string message) {
  const std::string tail = process_output_tail(output);
  std::vector<std::string> causes = find_causes(output.termination, tail);
  // So they say it: "/card/garden.mp4: Permission denied".
  for (const std::string_view line : lines(tail))
    if (const auto words = text_after(line, shown(video) + ": "))
      if (const auto kind = io_kind_of_words(*words)) causes.emplace_back(name_of(*kind));
  if (causes.empty()) causes.emplace_back(name_of(FailureName::kUnreadableVideo));
  Error error = Error::message(std::move(message));
  for (const std::string& cause : causes) error = error.known_as(cause);
  // It isn't the video's disk that is full.
  return is_disk_full_text(tail) ? error : error.about(video);
}

}  // namespace torvane::engines
