#include "base/engine_failure.h"

#include <fmt/format.h>

namespace torvane {

ProcessTermination ProcessTermination::exited(int32_t code) {
  return {.exit_code = code,
          .windows_status = fmt::format("0x{:08X}", static_cast<uint32_t>(code))};
}

ProcessTermination ProcessTermination::signalled(int32_t signal, bool core_dumped) {
  return {.signal = signal, .core_dumped = core_dumped};
}

std::string ProcessTermination::exit_code_text() const {
  return exit_code ? std::to_string(*exit_code) : "N/A";
}

std::string ProcessTermination::text() const {
  std::string text = exit_code ? fmt::format("exit_code: Some({})", *exit_code) : "exit_code: None";
  if (windows_status) text += fmt::format(" ({})", *windows_status);
  if (signal) {
    text += fmt::format("; signal: {}; core_dumped: {}", *signal,
                        core_dumped ? fmt::format("Some({})", *core_dumped) : "None");
  }
  return text;
}

std::string EngineFailure::text() const {
  const char* name = engine == PipelineEngine::kColmap  ? "COLMAP"
                     : engine == PipelineEngine::kBrush ? "Brush"
                                                        : "Engine";
  std::string text = fmt::format("{} {} attempt {}: {}\n{}", name, step,
                                 previous_attempts.size() + 1, termination.text(), detail);
  for (size_t i = 0; i < previous_attempts.size(); ++i) {
    text += fmt::format("\n--- previous attempt {} (context only) ---\n{}\n{}", i + 1,
                        previous_attempts[i].termination.text(), previous_attempts[i].detail);
  }
  return text;
}

}  // namespace torvane
