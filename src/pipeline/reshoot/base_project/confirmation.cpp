#include "pipeline/reshoot/base_project/confirmation.h"

#include "media/files_identity.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/request_validation.h"
#include "pipeline/reshoot/base_project/own_capture.h"
#include "platform/files.h"
#include "project/project_model.h"

namespace torvane::pipeline {
namespace {

// What was found in a capture and what the user has made of it.
struct CaptureFacts {
  std::string identity;
  media::ProjectionDetection detection;
  VideoProjection projection = VideoProjection::kAuto;
};

Result<CaptureFacts> look_at(const engines::EnginePaths& engines, const CaptureInput& capture,
                             process::RunContext& run) {
  // No frames are planned here, so any tier will do.
  auto analysis = TRY(look_at_capture(engines, capture, Quality::kFast, {}, run, {}));
  const auto projection =
      media::resolve_input_projection_choice(capture.projection, analysis.projection_detection);
  if (!projection) return fail(about_capture(projection.error(), capture));
  return CaptureFacts{std::move(analysis.identity), std::move(analysis.projection_detection),
                      *projection};
}

Result<> check_capture(const ConfirmedReshoot& project, const CaptureInput& capture,
                       const CaptureFacts& facts, const CancelToken& cancel) {
  const auto reason =
      find_incompatibility(project.inspection.projection, facts.detection, facts.projection);
  const Result<> checked =
      reason ? fail(*reason)
             : reject_reused_source_material(project.source, capture.source, cancel);
  if (!checked) return fail(about_capture(checked.error(), capture));
  return {};
}

}  // namespace

ServiceResult<> authorize_base_project(const ValidatedBaseProject& source,
                                       const AuthorizedRoots& roots) {
  const Path folder = TRY(platform::real_path(source.paths.root));
  for (const Path& used :
       {source.sparse_model, source.frames, source.colmap_frames, source.masks, source.database,
        project::project_final_ply_path(source.paths.root, source.metadata)}) {
    const auto real = platform::real_path(used);
    if (real && !is_inside(*real, folder)) TRY(authorize_material_path(*real, roots));
  }
  return {};
}

std::optional<std::string> find_incompatibility(VideoProjection project,
                                                const media::ProjectionDetection& capture,
                                                VideoProjection choice) {
  const bool of_panoramas = project == VideoProjection::kEquirectangular;
  const bool can_be = of_panoramas ? capture.supported_erp : !capture.confirmed_erp;
  if (can_be && (choice == VideoProjection::kAuto || choice == project)) return std::nullopt;
  return of_panoramas ? "全景项目仅支持完整全景视频或全景图片补拍，暂不支持普通素材。"
                      : "普通项目仅支持普通视频或图片补拍，暂不支持全景素材。";
}

Result<> check_new_captures(const engines::EnginePaths& engines, const ConfirmedReshoot& project,
                            const GenerationInputs& inputs, process::RunContext& run) {
  for (const CaptureInput& capture : std::get<CaptureInputs>(inputs.value).items)
    TRY(check_capture(project, capture, TRY(look_at(engines, capture, run)), run.cancel));
  return {};
}

Result<ConfirmedReshoot> confirm_reshoot(const engines::EnginePaths& engines,
                                         const ReshootRequest& request,
                                         const GenerationInputs& inputs, process::RunContext& run) {
  const auto* captures = std::get_if<CaptureInputs>(&inputs.value);
  if (!captures) return fail("补拍暂不支持导入 COLMAP 重建结果，请添加视频或图片。");
  std::vector<CaptureFacts> facts;
  for (const CaptureInput& capture : captures->items) {
    facts.push_back(TRY(look_at(engines, capture, run)));
    if (facts.back().projection != VideoProjection::kEquirectangular && !capture.camera_relation &&
        !request.options.camera_relation)
      return fail(about_capture(unanswered(FailureName::kCameraRelation).error(), capture));
  }
  if (request.options.source_identity.empty()) return unanswered(FailureName::kSourceProject);
  for (size_t i = 0; i < facts.size(); ++i)
    if (facts[i].identity != captures->items[i].identity.value_or(request.options.input_identity))
      return input_changed_error(captures->items[i].source);

  // The user has seen it before.
  TRY(check_base_project_exists(request.base_project_id));
  ConfirmedReshoot confirmed;
  confirmed.source = TRY(validate_base_project(request.base_project_id, run.cancel));
  if (run.authorized_roots) {
    const auto authorized = authorize_base_project(confirmed.source, *run.authorized_roots);
    if (!authorized) return fail(authorized.error().as_error());
  }
  confirmed.inspection = TRY(inspect_reshoot_source(confirmed.source));
  if (confirmed.inspection.source_identity != request.options.source_identity)
    return base_project_changed_error();
  for (size_t i = 0; i < facts.size(); ++i)
    TRY(check_capture(confirmed, captures->items[i], facts[i], run.cancel));
  return confirmed;
}

}  // namespace torvane::pipeline
