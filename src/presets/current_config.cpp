#include "presets/current_config.h"

#include <fmt/format.h>

#include <cstdio>
#include <cstdlib>

#include "base/log.h"
#include "platform/files.h"

namespace torvane::presets {

extern const std::string_view kEmbeddedPipelineConfig;

namespace {

constexpr uint64_t kLargestDocument = 1048576;

Result<PipelineConfig> load() {
  const char* variable = std::getenv("KESTRANO_PIPELINE_CONFIG");
  const auto file = variable && *variable ? std::optional<Path>(variable) : std::nullopt;
  auto config = load_pipeline_config(file);
  if (config)
    log::info("presets::config", "Pipeline configuration: {}", file ? shown(*file) : "built in");
  return config;
}

const Result<PipelineConfig>& loaded() {
  static const Result<PipelineConfig> config = load();
  return config;
}

}  // namespace

Result<PipelineConfig> load_pipeline_config(const std::optional<Path>& replacement) {
  if (!replacement) return parse_pipeline_config(kEmbeddedPipelineConfig);
  const std::string name = shown(*replacement);
  const auto unreadable = [&](const Error& error) {
    return fail(
        fmt::format("Cannot read pipeline optimization config {}: {}", name, error.detail()));
  };
  const auto invalid = [&](std::string_view reason) {
    return fail(fmt::format("Invalid pipeline optimization config {}: {}", name, reason));
  };
  const auto status = platform::file_status(*replacement);
  if (!status) return unreadable(status.error());
  if (!status->is_regular()) return invalid("not a regular file");
  if (status->size > kLargestDocument)
    return invalid(fmt::format("larger than {} bytes", kLargestDocument));
  const auto text = platform::read_file(*replacement, kLargestDocument);
  if (!text) return unreadable(text.error());
  auto config = parse_pipeline_config(*text);
  if (!config) return invalid(config.error().detail());
  return config;
}

Result<> initialize_pipeline_config() {
  if (!loaded()) return fail(loaded().error());
  return {};
}

PipelineConfig current_pipeline_config() {
  if (const RunScope& scope = current_run_scope())
    return std::static_pointer_cast<const PipelineOptimizationConfig>(scope);
  if (!loaded()) {
    fmt::print(stderr, "{}\n", loaded().error().detail());
    std::_Exit(1);  // other threads may be at work, so nothing is torn down
  }
  return *loaded();
}

PipelineConfig resolve_saved_pipeline_config(const std::optional<json::Value>& saved) {
  PipelineConfig current = current_pipeline_config();
  if (!saved || json::equivalent(*saved, current->document)) return current;
  const auto text = json::compact_text(*saved);
  auto config = text ? parse_pipeline_config(*text, json::Unknown::kSkip) : fail(text.error());
  if (config) return *config;
  log::warning("presets::config",
               "Saved pipeline configuration cannot be used, taking the configuration in force: {}",
               config.error().detail());
  return current;
}

}  // namespace torvane::presets
