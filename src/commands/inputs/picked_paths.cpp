#include "commands/inputs/picked_paths.h"

#include "json/record.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::commands {

JSON_RECORD(DroppedPath, required("path", &DroppedPath::path));
JSON_RECORD(DroppedInput, required("inputType", &DroppedInput::input_type));
JSON_RECORD(PickedPaths, required("paths", &PickedPaths::paths));
JSON_TAGGED(GenerationPaths, "kind", "materials");

Result<DroppedInput> classify_dropped_input(Services&, const DroppedPath& dropped) {
  return DroppedInput{TRY(pipeline::classify_dropped_input(dropped.path))};
}

Result<std::vector<pipeline::CaptureInput>> classify_material_paths(Services&,
                                                                    const PickedPaths& picked) {
  return pipeline::classify_material_paths(picked.paths);
}

Result<GenerationPaths> classify_generation_paths(Services&, const PickedPaths& picked) {
  return GenerationPaths{
      pipeline::CaptureInputs{TRY(pipeline::classify_material_paths(picked.paths))}};
}

}  // namespace torvane::commands
