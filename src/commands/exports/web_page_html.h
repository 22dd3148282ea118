// The file that a model becomes as a web page: one HTML document with the camera, the whole model
// and the viewer in it.
#pragma once

#include "base/cancel_token.h"
#include "json/record.h"
#include "reconstruction/colmap/photographed.h"
#include "reconstruction/splats/export_progress.h"
#include "reconstruction/splats/export_view.h"

namespace torvane::commands {

enum class HtmlLocale { kZhCn, kEn };
ENUM_NAMES(HtmlLocale, "zh-CN", "en");

// Where the page's camera begins: the record of the viewer in the window.
struct HtmlView {
  std::array<double, 3> target{};
  double yaw = 0, pitch = 0;
  double distance = 1;
  double horizontal_frame_offset = 0;
  uint32_t projection = 0;  // 1: orthographic
  double ortho_height = 1;
  std::optional<std::string> orthographic_view;  // "top", "front" or "side"
  double roll = 0;
  std::array<double, 2> projection_offset{};
  double projection_scale_x = 1;
  double fov = 60;  // degrees
  double near_clip = 0.01, far_clip = 1000;
  static const json::Type& json();
};
// "Invalid HTML camera state"
Result<> validate_html_view(const HtmlView& view);

// What the page is made of beside the model.
struct ViewerParts {
  std::string style, runtime, licenses;
};

struct ViewerPage {
  HtmlView view;
  HtmlLocale locale = HtmlLocale::kZhCn;
  std::vector<reconstruction::PhotoCamera> photos;  // in the coordinates of the page's model
  ViewerParts parts;
};

// Writes a new file; a failed one may be left half written.
Result<> render_html_viewer_page(const Path& file, const ViewerPage& page,
                                 const reconstruction::ExportView& model, const CancelToken& cancel,
                                 reconstruction::HtmlExportProgress& progress);

}  // namespace torvane::commands
