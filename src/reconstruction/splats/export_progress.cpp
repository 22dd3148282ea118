#include "reconstruction/splats/export_progress.h"

#include <cmath>

#include "json/json.h"
#include "json/record.h"

namespace torvane::reconstruction {
namespace {

struct EditExportEvent {
  std::string project_id;
  uint64_t processed_splats, total_splats;
  double progress;
  static const json::Type& json();
};
JSON_RECORD(EditExportEvent, required("projectId", &EditExportEvent::project_id),
            required("processedSplats", &EditExportEvent::processed_splats),
            required("totalSplats", &EditExportEvent::total_splats),
            required("progress", &EditExportEvent::progress));

struct HtmlExportEvent {
  std::string export_id;
  std::string phase;
  double progress;
  static const json::Type& json();
};
JSON_RECORD(HtmlExportEvent, required("exportId", &HtmlExportEvent::export_id),
            required("phase", &HtmlExportEvent::phase),
            required("progress", &HtmlExportEvent::progress));

struct ModelExportEvent {
  std::string export_id;
  std::string project_id;
  std::string phase;
  double progress;
  static const json::Type& json();
};
JSON_RECORD(ModelExportEvent, required("exportId", &ModelExportEvent::export_id),
            required("projectId", &ModelExportEvent::project_id),
            required("phase", &ModelExportEvent::phase),
            required("progress", &ModelExportEvent::progress));

double percent(uint64_t done, uint64_t total) {
  return 100 * static_cast<double>(done) / std::max<uint64_t>(total, 1);
}

template <class Event>
void send_event(const SendEvent& send, std::string_view name, const Event& event) {
  if (const auto payload = json::compact_text(event)) send(name, *payload);
}

}  // namespace

SplatProgress edit_export_progress(SendEvent send, std::string project_id) {
  return
      [send = std::move(send), project_id = std::move(project_id)](uint64_t done, uint64_t total) {
        send_event(send, "gaussian-export-progress",
                   EditExportEvent{project_id, done, total, percent(done, total)});
      };
}

void HtmlExportProgress::report(std::string_view phase, double percent) {
  if (phase == phase_ && std::floor(percent) == std::floor(percent_)) return;
  phase_ = phase;
  percent_ = percent;
  send_event(send_, "gaussian-html-export-progress", HtmlExportEvent{export_id_, phase_, percent});
}

void ModelExportProgress::report(std::string_view phase, uint64_t done, uint64_t total) {
  const auto now = std::chrono::steady_clock::now();
  if (done != total && now - sent_ < std::chrono::milliseconds(50)) return;
  sent_ = now;
  send_event(send_, "gaussian-model-export-progress",
             ModelExportEvent{export_id_, project_id_, std::string(phase), percent(done, total)});
}

}  // namespace torvane::reconstruction
