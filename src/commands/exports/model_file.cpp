#include "commands/exports/model_file.h"

#include "base/failure_name.h"
#include "commands/exports/destination.h"
#include "commands/one_project.h"
#include "json/record.h"
#include "project/document.h"
#include "project/project_model.h"
#include "reconstruction/splats/file_range.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::commands {
namespace {

using project::PreviewModel;
using reconstruction::ExportView;
using reconstruction::GaussianTransform;

constexpr uint64_t kChunk = ExportView::kMaximumRead;

std::string_view ending_of(ModelFormat format) {
  switch (format) {
    case ModelFormat::kPly:
      return ".ply";
    case ModelFormat::kCompressedPly:
      return ".compressed.ply";
    case ModelFormat::kSpz:
      return ".spz";
    case ModelFormat::kSog:
      return ".sog";
  }
  return "";
}

// Its commands work one after another, each with `step` held.
struct ModelExport : ExportSession {
  ModelExport(const PreviewModel& model, ModelFormat format, const EventSender& events,
              bool for_agent)
      : ExportSession(ExportKind::kModel, model.metadata.id),
        format(format),
        folder(model.folder),
        source(model.model),
        transform(model.metadata.transform),
        revision(model.metadata.editing.revision),
        output(project::unfinished_export(folder, export_id)),
        progress([events](const auto& step) { events.send(kModelExportProgress, step); },
                 export_id.text(), project_id.text()) {
    this->for_agent = for_agent;
  }
  ~ModelExport() override { (void)platform::remove_file(output); }

  const ModelFormat format;
  const Path folder, source;
  const GaussianTransform transform;
  const uint64_t revision;
  const Path output;  // the encoded model as far as it is there

  std::mutex step;
  reconstruction::ModelExportProgress progress;
  std::optional<ExportView> view;
  uint8_t sh_bands = 0;
  bool started = false;
  uint64_t output_size = 0;
};

std::unexpected<Error> edits_have_changed() { return fail("编辑状态已变化，请重新保存编辑并导出"); }

Result<std::shared_ptr<ModelExport>> find_session(Services& services, const Uuid& export_id) {
  auto session = services.models.find_export<ModelExport>(ExportKind::kModel, export_id);
  if (!session) return fail("模型导出会话不存在或已结束");
  return session;
}

// The project's model is the one that the export was begun for.
Result<PreviewModel> same_model(const ModelExport& session) {
  auto model = TRY(project::resolve_preview_model(session.project_id));
  if (model.metadata.editing.revision != session.revision ||
      model.metadata.transform != session.transform)
    return edits_have_changed();
  if (model.model != session.source) return fail("模型源文件已发生变化");
  return model;
}

Result<> open_view(Services& services, ModelExport& session) {
  std::lock_guard reading(services.models.model);
  const PreviewModel model = TRY(same_model(session));
  const auto edits = TRY(reconstruction::read_model_edits(model.folder, session.transform,
                                                          model.metadata.editing, model.model));
  session.sh_bands = TRY(reconstruction::check_brush_output_ply(model.model)).sh_degree.value_or(0);
  session.view =
      TRY(ExportView::open(model.model, edits, session.cancel, [&](uint64_t done, uint64_t total) {
        session.progress.report("preparing", done, total);
      }));
  return {};
}

Result<> check_output(const ModelExport& session,
                      const std::optional<ModelValidation>& validation) {
  if (session.format == ModelFormat::kPly) {
    const auto written = reconstruction::check_brush_output_ply(session.output);
    if (!written || written->splat_count != session.view->splat_count() ||
        written->sh_degree.value_or(0) != session.sh_bands)
      return fail("PLY 输出校验失败");
  } else {
    if (!validation) return fail("缺少模型回读校验结果");
    if (validation->splat_count != session.view->splat_count() ||
        validation->sh_bands != session.sh_bands)
      return fail("导出回读校验失败：Gaussian 数量或 SH 阶数发生变化");
  }
  const auto status = platform::file_status(session.output);
  if (!status || status->size != session.output_size) return fail("模型输出不完整");
  return {};
}

Result<ExportedModel> publish(Services& services, ModelExport& session) {
  Path folder = session.folder;
  std::string name = "edit";
  if (session.for_agent) {
    folder = TRY(folder_for_agents(session.folder));
    TRY(platform::create_folders(folder));
    name = "mcp-" + session.export_id.text();
  }
  const Path path = folder / (name + std::string(ending_of(session.format)));
  TRY(services.models.begin_finishing(session));
  TRY(project::run_atomic_publication(session.output, path));
  return ExportedModel{path, session.output_size, session.view->splat_count(), session.format};
}

Result<ExportedModel> publish_for_agent(Services& services, ModelExport& session) {
  ExportedModel exported;
  TRY(services.agent_exports.complete(session.export_id, [&]() -> Result<json::Value> {
    exported = TRY(publish(services, session));
    return json::to_value(exported);
  }));
  return exported;
}

Result<Uuid> begin(Services& services, const BeginModelExport& request, bool for_agent) {
  const Uuid id = TRY(read_project_id(request.project_id));
  OpenModels& models = services.models;
  {
    std::lock_guard lock(models.sessions);
    if (models.edit_save && models.edit_save->project_id == id) return edits_have_changed();
  }
  const std::unique_lock operation(models.operation, std::try_to_lock);
  if (!operation || models.running_export())
    return fail(FailureName::kExportRuns, "已有导出正在进行");
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  if (model.metadata.editing.revision != request.edit_revision ||
      model.metadata.transform != request.transform)
    return edits_have_changed();
  TRY(reconstruction::validate_gaussian_transform(model.metadata.transform));
  const auto session =
      std::make_shared<ModelExport>(model, request.format, services.events, for_agent);
  if (!models.open_export(session)) return fail(FailureName::kExportRuns, "已有导出正在进行");
  return session->export_id;
}

bool is_chunk(uint64_t length) { return length >= 1 && length <= kChunk; }

// The encoded model may become larger than the model, but not without end.
uint64_t largest_output(uint64_t source_size) {
  constexpr uint64_t kRoom = 64 << 20;
  const bool fits = source_size <= (std::numeric_limits<uint64_t>::max() - kRoom) / 4;
  return fits ? 4 * source_size + kRoom : std::numeric_limits<uint64_t>::max();
}

}  // namespace

