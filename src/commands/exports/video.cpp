#include "commands/exports/video.h"

#include <cmath>

#include "base/log.h"
#include "commands/exports/destination.h"
#include "commands/one_project.h"
#include "engines/ffprobe.h"
#include "engines/video_formats.h"
#include "json/record.h"
#include "process/engine_process.h"
#include "project/project_model.h"

namespace torvane::commands {
namespace {

using project::PreviewModel;

constexpr size_t kLargestVideo = 1 << 30;

struct VideoSession : ExportSession {
  VideoSession(const PreviewModel& model, bool landscape, const CancelToken& closing)
      : ExportSession(ExportKind::kVideo, model.metadata.id),
        stem(landscape ? "preview-landscape" : "preview"),
        folder(model.folder),
        temporary(folder / fmt::format(".torvane-preview-{}.mp4.tmp", export_id.text())),
        smaller(folder / fmt::format(".torvane-preview-{}-h264.mp4.tmp", export_id.text())),
        editing(model.metadata.editing),
        transform(model.metadata.transform) {
    cancel = closing.child();
  }
  ~VideoSession() override {
    for (const Path& file : {temporary, smaller}) (void)platform::remove_file(file);
  }

  const std::string_view stem;
  const Path folder, temporary, smaller;
  const reconstruction::GaussianEditing editing;
  const reconstruction::GaussianTransform transform;
};

Result<> check_video(std::string_view video) {
  if (video.empty()) return fail("视频编码器返回了空文件。");
  if (video.size() > kLargestVideo) return fail("视频文件超过 1 GB 安全限制。");
  if (video.size() < 8 || video.substr(4, 4) != "ftyp")
    return fail("视频编码结果不是有效的 MP4 文件（缺少 ftyp 标识）。");
  return {};
}

// A page that has no H.264 takes another codec, which not every phone plays, and thirty times the
// space that it is told to. ffmpeg makes H.264 of it; where it can't, the video stays as it came.
Result<> make_playable_everywhere(const engines::EnginePaths& engines, const VideoSession& session,
                                  process::RunContext& run) {
  const auto output = process::run_engine_process(
      {.executable = engines.ffmpeg,
       .arguments = {"-v", "error", "-nostdin", "-format_whitelist", engines::kVideoFormats, "-i",
                     session.temporary, "-c:v", "libx264", "-crf", "20", "-pix_fmt", "yuv420p",
                     "-movflags", "+faststart", "-f", "mp4", "-n", session.smaller}},
      run);
  TRY(session.cancel.check());
  if (output && output->success())
    return platform::rename_replacing(session.smaller, session.temporary);
  log::warning("exports", "The video keeps its codec: {}",
               output ? output->standard_error : output.error().text());
  return {};
}

Result<ExportedVideo> install(Services& services, VideoSession& session, std::string_view video) {
  TRY(platform::write_new_file(session.temporary, video));
  process::RunContext run{.cancel = session.cancel};
  // Without ffprobe nobody can say what the page has made.
  const auto info = engines::probe_video_info(services.engines, session.temporary, run)
                        .value_or(engines::VideoInfo());
  if (!info.codec.empty() && info.codec != "h264")
    TRY(make_playable_everywhere(services.engines, session, run));
  const uint64_t size = TRY(platform::file_status(session.temporary)).size;

  std::lock_guard reading(services.models.model);
  const PreviewModel model = TRY(project::resolve_preview_model(session.project_id));
  if (model.metadata.editing != session.editing || model.metadata.transform != session.transform)
    return fail("导出期间编辑状态发生变化，请重试");
  TRY(services.models.begin_finishing(session));
  const Path path = TRY(install_export(session.temporary, session.folder, session.stem, ".mp4"));
  return ExportedVideo{.path = path,
                       .file_size = size,
                       .width = info.width,
                       .height = info.height,
                       .fps = info.fps,
                       .duration_ms = static_cast<uint64_t>(std::llround(info.duration * 1000))};
}

}  // namespace

JSON_RECORD(BeginVideoExport, required("projectId", &BeginVideoExport::project_id),
            optional("orientation", &BeginVideoExport::orientation),
            optional("editRevision", &BeginVideoExport::edit_revision));
JSON_RECORD(CommitVideoExport, optional("exportId", &CommitVideoExport::export_id));
JSON_RECORD(ExportedVideo, required("path", &ExportedVideo::path),
            required("fileSize", &ExportedVideo::file_size),
            required("width", &ExportedVideo::width), required("height", &ExportedVideo::height),
            required("fps", &ExportedVideo::fps),
            required("durationMs", &ExportedVideo::duration_ms));

Result<BegunExport> begin_gaussian_video_export(Services& services,
                                                const BeginVideoExport& request) {
  services.agent_exports.make_room();
  OpenModels& models = services.models;
  std::lock_guard operation(models.operation);
  const Uuid id = TRY(read_project_id(request.project_id));
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  if (request.edit_revision && *request.edit_revision != model.metadata.editing.revision)
    return fail("编辑状态尚未保存完成，请重试导出");
  if (!models.shows(id)) return fail("该项目当前未在 Torvane 预览中打开，无法导出视频。");
  const auto session = std::make_shared<VideoSession>(
      model, request.orientation == VideoOrientation::kLandscape, services.closing);
  if (!models.open_export(session))
    return fail(models.running_export() == ExportKind::kVideo
                    ? "已有一个高斯预览视频正在导出，请等待其完成或先取消。"
                    : "已有模型或 HTML 正在导出，请等待或取消。");
  return BegunExport{session->export_id.text(),
                     free_destination(session->folder, session->stem, ".mp4")};
}

Result<ExportedVideo> commit_gaussian_video_export(Services& services,
                                                   const CommitVideoExport& request,
                                                   std::string_view video) {
  if (!request.export_id) return fail("视频导出令牌无效。");
  TRY(check_video(video));
  OpenModels& models = services.models;
  const auto session = models.find_export<VideoSession>(ExportKind::kVideo, *request.export_id);
  if (!models.begin_committing(session)) return fail("视频导出会话不存在或已经结束。");
  auto exported = install(services, *session, video);
  models.close_export(session->export_id);
  return exported;
}

Result<> cancel_gaussian_video_export(Services& services, const ExportToken& request) {
  const auto id = Uuid::parse(request.export_id);
  if (!id) return fail("视频导出令牌无效。");
  (void)services.models.cancel_export(ExportKind::kVideo, *id);
  return {};
}

}  // namespace torvane::commands
