#include "pipeline/recovery/needed_captures.h"

#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

bool is_prepared(const project::ProjectPaths& paths, const SourceCheckpoint& source) {
  return !source.names.empty() && std::ranges::all_of(source.names, [&](const std::string& name) {
    return platform::is_file(paths.frames_dir / name) &&
           platform::is_file(paths.colmap_frames_dir / name);
  });
}

}  // namespace

bool is_taken_in(const project::ProjectPaths& paths, const InputCheckpoint& inputs,
                 const MaterialInput& material) {
  return std::ranges::any_of(inputs.sources, [&](const SourceCheckpoint& source) {
    return source.id == material.id && source.identity == material.identity &&
           is_prepared(paths, source);
  });
}

std::optional<GenerationInputs> needed_captures(const project::ProjectPaths& paths,
                                                const InputCheckpoint& inputs) {
  const auto* captures = std::get_if<MaterialInputs>(&inputs.request.value);
  if (!captures) return inputs.request;
  MaterialInputs needed;
  for (const MaterialInput& capture : captures->items)
    if (!has_vanished(capture.source) || !is_taken_in(paths, inputs, capture))
      needed.items.push_back(capture);
  if (needed.items.empty()) return std::nullopt;
  return GenerationInputs{std::move(needed)};
}

}  // namespace torvane::pipeline
