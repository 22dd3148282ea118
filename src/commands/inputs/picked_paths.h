// What the user has dropped or picked, before anything is opened.
#pragma once

#include "commands/services.h"
#include "pipeline/inputs/generation_inputs.h"

namespace torvane::commands {

struct DroppedPath {
  Path path;
  static const json::Type& json();
};
struct DroppedInput {
  ProjectInputType input_type = ProjectInputType::kVideo;
  static const json::Type& json();
};

struct PickedPaths {
  std::vector<Path> paths;
  static const json::Type& json();
};
// Reconstructions by other programs are refused, so captures are all that there can be.
struct GenerationPaths {
  std::variant<pipeline::CaptureInputs> value;
  static const json::Type& json();
};

Result<DroppedInput> classify_dropped_input(Services& services, const DroppedPath& dropped);
Result<std::vector<pipeline::CaptureInput>> classify_material_paths(Services& services,
                                                                    const PickedPaths& picked);
Result<GenerationPaths> classify_generation_paths(Services& services, const PickedPaths& picked);

}  // namespace torvane::commands
