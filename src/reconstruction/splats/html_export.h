// Turns a project's model, with its saved edits, into one page that shows it in any browser.
#pragma once

#include "reconstruction/splats/edited_model.h"
#include "reconstruction/splats/export_progress.h"

namespace torvane::reconstruction {

struct HtmlExport {
  std::string export_id;
  Path project;
  Path model;
  Path destination;  // nothing must be there
  GaussianTransform transform;
  GaussianEditing editing;
};

// Writes the page to a path where nothing is yet. It reads the model from the view and reports the
// phase "packing" from 45 percent on.
using RenderPage = std::function<Result<>(const Path& page, const ExportView& model,
                                          HtmlExportProgress& progress)>;

// The page appears under its name when it is complete. The file size is the page's.
Result<ModelFile> write_html_viewer_export(const HtmlExport& request, const RenderPage& render,
                                           const CancelToken& cancel,
                                           const HtmlExportProgress::Send& send);

}  // namespace torvane::reconstruction
