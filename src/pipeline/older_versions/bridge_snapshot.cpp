#include "pipeline/older_versions/bridge_snapshot.h"

#include "base/text.h"
#include "json/record.h"
#include "media/working_images.h"
#include "pipeline/older_versions/saved_work.h"
#include "pipeline/recovery/database_copy.h"
#include "pipeline/state/run_documents.h"
#include "project/document.h"
#include "project/working_folders.h"
#include "reconstruction/colmap/database_fingerprint.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::pipeline {
namespace {

using platform::FileKind;

// snapshot.json. Beside it lies the copy of the database.
struct BridgeSnapshot {
  uint32_t version = 0;
  std::string database_sha256;
  std::string database_semantics;  // of what it holds, however SQLite has arranged it
  media::FrameState frames;
  media::FramePlan plan;
  BridgeBackfillPlan bridge_plan;
  std::string initial_model;
  std::map<std::string, std::string> model_files;  // their digests by name
  uint64_t initial_registered = 0, initial_points = 0;
  std::optional<bool> actual_transparency;
  bool rollback_pending = false;  // the bridge had failed
  std::optional<uint64_t> duration_ms;

  static const json::Type& json();
};

JSON_RECORD(BridgeSnapshot, required("version", &BridgeSnapshot::version),
            required("database_sha256", &BridgeSnapshot::database_sha256),
            required("database_semantics", &BridgeSnapshot::database_semantics),
            required("frames", &BridgeSnapshot::frames), required("plan", &BridgeSnapshot::plan),
            required("bridge_plan", &BridgeSnapshot::bridge_plan),
            required("initial_model", &BridgeSnapshot::initial_model),
            required("model_files", &BridgeSnapshot::model_files),
            required("initial_registered", &BridgeSnapshot::initial_registered),
            required("initial_points", &BridgeSnapshot::initial_points),
            nullable("actual_transparency", &BridgeSnapshot::actual_transparency),
            defaulted("rollback_pending", &BridgeSnapshot::rollback_pending),
            nullable("duration_ms", &BridgeSnapshot::duration_ms));

// The bridge adds frames that weren't there, to all those that were.
bool is_sound(const BridgeSnapshot& snapshot) {
  std::set<uint64_t> frames;
  for (const auto& frame : snapshot.frames.selected_frames) frames.insert(frame.source_frame_index);
  const uint64_t before = frames.size();
  const auto& added = snapshot.bridge_plan.selected_frame_indices;
  frames.insert(added.begin(), added.end());
  return snapshot.version == 1 && snapshot.frames.extracted_frames == before &&
         snapshot.bridge_plan.initial_input_images == before &&
         frames.size() == before + added.size();
}

// Of the rows of all tables in their order.
Result<std::string> digest_semantics(const Path& file, const CancelToken& cancel) {
  const auto database = TRY(reconstruction::ColmapDatabase::open_immutable(file));
  TRY(database.check_integrity(cancel));
  Sha256 digest;
  auto tables = TRY(database.query(
      "SELECT name,sql FROM sqlite_schema WHERE type='table' AND name NOT LIKE 'sqlite_%' "
      "ORDER BY name"));
  while (TRY(tables.next())) {
    const std::string name(TRY(tables.text(0)));
    digest.add_text(name);
    digest.add_text(TRY(tables.text(1)));
    auto rows = TRY(database.query(
        fmt::format("SELECT * FROM \"{}\" ORDER BY rowid", join(split(name, '"'), "\"\""))));
    while (TRY(rows.next())) {
      TRY(cancel.check());
      digest.add("\xFF");
      for (int column = 0; column < rows.values().columns(); ++column)
        TRY(reconstruction::hash_database_value(rows.values(), column, digest));
    }
  }
  return digest.hex();
}

Path snapshot_folder(const Run& run) { return run.paths.colmap_dir / "legacy-bridge-snapshot"; }

// In all working folders.
std::vector<Path> pictures_of(const Run& run, uint64_t frame, bool has_alpha) {
  const std::string name = media::source_frame_name(frame, has_alpha ? ".png" : ".jpg");
  std::vector<Path> pictures = {run.paths.frames_dir / name, run.paths.colmap_frames_dir / name};
  if (has_alpha) pictures.push_back(media::mask_path(run.paths.masks_dir, name));
  return pictures;
}

class Undo {
 public:
  explicit Undo(Run& run) : run_(run) {}

