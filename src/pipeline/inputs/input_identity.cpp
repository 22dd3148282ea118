#include "pipeline/inputs/input_identity.h"

#include "media/files_identity.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::pipeline {
namespace {

Error changed(const Path& file) {
  return Error::coded("INPUT_CHANGED", media::material_changed_error().detail()).about(file);
}

}  // namespace

Result<std::string> compute_input_identity(const CaptureFiles& source) {
  if (const auto* folder = std::get_if<ImageFolder>(&source.value))
    return media::compute_image_folder_identity(folder->path);
  std::vector<Path> files = given_paths(source);
  std::ranges::sort(files);  // by their bytes, as all versions do
  const bool is_video = std::holds_alternative<VideoFile>(source.value);
  return media::compute_files_identity(is_video ? "video" : "images", files);
}

std::unexpected<Error> input_changed_error(const CaptureFiles& source) {
  return fail(changed(given_paths(source).front()));
}

std::unexpected<Error> input_changed_error(const Path& file) {
  return fail(changed(file).with_advice("把素材恢复原样后，也可以继续。"));
}

Result<> check_inputs_unchanged(const GenerationInputs& inputs) {
  TRY(list_distinct_paths(inputs));
  if (const auto* colmap = std::get_if<ReconstructionInput>(&inputs.value)) {
    TRY(reconstruction::validate_reusable_colmap_input(colmap->input));
    return {};
  }
  for (const CaptureInput& item : std::get<CaptureInputs>(inputs.value).items) {
    if (!item.identity || compute_input_identity(item.source) == *item.identity) continue;
    return input_changed_error(item.source);
  }
  return {};
}

}  // namespace torvane::pipeline
