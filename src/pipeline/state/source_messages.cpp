#include "pipeline/state/source_messages.h"

#include <fmt/format.h>

#include <algorithm>

#include "pipeline/inputs/input_paths.h"
#include "presets/current_config.h"

namespace torvane::pipeline {

std::string source_display_name(const InputCheckpoint& checkpoint, std::string_view source_id) {
  std::string name;
  if (const auto* materials = std::get_if<MaterialInputs>(&checkpoint.request.value)) {
    const auto material = std::ranges::find(materials->items, source_id, &MaterialInput::id);
    if (material != materials->items.end())
      name = shown(tidy(primary_input_path({MaterialInputs{{*material}}})).filename());
  }
  return name.empty() ? std::string(source_id) : name;
}

std::optional<std::string> supplemental_source_line(const InputCheckpoint& checkpoint,
                                                    const SourceAdoption& adoption) {
  const double ratio = static_cast<double>(adoption.registered_frames) / adoption.prepared_frames;
  if (adoption.registered_frames == 0 ||
      ratio >= presets::current_pipeline_config()->shared.good_registration_ratio)
    return std::nullopt;
  return fmt::format(
      "{}：补拍画面已加入 {}/{} 张，部分新增画面未能找到与原场景的联系，效果可能受影响。",
      source_display_name(checkpoint, adoption.source_id), adoption.registered_frames,
      adoption.prepared_frames);
}

}  // namespace torvane::pipeline
