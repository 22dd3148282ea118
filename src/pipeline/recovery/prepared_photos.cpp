#include "pipeline/recovery/prepared_photos.h"

#include "base/threads.h"
#include "media/working_files.h"
#include "pipeline/inputs/input_identity.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

struct WorkingPhoto {
  Path picture;
  const CapturedFile* photo;
};

// Empty where any picture is more than a second name or a copy of its photo.
std::vector<WorkingPhoto> find_plain_photos(const Run& run, const ArtifactManifest& prepared,
                                            const PreparedCapture& capture) {
  std::unordered_map<std::string_view, const ArtifactFile*> recorded;
  for (const ArtifactFile& file : prepared.files) recorded[file.relative_path] = &file;
  const FilesByPath photos = files_by_path(find_record(run.inputs().captures, capture.id));
  if (capture.names.size() != capture.originals.size()) return {};

  std::vector<WorkingPhoto> found;
  for (size_t i = 0; i < capture.names.size(); ++i) {
    const CapturedFile* photo = find_file(photos, capture.originals[i]);
    for (const Path& folder : {run.paths.frames_dir, run.paths.colmap_frames_dir}) {
      const Path picture = folder / capture.names[i];
      const auto known = recorded.find(shown(picture.lexically_relative(run.paths.root)));
      if (!photo || known == recorded.end() || known->second->sha256 != photo->sha256) return {};
      found.push_back({picture, photo});
    }
  }
  return found;
}

Result<> check_photo(const Run& run, const CapturedFile& photo) {
  const auto now = TRY(platform::file_status(photo.path));
  if (now.size == photo.size && TRY(run.digests.of(photo.path, run.cancel())) == photo.sha256)
    return {};
  return input_changed_error(photo.path);
}

}  // namespace

Result<> restore_photos(const Run& run) {
  const auto prepared = run.state.artifact_manifests.entries.find("prepared");
  if (prepared == run.state.artifact_manifests.entries.end()) return {};
  for (const PreparedCapture& capture : run.inputs().sources) {
    const std::vector<WorkingPhoto> all = find_plain_photos(run, prepared->second, capture);
    TRY(parallel_for(all.size(), run.cancel(), [&](size_t i) -> Result<> {
      const auto& [picture, photo] = all[i];
      const auto now = fingerprint_artifact_file(run.paths.root, picture, run.cancel(),
                                                 {&prepared->second, run.digests});
      if (now && now->sha256 == photo->sha256) return {};
      TRY(run.cancel().check());
      TRY(check_photo(run, *photo));
      TRY(platform::create_folders(picture.parent_path()));
      return media::place_file(photo->path, picture, run.cancel());
    }));
  }
  return {};
}

}  // namespace torvane::pipeline
