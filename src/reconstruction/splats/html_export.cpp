#include "reconstruction/splats/html_export.h"

namespace torvane::reconstruction {

Result<ModelFile> write_html_viewer_export(const HtmlExport& request, const RenderPage& render,
                                           const CancelToken& cancel,
                                           const HtmlExportProgress::Send& send) {
  HtmlExportProgress progress(send, request.export_id);
  const ModelEdits edits =
      TRY(read_model_edits(request.project, request.transform, request.editing, request.model));
  progress.report("model", 0);
  const ExportView view =
      TRY(ExportView::open(request.model, edits, cancel, [&](uint64_t done, uint64_t total) {
        progress.report("model", 45.0 * done / total);
      }));

  progress.report("packing", 45);
  const Path page =
      request.destination.parent_path() / fmt::format(".{}.html.tmp", request.export_id);
  Result<> written = render(page, view, progress);
  if (written) written = cancel.check();
  if (written) written = platform::move_new(page, request.destination);
  if (!written) {
    (void)platform::remove_file(page);
    return fail(std::move(written).error());
  }
  progress.report("completed", 100);
  const uint64_t file_size = TRY(platform::file_status(request.destination)).size;
  return ModelFile{
      .path = request.destination, .file_size = file_size, .splat_count = view.splat_count()};
}

}  // namespace torvane::reconstruction
