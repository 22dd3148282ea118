#include "reconstruction/splats/export_progress.h"

#include <cmath>

#include "json/record.h"

namespace torvane::reconstruction {
namespace {

double percent(uint64_t done, uint64_t total) {
  return 100 * static_cast<double>(done) / std::max<uint64_t>(total, 1);
}

}  // namespace

JSON_RECORD(EditExportProgress, required("projectId", &EditExportProgress::project_id),
            required("processedSplats", &EditExportProgress::processed_splats),
            required("totalSplats", &EditExportProgress::total_splats),
            required("progress", &EditExportProgress::progress));
JSON_RECORD(HtmlExportStep, required("exportId", &HtmlExportStep::export_id),
            required("phase", &HtmlExportStep::phase),
            required("progress", &HtmlExportStep::progress));
JSON_RECORD(ModelExportStep, required("exportId", &ModelExportStep::export_id),
            required("projectId", &ModelExportStep::project_id),
            required("phase", &ModelExportStep::phase),
            required("progress", &ModelExportStep::progress));

SplatProgress edit_export_progress(std::function<void(const EditExportProgress&)> send,
                                   std::string project_id) {
  return
      [send = std::move(send), project_id = std::move(project_id)](uint64_t done, uint64_t total) {
        send({project_id, done, total, percent(done, total)});
      };
}

void HtmlExportProgress::report(std::string_view phase, double percent) {
  if (phase == last_.phase && std::floor(percent) == std::floor(last_.progress)) return;
  last_.phase = phase;
  last_.progress = percent;
  send_(last_);
}

void ModelExportProgress::report(std::string_view phase, uint64_t done, uint64_t total) {
  const auto now = std::chrono::steady_clock::now();
  if (done != total && now - sent_ < std::chrono::milliseconds(50)) return;
  sent_ = now;
  send_({export_id_, project_id_, std::string(phase), percent(done, total)});
}

}  // namespace torvane::reconstruction
