#include "pipeline/older_versions/base_project/older_project.h"

#include "base/numbers.h"
#include "json/file.h"
#include "media/accepted_files.h"
#include "media/photos/panorama_images.h"
#include "media/video/frame_times.h"
#include "media/video/panorama_video.h"
#include "media/working_images.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

using Candidates = std::vector<SparseModelCandidate>;

// The frames of a 360° video are named by their number in it, and its preparation has kept when
// each is shown. None where that doesn't tell all of them.
std::vector<media::PlannedFrame> find_named_frames(const std::vector<std::string>& names,
                                                   const Path& frame_times) {
  using Times = std::vector<media::FrameTime>;
  std::map<uint64_t, double> times;
  for (const auto& time : json::read_file<Times>(frame_times).value_or(Times()))
    times[time.source_frame_index] = time.timestamp_seconds;
  std::vector<media::PlannedFrame> frames;
  for (const std::string& name : names) {
    const std::string stem = Path(name).stem();
    const auto number = stem.starts_with(media::kFramePrefix)
                            ? parse_number<uint64_t>(stem.substr(media::kFramePrefix.size()))
                            : std::nullopt;
    const auto time = number ? times.find(*number) : times.end();
    if (time == times.end()) return {};
    frames.push_back({*number, time->second});
  }
  return frames;
}

Result<std::vector<media::FrameOrigin>> describe_panoramas(const media::FrameSizePlan& sizes,
                                                           const Path& frame_times,
                                                           const PreparedCapture& source) {
  if (sizes.image_sources) return media::panorama_image_records(sizes, source.id, source.names);
  const Path video = source.originals.empty() ? Path() : source.originals.front();
  auto frames = find_named_frames(source.names, frame_times);
  if (frames.empty() && source.frames) frames = source.frames->selected_frames;
  if (auto known =
          media::panorama_frame_records(sizes, source.id, video, frames, frame_times, source.names))
    return known;
  // Then no more is known than their order.
  std::vector<media::FrameOrigin> records;
  for (const std::string& name : source.names)
    records.push_back({.prepared_name = name,
                       .batch_id = source.id,
                       .source_name = name,
                       .source_sha256 = sizes.source_sha256,
                       .source_index = records.size()});
  return records;
}

// The user's files, where they still are.
std::vector<Path> find_originals(const project::ProjectMetadata& metadata) {
  if (!metadata.source_path) return {};
  if (platform::is_file(*metadata.source_path)) return {*metadata.source_path};
  return media::read_dir_sorted(*metadata.source_path).value_or(std::vector<Path>());
}

// The first text that one of the project's documents has in its place. What can't be read says
// nothing.
Result<std::optional<std::string>> find_recorded_best(const Path& project) {
  for (const char* name : {"state.json", "logs/planner.json"}) {
    const auto text = platform::read_file(project / name);
    const auto document = json::read<json::Value>(text.value_or(""));
    if (!document) continue;
    const json::Value* best = document->at("/planner/bestReconstructionId");
    if (!best) best = document->at("/bestReconstructionId");
    if (!best || !best->string()) continue;
    if (!is_plain_component(*best->string()))
      return fail("项目记录的 COLMAP 候选模型标识不安全，已拒绝访问");
    return *best->string();
  }
  return std::nullopt;
}

// Not a link to one.
Result<bool> is_real_folder(const Path& path) {
  const auto status = platform::link_status(path);
  if (!status && status.error().is_not_found()) return false;
  return TRY(status).is_folder();
}

Result<std::vector<Path>> list_real_folders(const Path& folder) {
  std::vector<Path> folders;
  if (!TRY(is_real_folder(folder))) return folders;
  for (const std::string& name : TRY(platform::list_folder(folder)))
    if (TRY(is_real_folder(folder / name))) folders.push_back(folder / name);
  return folders;
}

// Usable models are taken from the folder itself and from those in it.
Result<> collect_model_candidates(const Path& folder, const Path& images,
                                  const std::optional<std::string>& id, Candidates& candidates) {
  if (!TRY(is_real_folder(folder))) return {};
  std::vector<Path> models = TRY(list_real_folders(folder));
  models.insert(models.begin(), folder);
  for (const Path& path : models)
    if (auto model = reconstruction::check_sparse_registration(path, images))
      candidates.push_back({*std::move(model), id});
  return {};
}

std::strong_ordering compare_model_candidates(const SparseModelCandidate& a,
                                              const SparseModelCandidate& b) {
  return std::tie(a.model.registered_images, a.model.points, b.model.model) <=>
         std::tie(b.model.registered_images, b.model.points, a.model.model);
}

// All of them where none is preferred.
void prefer(Candidates& candidates, const std::function<bool(const SparseModelCandidate&)>& good) {
  if (std::ranges::any_of(candidates, good)) std::erase_if(candidates, std::not_fn(good));
}

}  // namespace

Result<InputCheckpoint> describe_older_inputs(const project::ProjectPaths& paths,
                                              const project::ProjectMetadata& metadata,
                                              const PipelineStateFile& state) {
  const auto version = state.ordinary_image_preparation_version;
  TRY(media::check_preparation_policy(version));
  // Photos that were prepared by these rules have images of their own for COLMAP.
  if (version && paths.colmap_frames_dir == paths.frames_dir)
    return fail("原项目使用旧版或未知的 COLMAP 图片处理语义");

  PreparedCapture source{.id = paths.id.text(), .projection = VideoProjection::kPerspective};
  for (const Path& frame : TRY(media::read_dir_sorted(paths.frames_dir)))
    source.names.push_back(frame.filename().native());
  source.originals = find_originals(metadata);
  source.video = state.video;
  source.frames = state.frames;
  if (state.panorama) {
    source.projection = VideoProjection::kEquirectangular;
    source.panorama_records =
        TRY(describe_panoramas(*state.panorama, paths.work_dir / media::kFrameTimesFile, source));
  } else if (state.input_type == ProjectInputType::kImages) {
    source.ordinary_image_preparation_version = version;
  }
  return InputCheckpoint{.camera_grouping_policy_version = state.camera_grouping_policy_version,
                         .ordinary_image_preparation_version = version,
                         .sources = {std::move(source)},
                         .prepared = true,
                         .reshoot_eligible = true};
}

Result<SparseModelCandidate> choose_best_source_reconstruction(
    const project::ProjectPaths& paths, const Path& images,
    const std::optional<project::ProjectOutput>& expected) {
  const auto recorded = TRY(find_recorded_best(paths.root));
  Candidates candidates;
  TRY(collect_model_candidates(paths.colmap_dir / "sparse", images, std::nullopt, candidates));
  for (const Path& folder : TRY(list_real_folders(paths.colmap_dir / "candidates")))
    if (const std::string id = folder.filename().native(); is_plain_component(id))
      TRY(collect_model_candidates(folder, images, id, candidates));
  if (candidates.empty())
    return fail("原项目缺少可复用的 COLMAP 稀疏重建模型（已检查 sparse 与 candidates）");

  if (recorded)
    prefer(candidates, [&](const auto& candidate) { return candidate.candidate_id == recorded; });
  if (expected)
    prefer(candidates, [&](const auto& candidate) {
      return candidate.model.registered_images == expected->registered_images &&
             candidate.model.points == expected->points3d;
    });
  return *std::ranges::max_element(
      candidates, [](const auto& a, const auto& b) { return compare_model_candidates(a, b) < 0; });
}

}  // namespace torvane::pipeline
