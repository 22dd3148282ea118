#include "pipeline/reshoot/base_project/own_capture.h"

#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/reshoot/snapshot/source_context.h"
#include "pipeline/state/run_documents.h"
#include "platform/file_comparison.h"
#include "platform/files.h"
#include "project/project_documents.h"
#include "project/working_folders.h"

namespace torvane::pipeline {
namespace {

void add_originals(const PipelineStateFile& state, std::vector<Path>& files) {
  if (!state.inputs) return;
  for (const PreparedCapture& capture : state.inputs->sources)
    std::ranges::copy(capture.originals, std::back_inserter(files));
}

// The user's files, and what the project itself keeps of them: photos are there unchanged, also
// when the user's are gone.
std::vector<Path> own_files(const ValidatedBaseProject& source) {
  std::vector<Path> files;
  add_originals(source.state, files);
  for (const std::string& name : source.names) files.push_back(source.frames / name);
  // A project that was itself added to another one has taken that one's frames, and only that one
  // knows from which videos.
  std::set<Uuid> seen;
  for (auto earlier = source.metadata.reshoot;
       earlier && seen.insert(earlier->base_project_id).second;) {
    const auto project = project::load_indexed_project(earlier->base_project_id);
    if (!project) break;
    const auto state =
        load_pipeline_state(project::build_project_paths(project->id, project->folder));
    if (state) add_originals(*state, files);
    earlier = project->metadata.reshoot;
  }
  return files;
}

// Of projects that are gone the captures are known by their identity.
Result<bool> is_inherited(const ValidatedBaseProject& source, const CaptureFiles& capture,
                          const CancelToken& cancel) {
  if (!find_base_project(source.state.inputs->sources)) return false;
  const auto earlier = TRY(load_reshoot_snapshot_v3(source.paths, cancel));
  return std::ranges::count(earlier.source_batches, TRY(compute_input_identity(capture)),
                            &FrozenBaseCapture::identity) > 0;
}

}  // namespace

Result<bool> share_identical_file(const std::vector<Path>& a, const std::vector<Path>& b,
                                  const CancelToken& cancel) {
  std::multimap<uint64_t, Path> by_size;
  for (const Path& file : a)
    if (const auto status = platform::file_status(file); status && status->is_regular())
      by_size.emplace(status->size, file);
  for (const Path& file : b) {
    TRY(cancel.check());
    const auto status = platform::file_status(file);
    if (!status || !status->is_regular()) continue;
    const auto [begin, end] = by_size.equal_range(status->size);
    for (auto candidate = begin; candidate != end; ++candidate)
      if (TRY(platform::files_have_identical_content(candidate->second, file, cancel))) return true;
  }
  return false;
}

Result<> reject_reused_source_material(const ValidatedBaseProject& source,
                                       const CaptureFiles& capture, const CancelToken& cancel) {
  const std::vector<Path> files = TRY(list_capture_files(capture));
  const bool inside = std::ranges::any_of(files, [&](const Path& file) {
    return project::resolve_in_project(source.paths.root, file).has_value();
  });
  if (inside || TRY(is_inherited(source, capture, cancel)) ||
      TRY(share_identical_file(own_files(source), files, cancel)))
    return fail("补拍时不能再次使用原素材，请选择新拍摄的视频或图片序列。");
  return {};
}

}  // namespace torvane::pipeline
