// A splat model that the user has becomes a project.
//
//   select -> probe -> begin -> read pieces, and write back what was decoded -> complete
#pragma once

#include "commands/bytes.h"
#include "commands/one_project.h"
#include "commands/services.h"
#include "imports/gaussian_imports.h"

namespace torvane::commands {

enum class GaussianImportSelectionKind { kFile, kFolder };
ENUM_NAMES(GaussianImportSelectionKind, "file", "folder");

struct SelectImportSource {
  GaussianImportSelectionKind kind = GaussianImportSelectionKind::kFile;
  std::optional<std::string> title;  // of the dialog
  static const json::Type& json();
};
struct ImportSelection {
  Uuid selection_id;
  std::string display_name;
  static const json::Type& json();
};
// Nothing when the user has cancelled.
Result<std::optional<ImportSelection>> select_gaussian_import_source(
    Services& services, const SelectImportSource& request);
// Selects what was dropped on the window.
ImportSelection remember_import_source(Services& services, const Path& path);

struct ProbeImport {
  Uuid selection_id;
  static const json::Type& json();
};
struct ImportModel {
  Uuid id;
  std::string name;
  GaussianFileFormat format = GaussianFileFormat::kPly;
  uint64_t file_size = 0;
  bool direct_ply = false;
  std::optional<uint64_t> splat_count;
  static const json::Type& json();
};
struct ImportProbe {
  Uuid probe_id;
  std::string suggested_name;
  std::vector<ImportModel> models;
  std::vector<json::Value> colmap_models;  // none: they can't be imported
  std::optional<Uuid> default_model_id;
  std::optional<Uuid> default_colmap_id;
  static const json::Type& json();
};
Result<ImportProbe> probe_gaussian_import(Services& services, const ProbeImport& request);

struct BeginImport {
  imports::BeginGaussianImportRequest request;
  static const json::Type& json();
};
struct BegunImport {
  Uuid import_id;
  std::string source_name;
  uint64_t source_size = 0;
  uint64_t source_total_size = 0;
  GaussianFileFormat source_format = GaussianFileFormat::kPly;
  bool needs_conversion = false;  // by the page, into a PLY
  std::string output_name = "model.ply";
  static const json::Type& json();
};
Result<BegunImport> begin_gaussian_import(Services& services, const BeginImport& request);

// For an imported project that has lost its copy of the model: then the same as after begin, and in
// the end it has its model again.
Result<BegunImport> restore_imported_model(Services& services, const OneProject& request);

struct ReadImportChunk {
  std::optional<Uuid> import_id;
  std::optional<std::string> import_file;  // percent-encoded; the model's main file without it
  std::optional<uint64_t> offset, length;
  static const json::Type& json();
};
Result<Bytes> read_gaussian_import_chunk(Services& services, const ReadImportChunk& chunk);

struct WriteImportChunk {
  std::optional<Uuid> import_id;
  std::optional<uint64_t> offset;
  static const json::Type& json();
};
Result<uint64_t> write_gaussian_import_chunk(Services& services, const WriteImportChunk& chunk,
                                             std::string_view bytes);

struct CompleteImport {
  imports::CompleteGaussianImportRequest request;
  static const json::Type& json();
};
Result<pipeline::ProjectSummary> complete_gaussian_import(Services& services,
                                                          const CompleteImport& request);

struct CancelImport {
  Uuid import_id;
  static const json::Type& json();
};
Result<> cancel_gaussian_import(Services& services, const CancelImport& request);

struct RelinkProject {
  Uuid project_id;
  Uuid selection_id;
  static const json::Type& json();
};
Result<pipeline::ProjectSummary> relink_imported_project(Services& services,
                                                         const RelinkProject& request);

}  // namespace torvane::commands
