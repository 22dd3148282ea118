#include "pipeline/recovery/needed_captures.h"

#include "base/sha256.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "project/working_folders.h"

namespace torvane::pipeline {
namespace {

bool is_prepared(const project::ProjectPaths& paths, const SourceCheckpoint& source) {
  return !source.names.empty() && std::ranges::all_of(source.names, [&](const std::string& name) {
    return platform::is_file(paths.frames_dir / name) &&
           platform::is_file(paths.colmap_frames_dir / name);
  });
}

// It still has the content of the picture that was made of it.
bool is_as_taken(const project::ProjectPaths& paths, const ArtifactManifest& prepared,
                 const Path& photo, const Path& picture) {
  const auto place = project::resolve_in_project(paths.root, picture);
  const auto now = platform::file_status(photo);
  if (!place || !now) return false;
  const auto then = std::ranges::find(prepared.files, shown(*place), &ArtifactFile::relative_path);
  return then != prepared.files.end() && then->file_size == now->size &&
         (!then->sha256 || sha256_file(photo).value_or("") == *then->sha256);
}

// The folder was emptied, or only the dates of its photos are others: copies have new ones, and
// those on a memory card move with the time zone.
bool has_nothing_new(const project::ProjectPaths& paths, const PipelineStateFile& state,
                     const MaterialInput& capture) {
  const auto& sources = state.inputs->sources;
  const auto found = std::ranges::find(sources, capture.id, &SourceCheckpoint::id);
  const auto photos = list_input_sources(capture.source);
  if (!photos || found == sources.end() || found->video) return false;
  const SourceCheckpoint& taken = *found;
  if (photos->empty()) return true;
  const auto prepared = state.artifact_manifests.entries.find("prepared");
  if (prepared == state.artifact_manifests.entries.end() || *photos != taken.originals ||
      compute_input_identity(capture.source) == taken.identity)
    return false;
  return std::ranges::equal(*photos, taken.names, [&](const Path& photo, const std::string& name) {
    return is_as_taken(paths, prepared->second, photo, paths.frames_dir / name);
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

Result<> check_captures(const project::ProjectPaths& paths, const PipelineStateFile& state) {
  auto needed = needed_captures(paths, *state.inputs);
  if (!needed) return {};
  if (auto* captures = std::get_if<MaterialInputs>(&needed->value)) {
    std::erase_if(captures->items, [&](const MaterialInput& capture) {
      return is_taken_in(paths, *state.inputs, capture) && has_nothing_new(paths, state, capture);
    });
    if (captures->items.empty()) return {};
  }
  return check_inputs_unchanged(*needed);
}

}  // namespace torvane::pipeline