  // Whether the snapshot can be trusted. An error that holds() knows says that it can't.
  Result<> check() {
    TRY(load());
    return prove();
  }

  Result<> run() {
    TRY(restore_database());
    for (const Path& picture : added_pictures()) TRY(platform::remove_file(picture));
    for (const char* name : {"bridge-images.txt", "bridge-pairs.txt", "sparse-bridge"})
      TRY(platform::remove_tree(run_.paths.colmap_dir / name));
    return restore_state();
  }

 private:
  // The project's own, and reached through no link.
  Result<> require(const Path& path, FileKind kind) const {
    const Path& root = run_.paths.root;
    const auto status = platform::link_status(path);
    if (!status && !status.error().is_not_found()) return fail(status.error());
    const auto place = project::resolve_in_project(root, path);
    if (!status || status->kind != kind || !place || *place != path.lexically_relative(root))
      return reconstruction::artifact_unavailable_error();
    return {};
  }
  Result<std::string> digest(const Path& file) const {
    TRY(require(file, FileKind::kRegular));
    return sha256_file(file, run_.cancel());
  }

  Result<> load() {
    const Path file = folder_ / "snapshot.json";
    TRY(require(folder_, FileKind::kFolder));
    TRY(require(file, FileKind::kRegular));
    auto snapshot = json::read_file<BridgeSnapshot>(file);
    if (!snapshot && snapshot.error().io_kind()) return fail(snapshot.error());
    if (!snapshot || !is_sound(*snapshot)) return reconstruction::artifact_unavailable_error();
    snapshot_ = *std::move(snapshot);
    return {};
  }

  // Below the project. Not all versions have kept it so.
  Path initial_model() const {
    const Path& model = snapshot_.initial_model;
    return snapshot_.initial_model.starts_with("work/") ? model : "work/colmap" / model;
  }

  Result<std::map<std::string, std::string>> digest_model() const {
    const Path model = run_.paths.root / initial_model();
    TRY(require(model, FileKind::kFolder));
    std::map<std::string, std::string> files;
    for (const char* ending : {"bin", "txt"})
      for (const char* part : {"cameras", "images", "points3D", "rigs", "frames"})
        if (const std::string name = fmt::format("{}.{}", part, ending);
            platform::path_exists(model / name))
          files[name] = TRY(digest(model / name));
    return files;
  }

  // All that is done later is settled here.
  Result<> prove() const {
    const BridgeBackfillCheckpoint& bridge = run_.state.bridge_backfill;
    if (bridge.plan != snapshot_.bridge_plan || !bridge.initial_model ||
        *bridge.initial_model != initial_model() || !is_plain_relative(initial_model()) ||
        TRY(digest(copy_)) != snapshot_.database_sha256 ||
        TRY(digest_semantics(copy_, run_.cancel())) != snapshot_.database_semantics ||
        snapshot_.model_files.empty() || TRY(digest_model()) != snapshot_.model_files)
      return reconstruction::artifact_unavailable_error();
    for (const Path& picture : added_pictures())
      if (platform::path_exists(picture)) TRY(require(picture, FileKind::kRegular));
    return {};
  }

  std::vector<Path> added_pictures() const {
    std::vector<Path> pictures;
    for (const uint64_t frame : snapshot_.bridge_plan.selected_frame_indices)
      std::ranges::copy(pictures_of(run_, frame, snapshot_.frames.has_alpha),
                        std::back_inserter(pictures));
    return pictures;
  }