JSON_RECORD(BeginModelExport, required("projectId", &BeginModelExport::project_id),
            required("transform", &BeginModelExport::transform),
            required("editRevision", &BeginModelExport::edit_revision),
            required("format", &BeginModelExport::format));
JSON_RECORD(ExportRequest, required("exportId", &ExportRequest::export_id));
JSON_RECORD(PreparedModelExport, required("exportId", &PreparedModelExport::export_id),
            required("fileSize", &PreparedModelExport::file_size),
            required("splatCount", &PreparedModelExport::splat_count),
            required("shBands", &PreparedModelExport::sh_bands));
JSON_RECORD(StartModelEncoding, required("exportId", &StartModelEncoding::export_id),
            required("format", &StartModelEncoding::format));
JSON_RECORD(ModelValidation, required("splatCount", &ModelValidation::splat_count),
            required("shBands", &ModelValidation::sh_bands));
JSON_RECORD(CompleteModelExport, required("exportId", &CompleteModelExport::export_id),
            optional("validation", &CompleteModelExport::validation));
JSON_RECORD(ExportedModel, required("path", &ExportedModel::path),
            required("fileSize", &ExportedModel::file_size),
            required("splatCount", &ExportedModel::splat_count),
            required("format", &ExportedModel::format));
JSON_RECORD(ReadExportChunk, optional("exportId", &ReadExportChunk::export_id),
            optional("exportFile", &ReadExportChunk::export_file),
            optional("offset", &ReadExportChunk::offset),
            optional("length", &ReadExportChunk::length));
JSON_RECORD(WriteExportChunk, optional("exportId", &WriteExportChunk::export_id),
            optional("offset", &WriteExportChunk::offset));

Result<Uuid> begin_gaussian_model_export(Services& services, const BeginModelExport& request) {
  services.agent_exports.make_room();
  return begin(services, request, false);
}

Result<mcp::DesktopExports::Session> begin_export_for_agent(Services& services,
                                                            const Uuid& project_id,
                                                            ModelFormat format) {
  const PreviewModel model = TRY(project::resolve_preview_model(project_id));
  TRY(folder_for_agents(model.folder));
  const BeginModelExport request{.project_id = project_id.text(),
                                 .transform = model.metadata.transform,
                                 .edit_revision = model.metadata.editing.revision,
                                 .format = format};
  const Uuid session = TRY(begin(services, request, true));
  return mcp::DesktopExports::Session{session, request.transform, request.edit_revision};
}

