#include "commands/exports/web_page.h"

#include "commands/exports/destination.h"
#include "commands/one_project.h"
#include "project/project_model.h"
#include "reconstruction/splats/model_edits.h"

namespace torvane::commands {
namespace {

using project::PreviewModel;
using reconstruction::ExportView;
using reconstruction::HtmlExportProgress;

struct HtmlSession : ExportSession {
  HtmlSession(const PreviewModel& model, const BeginHtmlExport& request)
      : ExportSession(ExportKind::kHtml, model.metadata.id),
        view(request.view),
        locale(request.locale),
        revision(model.metadata.editing.revision),
        transform(model.metadata.transform),
        temporary(model.folder / fmt::format(".torvane-page-{}.html.tmp", export_id.text())) {}
  ~HtmlSession() override { (void)platform::remove_file(temporary); }

  const HtmlView view;
  const HtmlLocale locale;
  const uint64_t revision;
  const reconstruction::GaussianTransform transform;
  const Path temporary;
};

std::unexpected<Error> edits_have_changed() {
  return fail("Edit revision conflict; wait for edits to save and retry");
}

Result<Uuid> export_id(const ExportToken& request) {
  if (const auto id = Uuid::parse(request.export_id)) return *id;
  return fail("Invalid HTML export token");
}

Result<std::string> viewer_part(const Services& services, const std::string& name) {
  if (auto part = services.web_asset("html-viewer/" + name)) return *std::move(part);
  return fail("Could not locate offline viewer: " + name);
}

// The page's model is moved as the user has placed it, and so is what was around it.
std::vector<reconstruction::PhotoCamera> photos_around(const PreviewModel& model) {
  auto photographed = reconstruction::find_photographed(model.folder);
  if (model.metadata.imported || !photographed) return {};
  const auto [moved, turned, scale] =
      reconstruction::to_file_frame_transform(model.metadata.transform);
  for (auto& [position, forward] : photographed->cameras) {
    position = reconstruction::rotate_by_quaternion(turned, position);
    for (size_t axis = 0; axis < 3; ++axis) position[axis] = scale * position[axis] + moved[axis];
    forward = reconstruction::rotate_by_quaternion(turned, forward);
  }
  return std::move(photographed->cameras);
}

Result<ExportedPage> write_page(Services& services, HtmlSession& session) {
  std::lock_guard reading(services.models.model);
  TRY(session.cancel.check());
  const PreviewModel model = TRY(project::resolve_preview_model(session.project_id));
  if (model.metadata.editing.revision != session.revision ||
      model.metadata.transform != session.transform)
    return edits_have_changed();

  ViewerPage page{.view = session.view, .locale = session.locale, .photos = photos_around(model)};
  page.parts.style = TRY(viewer_part(services, "style.css"));
  page.parts.runtime = TRY(viewer_part(services, "runtime.js"));
  page.parts.licenses = TRY(viewer_part(services, "licenses.txt"));
  const auto edits = TRY(reconstruction::read_model_edits(model.folder, session.transform,
                                                          model.metadata.editing, model.model));

  HtmlExportProgress progress(
      [&](const auto& step) { services.events.send(kHtmlExportProgress, step); },
      session.export_id.text());
  progress.report("model", 0);
  const ExportView splats =
      TRY(ExportView::open(model.model, edits, session.cancel, [&](uint64_t done, uint64_t total) {
        progress.report("model", 45.0 * done / total);
      }));
  progress.report("packing", 45);
  TRY(render_html_viewer_page(session.temporary, page, splats, session.cancel, progress));
  const uint64_t file_size = TRY(platform::file_status(session.temporary)).size;
  TRY(services.models.begin_finishing(session));
  const Path path = TRY(install_export(session.temporary, model.folder, "preview", ".html"));
  progress.report("completed", 100);
  return ExportedPage{path, file_size, splats.splat_count()};
}

}  // namespace

JSON_RECORD(BeginHtmlExport, required("projectId", &BeginHtmlExport::project_id),
            required("editRevision", &BeginHtmlExport::edit_revision),
            required("view", &BeginHtmlExport::view), required("locale", &BeginHtmlExport::locale));
JSON_RECORD(BegunExport, required("exportId", &BegunExport::export_id),
            required("destinationPath", &BegunExport::destination_path));
JSON_RECORD(ExportToken, required("exportId", &ExportToken::export_id));
JSON_RECORD(ExportedPage, required("path", &ExportedPage::path),
            required("fileSize", &ExportedPage::file_size),
            required("splatCount", &ExportedPage::splat_count));

Result<BegunExport> begin_gaussian_html_export(Services& services, const BeginHtmlExport& request) {
  TRY(validate_html_view(request.view));
  services.agent_exports.make_room();
  OpenModels& models = services.models;
  std::lock_guard operation(models.operation);
  const Uuid id = TRY(read_project_id(request.project_id));
  if (!models.shows(id)) return fail("Open this project in preview before exporting");
  if (const auto running = models.running_export())
    return fail(running == ExportKind::kHtml ? "An HTML export is already running"
                                             : "A model or video export is already running");
  const PreviewModel model = TRY(project::resolve_preview_model(id));
  if (model.metadata.editing.revision != request.edit_revision) return edits_have_changed();
  const auto session = std::make_shared<HtmlSession>(model, request);
  if (!models.open_export(session)) return fail("A model or video export is already running");
  return BegunExport{session->export_id.text(), free_destination(model.folder, "preview", ".html")};
}

Result<ExportedPage> commit_gaussian_html_export(Services& services, const ExportToken& request) {
  OpenModels& models = services.models;
  const auto session = models.find_export<HtmlSession>(ExportKind::kHtml, TRY(export_id(request)));
  if (!models.begin_committing(session))
    return fail("HTML export token is expired or already in use");
  auto page = write_page(services, *session);
  models.close_export(session->export_id);
  return page;
}

Result<> cancel_gaussian_html_export(Services& services, const ExportToken& request) {
  (void)services.models.cancel_export(ExportKind::kHtml, TRY(export_id(request)));
  return {};
}

}  // namespace torvane::commands