  Result<> restore_database() const {
    const Path database = run_.database();
    const auto copy = [&] {
      return backup_colmap_database(run_.paths.root, copy_, database, run_.cancel());
    };
    if (platform::path_exists(database)) {
      const auto copied = copy();
      if (copied || !means_unusable_file(copied.error())) return copied;
    }
    // SQLite can't write to what is damaged. What lies beside it must not join the new one.
    TRY(platform::remove_file(database));
    for (const Path& sidecar : database_sidecars(database)) TRY(platform::remove_file(sidecar));
    return copy();
  }

  Result<> restore_state() {
    PipelineStateFile& state = run_.state;
    state.frames = snapshot_.frames;
    state.actual_transparency = snapshot_.actual_transparency;
    BridgeBackfillCheckpoint& bridge = state.bridge_backfill;
    if (!snapshot_.rollback_pending) {
      bridge = {};
      return save_pipeline_state(run_.paths, state);
    }
    bridge.status = BridgeBackfillStatus::kFailedRolledBack;
    bridge.selected_model = bridge.initial_model;
    bridge.final_registered_images = snapshot_.initial_registered;
    bridge.final_points3d = snapshot_.initial_points;
    bridge.duration_ms = snapshot_.duration_ms;
    return save_pipeline_state(run_.paths, state);
  }

  Run& run_;
  const Path folder_ = snapshot_folder(run_);
  const Path copy_ = folder_ / "database.db";
  BridgeSnapshot snapshot_;
};

// Nobody knows what was before. Frames that the project doesn't count yet go; whether those that
// remain and the database belong together is asked of every project.
Result<> forget_bridge(Run& run) {
  PipelineStateFile& state = run.state;
  std::set<uint64_t> counted;
  if (state.frames)
    for (const auto& frame : state.frames->selected_frames)
      counted.insert(frame.source_frame_index);
  if (const auto& plan = state.bridge_backfill.plan)
    for (const uint64_t frame : plan->selected_frame_indices)
      if (!counted.contains(frame))
        for (const Path& picture : pictures_of(run, frame, state.frames && state.frames->has_alpha))
          if (platform::is_file(picture)) TRY(platform::remove_file(picture));
  TRY(platform::remove_tree(snapshot_folder(run)));
  state.bridge_backfill = {};
  return save_pipeline_state(run.paths, state);
}

// Comes last, so it may be all that is left to do.
Result<> settle_snapshot(const Run& run) {
  const Path file = snapshot_folder(run) / "snapshot.json";
  auto snapshot = json::read_file<BridgeSnapshot>(file);
  if (!snapshot || !snapshot->rollback_pending) return {};
  snapshot->rollback_pending = false;
  return project::save_json_document(file, *snapshot);
}

// A snapshot, and frames, that were only half there.
Result<> remove_halves(const Run& run) {
  for (const auto& [folder, prefix] : {std::pair{run.paths.colmap_dir, ".legacy-bridge-snapshot-"},
                                       std::pair{run.paths.work_dir, "bridge-backfill-"}})
    for (const std::string& name : TRY(platform::list_folder(folder)))
      if (name.starts_with(prefix)) TRY(platform::remove_tree(folder / name));
  return {};
}

}  // namespace

Result<> undo_unfinished_bridge(Run& run) {
  PipelineStateFile& state = run.state;
  const BridgeBackfillStatus& status = state.bridge_backfill.status;
  if (status == BridgeBackfillStatus::kRunning) {
    Undo undo(run);
    TRY(TRY(holds(undo.check(), run.cancel())) ? undo.run() : forget_bridge(run));
  }
  if (status == BridgeBackfillStatus::kFailedRolledBack) TRY(settle_snapshot(run));
  return remove_halves(run);
}

}  // namespace torvane::pipeline