Result<PreparedModelExport> prepare_gaussian_model_export(Services& services,
                                                          const ExportRequest& request) {
  const auto session = TRY(find_session(services, request.export_id));
  std::lock_guard step(session->step);
  if (session->view) return fail("模型导出已经准备完成");
  if (const auto opened = open_view(services, *session); !opened) {
    services.models.close_export(session->export_id);
    return fail(opened.error());
  }
  return PreparedModelExport{session->export_id, session->view->size(),
                             session->view->splat_count(), session->sh_bands};
}

Result<std::string> start_gaussian_model_encoding(Services& services,
                                                  const StartModelEncoding& request) {
  const auto session = TRY(find_session(services, request.export_id));
  if (request.format != session->format) return fail("导出格式与预约不一致");
  std::lock_guard step(session->step);
  if (session->started) return fail("模型导出已开始");
  if (!session->view) return fail("模型导出尚未准备完成");
  TRY(session->cancel.check());
  TRY(same_model(*session));
  if (session->format == ModelFormat::kPly) {
    const auto written = session->view->write_new(
        session->output, session->cancel,
        [&](uint64_t done, uint64_t total) { session->progress.report("encoding", done, total); });
    if (!written) {
      services.models.close_export(session->export_id);
      return fail(written.error());
    }
    session->output_size = session->view->size();
  } else {
    TRY(platform::write_new_file(session->output, ""));
  }
  session->started = true;
  return fmt::format("edit{}", ending_of(session->format));
}

Result<ExportedModel> complete_gaussian_model_export(Services& services,
                                                     const CompleteModelExport& request) {
  const auto session = TRY(find_session(services, request.export_id));
  std::lock_guard step(session->step);
  TRY(session->cancel.check());
  if (!session->started) return fail("导出格式未就绪");
  // Whatever happens from here on, the next export can begin.
  const auto finish = [&]() -> Result<ExportedModel> {
    TRY(check_output(*session, request.validation));
    return session->for_agent ? publish_for_agent(services, *session) : publish(services, *session);
  };
  auto exported = finish();
  services.models.close_export(session->export_id);
  return exported;
}

Result<> cancel_gaussian_model_export(Services& services, const ExportRequest& request) {
  return services.models.cancel_export(ExportKind::kModel, request.export_id);
}

Result<Bytes> read_gaussian_model_export_chunk(Services& services, const ReadExportChunk& chunk) {
  if (!chunk.export_id) return fail("无效的模型导出令牌");
  if (!chunk.offset) return fail("无效的模型导出偏移");
  const bool source = chunk.export_file == "source";
  if (!source && chunk.export_file != "output") return fail("无效的导出文件类型");
  if (!is_chunk(chunk.length.value_or(0))) return fail("导出分块长度超出限制");
  const auto session = TRY(find_session(services, *chunk.export_id));
  std::lock_guard step(session->step);
  TRY(session->cancel.check());
  if (!session->view) return fail("模型导出尚未准备完成");
  const uint64_t size = source ? session->view->size() : session->output_size;
  if (*chunk.offset > size) return fail("导出读取越界");
  const uint64_t length = std::min(*chunk.length, size - *chunk.offset);
  if (length == 0) return Bytes{};
  if (!source)
    return Bytes{TRY(reconstruction::read_file_range(session->output, *chunk.offset, length))};
  auto bytes = TRY(session->view->read(*chunk.offset, length, session->cancel));
  session->progress.report("encoding", *chunk.offset + length, size);
  return Bytes{std::move(bytes)};
}

Result<uint64_t> write_gaussian_model_export_chunk(Services& services,
                                                   const WriteExportChunk& chunk,
                                                   std::string_view bytes) {
  if (!chunk.export_id) return fail("无效的模型导出令牌");
  if (!chunk.offset) return fail("无效的模型导出偏移");
  if (!is_chunk(bytes.size())) return fail("导出必须使用不超过 1,024,000 字节的二进制分块");
  const auto session = TRY(find_session(services, *chunk.export_id));
  std::lock_guard step(session->step);
  TRY(session->cancel.check());
  if (!session->started || session->format == ModelFormat::kPly) return fail("导出格式未就绪");
  if (*chunk.offset != session->output_size) return fail("模型导出分块顺序无效");
  if (session->output_size + bytes.size() > largest_output(session->view->size()))
    return fail("压缩输出超过安全大小限制");
  TRY(reconstruction::write_file_bytes(session->output, bytes, session->output_size));
  return session->output_size += bytes.size();
}

}  // namespace torvane::commands
