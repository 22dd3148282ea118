#include "pipeline/reshoot/base_project/prepared_pictures.h"

#include "base/failure_name.h"
#include "base/threads.h"
#include "media/files_identity.h"
#include "media/pictures/image_projection.h"
#include "media/pictures/picture.h"
#include "media/working_images.h"
#include "pipeline/artifacts/stage_reuse.h"
#include "pipeline/reshoot/snapshot/source_context.h"
#include "pipeline/state/work_paths.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {
namespace {

std::unexpected<Error> incomplete_pictures(const Error& failure) {
  if (says_nothing_of_files(failure)) return fail(failure);
  const Error incomplete =
      is_named(failure, FailureName::kChangedCaptures)
          ? failure
          : Error::message("原项目缺少 COLMAP 专用图片，无法安全进行增量补拍。")
                .about(failure.file());
  return fail(named(FailureName::kIncompleteSource, incomplete));
}

using Pictures = std::map<std::string, PreparedPicture>;

Result<> add(const std::vector<std::string>& names, const PreparedPicture& picture,
             Pictures& pictures) {
  for (const std::string& name : names)
    if (!reconstruction::is_safe_image_name(name) || !pictures.emplace(name, picture).second)
      return fail("Prepared image names are unsafe or duplicated");
  return {};
}

// Of pictures that were taken over from an earlier project only its snapshot tells the rules.
Result<> add_inherited(const project::ProjectPaths& paths, const PreparedCapture& source,
                       const CancelToken& cancel, Pictures& pictures) {
  Pictures inherited;
  for (const auto& batch : TRY(load_reshoot_snapshot_v3(paths, cancel)).source_batches)
    TRY(add(batch.names, {.preparation_version = batch.ordinary_image_preparation_version},
            inherited));
  for (const std::string& name : source.names) {
    const auto picture = inherited.find(name);
    if (picture == inherited.end()) return snapshot_mapping_error();
    TRY(add({name}, picture->second, pictures));
  }
  return {};
}

// Prepared photos are second names of the user's own. Who edits such a photo in place changes what
// COLMAP has seen, and nothing else shows that.
Result<> check_photos_unedited(const project::ProjectPaths& paths, const PipelineStateFile& state,
                               const CancelToken& cancel) {
  const auto& manifests = state.artifact_manifests.entries;
  const auto prepared = manifests.find("prepared");
  if (prepared == manifests.end()) return {};
  std::map<std::string_view, const ArtifactFile*> recorded;
  for (const ArtifactFile& file : prepared->second.files) recorded[file.relative_path] = &file;
  for (const PreparedCapture& source : state.inputs->sources) {
    if (source.video || source.names.size() != source.originals.size()) continue;
    for (size_t i = 0; i < source.names.size(); ++i) {
      const Path frame = paths.frames_dir / source.names[i];
      const auto own = platform::file_status(frame),
                 original = platform::file_status(source.originals[i]);
      if (!own || !original || !own->same_file(*original)) continue;
      const ArtifactFile now =
          TRY(fingerprint_artifact_file(paths.root, frame, cancel, {.earlier = &prepared->second}));
      const auto then = recorded.find(now.relative_path);
      if (then != recorded.end() && !has_same_content(*then->second, now))
        return fail(media::material_changed_error().about(source.originals[i]));
    }
  }
  return {};
}

}  // namespace

Result<Pictures> collect_prepared_image_policies(const project::ProjectPaths& paths,
                                                 const PipelineStateFile& state,
                                                 const CancelToken& cancel) {
  TRY(check_versions(state));
  TRY(check_saved_policy_versions(state));
  Pictures pictures;
  for (const PreparedCapture& source : state.inputs->sources) {
    if (source.id == kBaseProjectId) {
      TRY(add_inherited(paths, source, cancel, pictures));
      continue;
    }
    const auto version = source.ordinary_image_preparation_version;
    const bool has_masks = source.frames && source.frames->mask_count.value_or(0) != 0;
    TRY(add(source.names, {.preparation_version = version, .has_mask = !version && has_masks},
            pictures));
  }
  return pictures;
}

Result<std::map<std::string, media::PictureSize>> check_prepared_pictures(
    const project::ProjectPaths& paths, const PipelineStateFile& state, const CancelToken& cancel) {
  const auto pictures = TRY(collect_prepared_image_policies(paths, state, cancel));
  std::vector<std::string> names;
  std::map<std::string, media::PictureSize> sizes;
  for (const auto& [name, picture] : pictures) {
    names.push_back(name);
    sizes[name] = {};
  }
  const auto check = [&](size_t i) -> Result<> {
    const PreparedPicture& picture = pictures.at(names[i]);
    const Path frame = paths.frames_dir / names[i];
    const auto saved = media::verify_saved_image(
        prepared_images(paths, picture.preparation_version), names[i], picture.has_mask, cancel);
    if (!saved) return fail(saved.error().about(frame));
    sizes.at(names[i]) = TRY(media::read_image_projection_info(frame)).stored_size;
    return {};
  };
  auto checked = check_photos_unedited(paths, state, cancel);
  if (checked) checked = parallel_for(names.size(), cancel, check, media::kDecodingThreads);
  if (!checked) return incomplete_pictures(checked.error());
  return sizes;
}

}  // namespace torvane::pipeline
