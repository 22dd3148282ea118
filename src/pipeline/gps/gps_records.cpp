#include "pipeline/gps/gps_records.h"

#include "json/file.h"
#include "media/files_identity.h"
#include "pipeline/reshoot/snapshot/source_context.h"

namespace torvane::pipeline {
namespace {

Result<> add_record(const std::string& name, const Path& photo, const CancelToken& cancel,
                    std::vector<GpsRecord>& records) {
  TRY(cancel.check());
  const auto fix = media::read_gps_metadata(photo);
  if (!fix) return {};
  std::string identity = TRY(gps_source_identity(photo));
  records.push_back(
      {.name = name, .fix = *fix, .source = photo, .source_identity = std::move(identity)});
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
  if (gps.status == "complete" || gps.reference_valid) saved.origin = manifest->origin;
  return saved;
}

}  // namespace

Result<GpsPositions> gather_gps_records(const Run& run) {
  GpsPositions found;
  const auto& sources = run.inputs().sources;
  if (const SourceCheckpoint* project = find_source_project(sources)) {
    if (auto saved = saved_positions(run.paths.work_dir / kReshootSnapshotFolder))
      found = *std::move(saved);
    if (found.records.empty())
      for (const std::string& name : project->names)
        TRY(add_record(name, run.paths.frames_dir / name, run.cancel(), found.records));
  }
  for (const SourceCheckpoint& source : sources) {
    if (source.id == kSourceProjectId || source.video) continue;
    if (source.names.size() != source.originals.size())
      return fail(media::material_changed_error());
    for (size_t i = 0; i < source.names.size(); ++i)
      TRY(add_record(source.names[i], source.originals[i], run.cancel(), found.records));
  }
  return found;
}

}  // namespace torvane::pipeline
