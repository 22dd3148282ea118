#include "commands/imports/gaussian_import.h"

#include "base/text.h"
#include "base/url.h"
#include "json/record.h"

namespace torvane::commands {
namespace {

std::string shown_name(const Path& path, std::string_view otherwise) {
  const std::string name = path.filename().native();
  return name.empty() || !is_utf8(name) ? std::string(otherwise) : name;
}

BegunImport describe(const imports::BegunImport& begun) {
  return BegunImport{.import_id = begun.import_id,
                     .source_name = shown_name(begun.model.path, "model"),
                     .source_size = begun.model.file_size,
                     .source_total_size = begun.model.total_size,
                     .source_format = begun.model.format,
                     .needs_conversion = !begun.model.direct_ply};
}

}  // namespace

JSON_RECORD(SelectImportSource, required("kind", &SelectImportSource::kind),
            optional("title", &SelectImportSource::title));
JSON_RECORD(ImportSelection, required("selectionId", &ImportSelection::selection_id),
            required("displayName", &ImportSelection::display_name));
JSON_RECORD(ProbeImport, required("selectionId", &ProbeImport::selection_id));
JSON_RECORD(ImportModel, required("id", &ImportModel::id), required("name", &ImportModel::name),
            required("format", &ImportModel::format), required("fileSize", &ImportModel::file_size),
            required("directPly", &ImportModel::direct_ply),
            nullable("splatCount", &ImportModel::splat_count));
JSON_RECORD(ImportProbe, required("probeId", &ImportProbe::probe_id),
            required("suggestedName", &ImportProbe::suggested_name),
            required("models", &ImportProbe::models),
            required("colmapModels", &ImportProbe::colmap_models),
            nullable("defaultModelId", &ImportProbe::default_model_id),
            nullable("defaultColmapId", &ImportProbe::default_colmap_id));
JSON_RECORD(BeginImport, required("request", &BeginImport::request));
JSON_RECORD(BegunImport, required("importId", &BegunImport::import_id),
            required("sourceName", &BegunImport::source_name),
            required("sourceSize", &BegunImport::source_size),
            required("sourceTotalSize", &BegunImport::source_total_size),
            required("sourceFormat", &BegunImport::source_format),
            required("needsConversion", &BegunImport::needs_conversion),
            required("outputName", &BegunImport::output_name));
JSON_RECORD(ReadImportChunk, optional("importId", &ReadImportChunk::import_id),
            optional("importFile", &ReadImportChunk::import_file),
            optional("offset", &ReadImportChunk::offset),
            optional("length", &ReadImportChunk::length));
JSON_RECORD(WriteImportChunk, optional("importId", &WriteImportChunk::import_id),
            optional("offset", &WriteImportChunk::offset));
JSON_RECORD(CompleteImport, required("request", &CompleteImport::request));
JSON_RECORD(CancelImport, required("importId", &CancelImport::import_id));
JSON_RECORD(RelinkProject, required("projectId", &RelinkProject::project_id),
            required("selectionId", &RelinkProject::selection_id));

ImportSelection remember_import_source(Services& services, const Path& path) {
  return {services.imports.select(path), shown_name(path, "Gaussian")};
}

Result<std::optional<ImportSelection>> select_gaussian_import_source(
    Services& services, const SelectImportSource& request) {
  PathQuestion question{.kind = PathKind::kFolder, .title = request.title};
  if (request.kind == GaussianImportSelectionKind::kFile) {
    question.kind = PathKind::kFile;
    question.types = {{"Gaussian Splat", {"ply", "sog", "spz", "splat", "ksplat", "json"}}};
  }
  const std::vector<Path> chosen = TRY(services.desktop.choose_paths(question));
  if (chosen.empty()) return std::nullopt;
  return remember_import_source(services, chosen[0]);
}

Result<ImportProbe> probe_gaussian_import(Services& services, const ProbeImport& request) {
  const auto [id, found] = TRY(services.imports.probe(request.selection_id, services.closing));
  ImportProbe probe{.probe_id = id, .suggested_name = found.suggested_name};
  for (const imports::FoundModel& model : found.models)
    probe.models.push_back({model.id, shown_name(imports::shown_model(model.path), "model"),
                            model.format, model.total_size, model.direct_ply, model.splat_count});
  if (probe.models.size() == 1) probe.default_model_id = probe.models[0].id;
  return probe;
}

Result<BegunImport> begin_gaussian_import(Services& services, const BeginImport& request) {
  return describe(TRY(services.imports.begin(request.request)));
}

Result<BegunImport> restore_imported_model(Services& services, const OneProject& request) {
  const Uuid id = TRY(read_project_id(request.project_id));
  return describe(TRY(services.imports.begin_restoration(id, services.closing)));
}

Result<Bytes> read_gaussian_import_chunk(Services& services, const ReadImportChunk& chunk) {
  if (!chunk.import_id) return fail("Gaussian 导入令牌无效");
  const auto file = percent_decoded(chunk.import_file.value_or(""));
  if (!file) return fail("导入文件不在已授权清单中");
  return Bytes{TRY(services.imports.read(*chunk.import_id, *file, chunk.offset.value_or(0),
                                         chunk.length.value_or(UINT64_MAX)))};
}

Result<uint64_t> write_gaussian_import_chunk(Services& services, const WriteImportChunk& chunk,
                                             std::string_view bytes) {
  if (!chunk.import_id) return fail("Gaussian 导入令牌无效");
  return services.imports.write(*chunk.import_id, chunk.offset, bytes);
}

Result<pipeline::ProjectSummary> complete_gaussian_import(Services& services,
                                                          const CompleteImport& request) {
  return services.imports.complete(request.request);
}

Result<> cancel_gaussian_import(Services& services, const CancelImport& request) {
  services.imports.cancel(request.import_id);
  return {};
}

Result<pipeline::ProjectSummary> relink_imported_project(Services& services,
                                                         const RelinkProject& request) {
  return services.imports.relink(request.project_id, request.selection_id, services.closing);
}

}  // namespace torvane::commands
