#include "pipeline/bridge/workspace.h"

#include <ranges>

#include "json/json.h"
#include "json/record.h"
#include "media/pictures/image_projection.h"
#include "media/working_images.h"
#include "pipeline/stages/feature_inputs.h"
#include "pipeline/state/work_paths.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/mapping/feature_database.h"

namespace torvane::pipeline {

JSON_RECORD(BridgePublication, required("checkpoint", &BridgePublication::checkpoint),
            required("model", &BridgePublication::model),
            required("additions", &BridgePublication::additions));

namespace {

using Names = std::set<std::string>;

constexpr const char* kWorkspace = "joint-bridge";

std::unexpected<Error> mismatch() {
  return fail("Bridge publication does not match the saved input plan");
}

template <class Record>
Result<> check_same(const Record& published, const Record& saved) {
  if (TRY(json::compact_text(published)) != TRY(json::compact_text(saved))) return mismatch();
  return {};
}

Names as_set(const std::vector<std::string>& names) { return {names.begin(), names.end()}; }

// The record of a new frame tells of the planned one, and the frame is called by its number.
bool is_record_of(const media::FrameOrigin& record, const media::PlannedFrame& planned,
                  const PreparedCapture& saved) {
  const auto prefix = frame_namespace(saved);
  return prefix && record.batch_id == saved.id &&
         record.source_index == planned.source_frame_index &&
         std::isfinite(planned.timestamp_seconds) &&
         record.timestamp_seconds == planned.timestamp_seconds &&
         Path(record.prepared_name).stem() ==
             *prefix + media::source_frame_name(planned.source_frame_index, "");
}

// The names of the source's new frames.
Result<Names> find_additions(const PreparedCapture& published, const PreparedCapture& saved) {
  PreparedCapture unchanged = published;
  unchanged.names = saved.names;
  unchanged.panorama_records = saved.panorama_records;
  if (unchanged.frames && saved.frames)
    unchanged.frames->extracted_frames = saved.frames->extracted_frames;
  TRY(check_same(unchanged, saved));

  const Names before = as_set(saved.names), after = as_set(published.names);
  if (before.size() != saved.names.size() || after.size() != published.names.size() ||
      !std::ranges::includes(after, before))
    return mismatch();
  Names added;
  std::ranges::set_difference(after, before, std::inserter(added, added.end()));

  const auto& planned = saved.bridge_frames;
  const auto& known = saved.panorama_records;
  const auto& records = published.panorama_records;
  if (added.size() != planned.size() || records.size() != known.size() + planned.size() ||
      !std::ranges::equal(records | std::views::take(known.size()), known))
    return mismatch();
  for (size_t i = 0; i < planned.size(); ++i) {
    const media::FrameOrigin& record = records[known.size() + i];
    if (!is_record_of(record, planned[i], saved) || !added.contains(record.prepared_name))
      return mismatch();
  }
  if (!added.empty() && published.frames && published.frames->extracted_frames != after.size())
    return mismatch();
  return added;
}

Result<> check_pictures(const project::ProjectPaths& workspace, const Names& names,
                        const CancelToken& cancel) {
  std::vector<Path> pictures;
  for (const Path& folder : {workspace.frames_dir, workspace.colmap_frames_dir})
    for (const std::string& name : names)
      pictures.push_back(TRY(reconstruction::resolve_contained_file(folder, name)));
  TRY(media::scan_image_headers_parallel(pictures, cancel));
  return {};
}

// The model and the database know the published pictures and no others.
Result<> check_reconstruction(const project::ProjectPaths& paths,
                              const BridgePublication& publication, const Names& names,
                              const CancelToken& cancel) {
  const project::ProjectPaths workspace = bridge_workspace(paths);
  const Path model = TRY(resolve_bridge_model_path(paths, publication));
  const Path database = TRY(platform::real_path(database_path(workspace)));
  if (!is_inside(database, TRY(platform::real_path(workspace.colmap_dir)))) return mismatch();
  const auto cameras = TRY(reconstruction::read_image_cameras(database));
  if (!std::ranges::equal(cameras | std::views::keys, names)) return mismatch();
  const auto found = TRY(reconstruction::validate_reusable_colmap_input(
      {.model = model, .images = workspace.colmap_frames_dir, .database = database, .identity = {}},
      cancel));
  if (!found.database_fits || !std::ranges::includes(names, as_set(found.image_names)))
    return mismatch();
  return {};
}

}  // namespace

project::ProjectPaths bridge_workspace(const project::ProjectPaths& paths) {
  project::ProjectPaths workspace = paths;
  const Path folder = paths.work_dir / kWorkspace;
  workspace.work_dir = folder;
  workspace.state_file = folder / "state.json";
  workspace.frames_dir = folder / "frames";
  workspace.colmap_frames_dir = folder / "colmap_frames";
  workspace.masks_dir = folder / "masks";
  workspace.colmap_dir = folder / "colmap";
  workspace.brush_dir = folder / "brush";
  return workspace;
}

std::optional<std::string> frame_namespace(const PreparedCapture& video) {
  if (video.names.empty()) return std::nullopt;
  const std::string& first = video.names.front();
  const size_t length = first.find(media::kFramePrefix);
  if (length == std::string::npos) return std::nullopt;
  return first.substr(0, length);
}

Path bridge_publication_file(const project::ProjectPaths& paths) {
  return bridge_workspace(paths).work_dir / "publication.json";
}

Result<Path> resolve_bridge_model_path(const project::ProjectPaths& paths,
                                       const BridgePublication& publication) {
  const Path& model = publication.model;
  const auto invalid = [] { return fail("Invalid bridge publication path"); };
  Path below = model;
  if (model.is_absolute()) {
    auto part = std::find(model.begin(), model.end(), Path(kWorkspace));
    if (part == model.end()) return invalid();
    below.clear();
    while (++part != model.end()) below /= *part;
  }
  if (!is_plain_relative(below)) return invalid();
  const project::ProjectPaths workspace = bridge_workspace(paths);
  const Path folder = TRY(platform::real_path(workspace.work_dir / below));
  if (!is_inside(folder, TRY(platform::real_path(workspace.colmap_dir)))) return invalid();
  return folder;
}

Result<> validate_bridge_publication(const project::ProjectPaths& paths,
                                     const InputCheckpoint& saved,
                                     const BridgePublication& publication,
                                     const CancelToken& cancel) {
  InputCheckpoint unchanged = publication.checkpoint;
  unchanged.sources = saved.sources;
  unchanged.telemetry = saved.telemetry;
  const auto& sources = publication.checkpoint.sources;
  if (!saved.prepared || !saved.bridge_used || sources.size() != saved.sources.size())
    return mismatch();
  TRY(check_same(unchanged, saved));

  const project::ProjectPaths workspace = bridge_workspace(paths);
  Names all, additions;
  for (size_t i = 0; i < sources.size(); ++i) {
    TRY(cancel.check());
    const Names added = TRY(find_additions(sources[i], saved.sources[i]));
    for (const std::string& name : sources[i].names)
      if (!all.insert(name).second) return mismatch();
    if (added.empty()) continue;
    TRY(check_feature_inputs(
        {.images = workspace.frames_dir,
         .masks = workspace.masks_dir,
         .names = {added.begin(), added.end()},
         .masks_required = saved.sources[i].frames && saved.sources[i].frames->has_alpha},
        cancel));
    additions.insert(added.begin(), added.end());
  }
  if (additions.empty() || publication.additions.size() != additions.size() ||
      as_set(publication.additions) != additions)
    return mismatch();
  TRY(check_pictures(workspace, all, cancel));
  return check_reconstruction(paths, publication, all, cancel);
}

}  // namespace torvane::pipeline
