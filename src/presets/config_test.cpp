#include "presets/config.h"

#include "base/text.h"
#include "presets/current_config.h"

namespace torvane::presets {
namespace {

// The built-in document with one member set, or taken out when the JSON text is empty.
std::string with(std::string_view path, std::string_view json_text) {
  json::Value document = load_pipeline_config(std::nullopt).value()->document;
  json::Value* object = &document;
  auto keys = split(path, '.');
  const std::string_view last = keys.back();
  keys.pop_back();
  for (std::string_view key : keys) object = object->find(key);
  if (json_text.empty()) {
    object->erase(last);
  } else {
    object->set(last, json::read<json::Value>(json_text).value());
  }
  return json::compact_text(document).value();
}

TEST(PipelineConfig, IsRefusedWithItsReason) {
  const struct {
    std::string_view path, value, reason;  // an empty reason: accepted
  } cases[] = {
      {"schemaVersion", "2", "Unsupported pipeline optimization schema version: 2"},
      {"schemaVersion", "0", "Unsupported pipeline optimization schema version: 0"},
      {"schemaVersion", "", "missing field `schemaVersion`"},
      {"_comment", "null", ""},
      {"shared.brushRefineEvry", "200", "unknown field `brushRefineEvry`"},
      {"shared.brushRefineEvery", "", "missing field `brushRefineEvery`"},
      {"shared.minimumFrames", "1", "shared.minimumFrames is out of range"},
      {"shared.minimumFrames", "60.0", "invalid type"},
      {"shared.bridgeTriggerRatio", "1.1", "shared.bridgeTriggerRatio is out of range"},
      {"shared.bridgeTriggerRatio", "1", ""},
      {"shared.minimumRegistrationRatio", "0.81",
       "shared.minimumRegistrationRatio must not exceed shared.goodRegistrationRatio"},
      {"highVram.largeMinimumMiB", "12000",
       "highVram.standardMinimumMiB must be below highVram.largeMinimumMiB"},
      {"qualities.fast.automaticOptimizationOff.frameRatio", "0",
       "qualities.fast.automaticOptimizationOff.frameRatio is out of range"},
      {"qualities.high.automaticOptimizationOn.rescueMaxFps", "3.9",
       "qualities.high.automaticOptimizationOn.rescueMaxFps is out of range"},
      {"qualities.high.automaticOptimizationOn.initialBrushProfile", "\"highEmergency\"",
       "Invalid initial trainer profile for quality high"},
      {"qualities.fast.automaticOptimizationOn.initialBrushProfile", "\"highLow\"",
       "Invalid initial trainer profile for quality fast"},
      {"brushProfiles.fast.maxResolution", "1281",
       "brushProfiles.fast.maxResolution is out of range"},
      {"brushProfiles.fast.densification", "[0.003,0.3,3500]", "invalid type"},
      {"brushProfiles.fast.densification._comment", "\"\"", "unknown field `_comment`"},
      {"brushProfiles.fast.densification.growthStopIter", "7001",
       "brushProfiles.fast.densification.growthStopIter is out of range"},
      {"brushProfiles.fast.densification", "null", ""},
      {"brushProfiles.highEmergency.maxSplats", "", "High profiles must define maxSplats"},
      {"brushProfiles.highEmergency.oomFallback", "\"highLarge\"",
       "Trainer profile fallbacks form a cycle at highLow"},
      {"brushProfiles.fast.oomFallback", "\"fast\"",
       "Trainer profile fallbacks form a cycle at fast"},
      {"brushProfiles.fast.oomFallback", "\"highLow\"",
       "Trainer profile fast falls back to a larger profile"},
      {"brushProfiles.fast.oomFallback", "\"legacy\"",
       "Trainer profile fast falls back to a larger profile"},
      {"brushProfiles.balanced.maxSplats", "1000000",
       "Trainer profile balanced falls back to a larger profile"},
      {"panoramaTraining.high.maxSplats", "10000001",
       "panoramaTraining.high.maxSplats is out of range"},
  };
  for (const auto& [path, value, reason] : cases) {
    const auto config = parse_pipeline_config(with(path, value));
    const std::string given = config ? "" : config.error().detail();
    EXPECT_EQ(given.substr(0, reason.size()), reason) << path << " " << value;
    EXPECT_EQ(config.has_value(), reason.empty()) << path << " " << value << " " << given;
  }
}

}  // namespace
}  // namespace torvane::presets
