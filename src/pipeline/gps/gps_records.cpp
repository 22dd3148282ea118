#include "pipeline/gps/gps_records.h"

#include "json/file.h"
#include "media/files_identity.h"
#include "pipeline/reshoot/snapshot/source_context.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

// What an earlier run has found in the same photos.
std::vector<GpsRecord> earlier_records(const Run& run) {
  auto manifest = json::read_file<GpsManifest>(gps_manifest_path(run.paths.work_dir));
  if (!manifest || !run.state.gps || !belongs_to(*manifest, *run.state.gps).value_or(false))
    return {};
  return std::move(manifest->records);
}

// Of photos that were taken in without a record, and of the pictures of a finished project. A
// position that is known stays as it was: the model was placed by it. The photo may be away with
// its memory card; then the working picture tells what it told, unless it was made anew.
Result<> add_record(const Run& run, const std::string& name, const Path& photo,
                    const std::vector<GpsRecord>& earlier, std::vector<GpsRecord>& records) {
  TRY(run.cancel().check());
  const bool is_here = platform::is_file(photo);
  const Path file = is_here ? photo : run.paths.frames_dir / name;
  const auto fix = media::read_gps_metadata(file);
  const auto known = std::ranges::find(earlier, name, &GpsRecord::name);
  if (known != earlier.end() && (!is_here || known->fix == fix)) {
    records.push_back(*known);
  } else if (fix) {
    std::string identity = TRY(gps_source_identity(file));
    records.push_back(
        {.name = name, .fix = *fix, .source = file, .source_identity = std::move(identity)});
  }
  return {};
}

// What the finished project has recorded, if that still belongs together.
std::optional<GpsPositions> saved_positions(const Path& snapshot) {
  const auto context = read_source_context(snapshot);
  auto manifest = json::read_file<GpsManifest>(gps_manifest_path(snapshot));
  if (!context || !context->gps || !manifest) return std::nullopt;
  const GpsCheckpoint& gps = *context->gps;
  if (!belongs_to(*manifest, gps).value_or(false)) return std::nullopt;
  GpsPositions saved{.records = std::move(manifest->records)};
  if (gps.status == "complete" || gps.has_true_scale) saved.origin = manifest->origin;
  return saved;
}

}  // namespace

Result<GpsPositions> gather_gps_records(const Run& run) {
  GpsPositions found;
  const std::vector<GpsRecord> earlier = earlier_records(run);
  const auto& sources = run.inputs().sources;
  if (const PreparedCapture* project = find_base_project(sources)) {
    if (auto saved = saved_positions(run.paths.work_dir / kReshootSnapshotFolder))
      found = *std::move(saved);
    if (found.records.empty())
      for (const std::string& name : project->names)
        TRY(add_record(run, name, run.paths.frames_dir / name, {}, found.records));
  }
  for (const PreparedCapture& source : sources) {
    if (source.id == kBaseProjectId || source.video) continue;
    if (source.names.size() != source.originals.size())
      return fail(media::material_changed_error());
    const FilesByPath taken = files_by_path(find_record(run.inputs().captures, source.id));
    for (size_t i = 0; i < source.names.size(); ++i) {
      if (const CapturedFile* photo = find_file(taken, source.originals[i])) {
        if (photo->position)
          found.records.push_back({.name = source.names[i],
                                   .fix = *photo->position,
                                   .source = photo->path,
                                   .source_identity = gps_source_identity(*photo)});
      } else {
        TRY(add_record(run, source.names[i], source.originals[i], earlier, found.records));
      }
    }
  }
  return found;
}

}  // namespace torvane::pipeline
