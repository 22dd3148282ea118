#include "media/video/picture_colours.h"

#include <algorithm>

#include "base/text.h"

namespace torvane::media {
namespace {

// Nothing where the video doesn't say it.
std::string_view said(const json::Value& track, std::string_view key) {
  const json::Value* value = track.find(key);
  return value && value->string() && *value->string() != "unknown" ? *value->string() : "";
}

// Some recorders call the matrix that of RGB, and write YUV.
std::string_view said_matrix(const json::Value& track) {
  const std::string_view matrix = said(track, "color_space");
  return matrix == "gbr" && said(track, "pix_fmt").starts_with("yuv") ? "" : matrix;
}

bool is_hdr(const json::Value& track) {
  const std::string_view transfer = said(track, "color_transfer");
  return transfer == "arib-std-b67" || transfer == "smpte2084";
}

bool has_more_colours(const json::Value& track) {
  const std::string_view primaries = said(track, "color_primaries");
  return primaries == "bt2020" || primaries == "smpte432" || primaries == "smpte431";
}

// As players take a video that doesn't say it.
std::string_view usual_matrix(const json::Value& track) {
  const auto size = [&](std::string_view key) {
    const json::Value* value = track.find(key);
    return value ? value->number() : 0;
  };
  return size("width") >= 1280 || size("height") > 576 ? "bt709" : "smpte170m";
}

// JPEGs have the colour matrix of BT.601.
std::string_view end(bool alpha) {
  return alpha ? ",format=gbrap" : ":m=170m:r=full,format=yuv420p";
}

std::string hdr_colours(const json::Value& track, bool alpha) {
  // Without them ffmpeg gives up. HDR is defined with these.
  std::string colours;
  if (said(track, "color_primaries").empty()) colours += "pin=bt2020:";
  if (said_matrix(track).empty()) colours += "min=bt2020nc:";
  // A white wall shines with 203 candela for each square metre: there a picture is nearly white.
  // What is brighter keeps a little of its detail.
  return fmt::format(
      ",zscale={}t=linear:p=bt709:npl=203,format={}f32le,tonemap=mobius:param=0.6,zscale=t=bt709{}",
      colours, alpha ? "gbrap" : "gbrp", end(alpha));
}

}  // namespace

std::string picture_colours(const json::Value& track, bool alpha) {
  if (is_hdr(track)) return hdr_colours(track, alpha);
  const bool says_matrix = !said_matrix(track).empty();
  if (has_more_colours(track))
    return fmt::format(",zscale={}tin=bt709:t=bt709:p=bt709{}",
                       says_matrix ? "" : fmt::format("min={}:", usual_matrix(track)), end(alpha));
  return fmt::format(
      ",scale=in_color_matrix={}{}:flags=bicubic+accurate_rnd+full_chroma_int+full_chroma_inp",
      says_matrix ? "auto" : usual_matrix(track),
      alpha ? "" : ":out_color_matrix=smpte170m:out_range=full");
}

std::string earlier_colours(const json::Value& track, bool alpha) {
  return is_hdr(track) ? hdr_colours(track, alpha) : "";
}

}  // namespace torvane::media
