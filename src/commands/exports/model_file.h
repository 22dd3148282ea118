// A finished model as a file for others: PLY, compressed PLY, SPZ or SOG. The program gives the
// page the model as it is with its edits, the page encodes it and hands it back in pieces, and the
// program puts it beside the model, in place of the last one. PLY needs no encoding.
//
//   begin -> prepare -> start -> read and write pieces -> complete
#pragma once

#include "commands/bytes.h"
#include "commands/models/open_models.h"
#include "commands/services.h"
#include "reconstruction/splats/export_format.h"
#include "reconstruction/splats/export_progress.h"
#include "reconstruction/splats/export_view.h"

namespace torvane::commands {

using reconstruction::ModelFormat;

inline constexpr Event<reconstruction::ModelExportStep> kModelExportProgress{
    "gaussian-model-export-progress"};

struct BeginModelExport {
  std::string project_id;
  reconstruction::GaussianTransform transform;  // as the user sees the model
  uint64_t edit_revision = 0;
  ModelFormat format = ModelFormat::kPly;
  static const json::Type& json();
};
Result<Uuid> begin_gaussian_model_export(Services& services, const BeginModelExport& request);
// Of the model as it is saved, whether it is shown or not, into a file of its own.
Result<mcp::DesktopExports::Session> begin_export_for_agent(Services& services,
                                                            const Uuid& project_id,
                                                            ModelFormat format);

struct ExportRequest {
  Uuid export_id;
  static const json::Type& json();
};
struct PreparedModelExport {
  Uuid export_id;
  uint64_t file_size = 0;  // of the model as PLY
  uint64_t splat_count = 0;
  uint8_t sh_bands = 0;
  static const json::Type& json();
};
Result<PreparedModelExport> prepare_gaussian_model_export(Services& services,
                                                          const ExportRequest& request);

struct StartModelEncoding {
  Uuid export_id;
  ModelFormat format = ModelFormat::kPly;
  static const json::Type& json();
};
// Gives the name that the file will have.
Result<std::string> start_gaussian_model_encoding(Services& services,
                                                  const StartModelEncoding& request);

// What the page has read in its own encoded file.
struct ModelValidation {
  uint64_t splat_count = 0;
  uint8_t sh_bands = 0;
  static const json::Type& json();
};
struct CompleteModelExport {
  Uuid export_id;
  std::optional<ModelValidation> validation;  // not for PLY
  static const json::Type& json();
};
struct ExportedModel {
  Path path;
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  ModelFormat format = ModelFormat::kPly;
  static const json::Type& json();
};
Result<ExportedModel> complete_gaussian_model_export(Services& services,
                                                     const CompleteModelExport& request);

Result<> cancel_gaussian_model_export(Services& services, const ExportRequest& request);

// Pieces of at most 1,024,000 bytes.
struct ReadExportChunk {
  std::optional<Uuid> export_id;
  std::optional<std::string> export_file;  // "source" or "output"
  std::optional<uint64_t> offset, length;
  static const json::Type& json();
};
Result<Bytes> read_gaussian_model_export_chunk(Services& services, const ReadExportChunk& chunk);

struct WriteExportChunk {
  std::optional<Uuid> export_id;
  std::optional<uint64_t> offset;
  static const json::Type& json();
};
// Gives how many bytes there are now.
Result<uint64_t> write_gaussian_model_export_chunk(Services& services,
                                                   const WriteExportChunk& chunk,
                                                   std::string_view bytes);

}  // namespace torvane::commands
