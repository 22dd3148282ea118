#include "media/video/video_projection.h"

#include "base/text.h"
#include "json/json.h"

namespace torvane::media {
namespace {

constexpr const char* kConfirmed =
    "Full ERP metadata detected. Confirm the preview is stitched and monoscopic.";
constexpr const char* kClue =
    "2:1 is only a clue. Inspect the preview and choose ordinary video or stitched monoscopic full "
    "360×180 ERP.";
constexpr const char* kNeedsTwoToOne =
    "Full panorama requires a 2:1 MP4. Ordinary video remains available.";
constexpr const char* kNeedsMp4 =
    "A full panorama has to be an MP4. Export it as one, or change the ending of a MOV to .mp4.";
constexpr const char* kUnsupported =
    "Unsupported stereo, cropped, rotated or non-ERP projection; do not select full panorama.";

std::string_view text_of(const json::Value& object, std::string_view key) {
  const json::Value* member = object.find(key);
  return member && member->string() ? std::string_view(*member->string()) : std::string_view();
}

// What the metadata say of the picture's layout.
struct Layout {
  bool unusual = false;  // stereo or cropped
  bool spherical = false;
  std::string projection;
};

Layout read_layout(const json::Value& track) {
  Layout layout;
  if (const json::Value* tags = track.find("tags")) {
    std::string text = lower_ascii(json::compact_text(*tags).value_or(""));
    std::ranges::replace(text, '_', '-');
    for (const char* mark : {"top-bottom", "left-right", "vr180", "dual-fisheye", "side by side"})
      layout.unusual |= text.find(mark) != std::string::npos;
  }
  const json::Value* side_data = track.find("side_data_list");
  if (!side_data || !side_data->array()) return layout;
  for (const json::Value& entry : *side_data->array()) {
    // "Stereo 3D", "Spherical Mapping"
    const std::string_view type = text_of(entry, "side_data_type");
    if (type.starts_with("Stereo")) {
      const std::string_view stereo = text_of(entry, "type");
      layout.unusual |= stereo != "mono" && stereo != "2D";
    } else if (type.starts_with("Spherical") && !layout.spherical) {
      layout.spherical = true;
      layout.projection = text_of(entry, "projection");
      for (const char* bound : {"bound_left", "bound_right", "bound_top", "bound_bottom"}) {
        const json::Value* value = entry.find(bound);
        layout.unusual |= value && value->number() != 0;
      }
    }
  }
  return layout;
}

}  // namespace

ProjectionDetection detect_projection(const json::Value& track, const engines::VideoInfo& video,
                                      bool is_mp4) {
  const Layout layout = read_layout(track);
  const bool two_to_one = video.width != 0 && video.width == 2ull * video.height;
  const bool turned = video.rotation % 180 != 0;
  const bool shaped = video.width > 63 && two_to_one;
  const bool considered =
      !layout.unusual && (!turned || (!layout.spherical && !(is_mp4 && two_to_one)));
  const bool equirectangular = layout.projection == "equirectangular";

  ProjectionDetection detection;
  const bool usable = considered && (equirectangular || layout.projection.empty());
  detection.needs_mp4 = usable && shaped && !turned && !is_mp4;
  detection.unsupported = !usable || (detection.needs_mp4 && equirectangular);
  detection.supported_erp = usable && shaped && is_mp4;
  detection.confirmed_erp = detection.supported_erp && equirectangular;
  detection.requires_choice = is_mp4 && two_to_one && !detection.confirmed_erp;
  detection.reason = detection.needs_mp4       ? kNeedsMp4
                     : detection.unsupported   ? kUnsupported
                     : detection.confirmed_erp ? kConfirmed
                     : two_to_one              ? kClue
                                               : kNeedsTwoToOne;
  return detection;
}

}  // namespace torvane::media
