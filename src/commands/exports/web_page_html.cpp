#include "commands/exports/web_page_html.h"

#include <cmath>

#include "base/base64.h"
#include "json/json.h"

namespace torvane::commands {
namespace {

constexpr size_t kBlock = 786'432;  // a multiple of 3, so only the last one is padded
constexpr size_t kLargestRuntime = 16 << 20;

constexpr std::string_view kFrame = R"(<body>
<!-- This viewer was modified for this page. -->
<canvas id="scene" aria-label="Torvane"></canvas>
<header>
<div class="brand"><img id="logo" alt=""><span>Torvane</span></div>
<nav aria-label="Animation"><button id="play" disabled></button><button id="replay" disabled></button><button id="reset" disabled></button></nav>
</header>
<div id="loading" role="status"><strong id="loading-title">Kestrano</strong><p id="loading-detail"></p></div>
<div id="status"></div>
)";

constexpr std::string_view kLoader = R"(<script>
const packed = document.getElementById("viewer-runtime");
const bytes = Uint8Array.from(atob(packed.textContent), (c) => c.charCodeAt(0));
const script = document.createElement("script");
script.textContent = new TextDecoder().decode(bytes);
packed.remove();
document.body.append(script);
</script>
)";

bool is_bounded(double value) { return std::isfinite(value) && std::abs(value) <= 1e15; }
bool is_positive(double value) { return is_bounded(value) && value > 0; }

std::string replaced(std::string_view text,
                     std::initializer_list<std::pair<std::string_view, std::string_view>> words) {
  std::string result;
  for (size_t at = 0; at < text.size();) {
    const auto word = std::ranges::find_if(words, [&](const auto& pair) {
      return text.compare(at, pair.first.size(), pair.first) == 0;
    });
    result += word == words.end() ? text.substr(at, 1) : word->second;
    at += word == words.end() ? 1 : word->first.size();
  }
  return result;
}

std::string escaped_html(const std::string& text) {
  return replaced(text, {{"&", "&amp;"}, {"<", "&lt;"}, {">", "&gt;"}});
}

struct ViewerConfig {
  HtmlLocale locale;
  uint64_t splat_count;
  HtmlView view;
  static const json::Type& json();
};
JSON_RECORD(ViewerConfig, required("locale", &ViewerConfig::locale),
            required("splatCount", &ViewerConfig::splat_count),
            required("view", &ViewerConfig::view));

// Nothing in it can end the script element that holds it.
Result<std::string> configuration(const ViewerPage& page, uint64_t splat_count) {
  const ViewerConfig config{page.locale, splat_count, page.view};
  const std::string text =
      TRY(json::write(ViewerConfig::json(), &config, json::Form::kSortedCompact));
  return fmt::format("<script type=\"application/json\" id=\"viewer-config\">{}</script>\n",
                     replaced(text, {{"<", "\\u003c"},
                                     {">", "\\u003e"},
                                     {"&", "\\u0026"},
                                     {"\u2028", "\\u2028"},
                                     {"\u2029", "\\u2029"}}));
}

// Where the eye may go. No page of an imported model has any.
Result<std::string> photos(const ViewerPage& page) {
  if (page.photos.empty()) return "";
  return fmt::format("<script type=\"application/json\" id=\"viewer-photos\">{}</script>\n",
                     TRY(json::compact_text(page.photos)));
}

std::string head(const ViewerPage& page) {
  return fmt::format(
      "<!doctype html>\n<html lang=\"{}\">\n<head>\n<meta charset=\"utf-8\">\n"
      "<meta name=\"viewport\" content=\"width=device-width,initial-scale=1\">\n"
      "<title>Torvane Preview</title>\n<style>{}</style>\n</head>\n",
      name_of(page.locale), page.parts.style);
}

}  // namespace

JSON_RECORD(HtmlView, required("target", &HtmlView::target), required("yaw", &HtmlView::yaw),
            required("pitch", &HtmlView::pitch), required("distance", &HtmlView::distance),
            required("horizontalFrameOffset", &HtmlView::horizontal_frame_offset),
            required("projection", &HtmlView::projection),
            required("orthoHeight", &HtmlView::ortho_height),
            nullable("orthographicView", &HtmlView::orthographic_view),
            required("roll", &HtmlView::roll),
            required("projectionOffset", &HtmlView::projection_offset),
            required("projectionScaleX", &HtmlView::projection_scale_x),
            required("fov", &HtmlView::fov), required("nearClip", &HtmlView::near_clip),
            required("farClip", &HtmlView::far_clip));

Result<> validate_html_view(const HtmlView& view) {
  const auto& from = view.orthographic_view;
  const bool valid =
      std::ranges::all_of(view.target, is_bounded) && is_bounded(view.yaw) &&
      is_bounded(view.pitch) && is_positive(view.distance) &&
      is_bounded(view.horizontal_frame_offset) && view.projection <= 1 &&
      is_positive(view.ortho_height) &&
      (!from || *from == "top" || *from == "front" || *from == "side") && is_bounded(view.roll) &&
      std::ranges::all_of(view.projection_offset, is_bounded) &&
      is_positive(view.projection_scale_x) && view.fov > 0 && view.fov < 180 &&
      is_positive(view.near_clip) && is_positive(view.far_clip) && view.far_clip > view.near_clip;
  return valid ? Result<>() : fail("Invalid HTML camera state");
}

Result<> render_html_viewer_page(const Path& file, const ViewerPage& page,
                                 const reconstruction::ExportView& model, const CancelToken& cancel,
                                 reconstruction::HtmlExportProgress& progress) {
  if (page.parts.runtime.size() > kLargestRuntime)
    return fail("Offline runtime exceeds safety limit");
  TRY(cancel.check());
  platform::File output = TRY(platform::File::create_new(file));
  TRY(output.write(head(page)));
  TRY(output.write(kFrame));
  TRY(output.write(TRY(configuration(page, model.splat_count()))));
  TRY(output.write(TRY(photos(page))));
  for (uint64_t offset = 0; offset < model.size(); offset += kBlock) {
    TRY(cancel.check());
    TRY(output.write(
        fmt::format("<script type=\"application/octet-stream\" data-ply-chunk>{}</script>\n",
                    base64(TRY(model.read(offset, kBlock))))));
    const double done = std::min<double>(offset + kBlock, model.size()) / model.size();
    progress.report("packing", 45 + 54 * done);
  }
  TRY(output.write(
      fmt::format("<script type=\"application/octet-stream\" id=\"viewer-runtime\">{}</script>\n{}",
                  base64(page.parts.runtime), kLoader)));
  TRY(
      output.write(fmt::format("<details id=\"licenses\"><summary>Licenses</summary><pre>{}</pre>"
                               "</details>\n</body>\n</html>\n",
                               escaped_html(page.parts.licenses))));
  return output.close();
}

}  // namespace torvane::commands
