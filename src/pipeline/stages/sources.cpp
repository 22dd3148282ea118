#include "media/source_images.h"

#include "media/photos/image_staging.h"
#include "media/video/video_preparation.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/stages/stages.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

bool is_prepared(const Run& run, const SourceCheckpoint& source) {
  return !source.names.empty() && std::ranges::all_of(source.names, [&](const std::string& name) {
    return platform::is_file(run.paths.frames_dir / name) &&
           platform::is_file(run.paths.colmap_frames_dir / name);
  });
}

Result<SourceCheckpoint> prepare_source(Run& run, const MaterialInput& material, size_t index) {
  SourceCheckpoint source{.id = material.id, .identity = material.identity.value_or("")};
  source.originals = TRY(list_input_sources(material.source));
  media::WorkingImages images = TRY(media::begin_source_images(
      run.paths.work_dir / "inputs" / fmt::format("{:04}", index) / "partial"));
  images.preparation_policy = run.state.ordinary_image_preparation_version;
  if (const auto* video = std::get_if<VideoFile>(&material.source.value)) {
    const auto frames = TRY(media::prepare_video_frames(run.engines,
                                                        {.video = video->path,
                                                         .target = images,
                                                         .logs = run.paths.logs_dir,
                                                         .quality = run.state.preset},
                                                        run.context));
    source.video = frames.info;
  } else {
    const auto photos = TRY(
        media::inspect_image_sequence(source.originals, media::SequenceSizes::kAny, run.cancel()));
    TRY(media::prepare_photos(photos, images, run.context));
    source.image_sequence = photos.info;
  }
  const std::string prefix = fmt::format("b0_s{:04}_", index);
  source.names = TRY(media::share_source_images(images,
                                                {.frames = run.paths.frames_dir,
                                                 .colmap_images = run.paths.colmap_frames_dir,
                                                 .masks = run.paths.masks_dir,
                                                 .prefix = prefix},
                                                run.cancel()));
  return source;
}

}  // namespace

Result<> prepare_sources(Run& run) {
  const auto& materials = std::get<MaterialInputs>(run.inputs().request.value).items;
  std::vector<SourceCheckpoint>& sources = run.inputs().sources;
  for (size_t i = 0; i < materials.size(); ++i) {
    const auto known = std::ranges::find(sources, materials[i].id, &SourceCheckpoint::id);
    if (known != sources.end() && is_prepared(run, *known)) continue;
    SourceCheckpoint prepared = TRY(prepare_source(run, materials[i], i));
    if (known != sources.end()) sources.erase(known);
    sources.push_back(std::move(prepared));
  }
  run.inputs().prepared = true;
  return check_inputs_unchanged(run.inputs().request);
}

}  // namespace torvane::pipeline
