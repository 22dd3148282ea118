// The mapper can leave several models. Where the system has chosen one, the file
// "kestrano-initialization-selection.json" beside them says which, and what was in it.
#pragma once

#include "reconstruction/mapping/mapper_output.h"

namespace torvane::reconstruction {

// The selected model, once it is proved to be still the same; nothing where none was selected. A
// changed model is a failure: another one must not silently take its place.
Result<std::optional<MapperModel>> read_selected_model(const Path& output,
                                                       const CancelToken& cancel);

// Copies a valid model into the output folder, beside those that are there, and selects it.
Result<> select_mapper_model(const MapperModel& model, const Path& output,
                             const CancelToken& cancel);

}  // namespace torvane::reconstruction
