#include "media/video/hdr.h"

namespace torvane::media {
namespace {

bool says(const json::Value& stream, std::string_view key) {
  const json::Value* value = stream.find(key);
  return value && value->string() && *value->string() != "unknown";
}

}  // namespace

std::string hdr_filters(const json::Value& report, bool alpha) {
  const json::Value* stream = report.at("/streams/0");
  const json::Value* transfer = stream ? stream->find("color_transfer") : nullptr;
  if (!transfer || !transfer->string()) return "";
  if (*transfer->string() != "arib-std-b67" && *transfer->string() != "smpte2084") return "";

  // Without them ffmpeg gives up. HDR is defined with these.
  std::string colours;
  if (!says(*stream, "color_primaries")) colours += "pin=bt2020:";
  if (!says(*stream, "color_space")) colours += "min=bt2020nc:";
  // A white wall shines with 203 candela for each square metre: there a picture is nearly white.
  // What is brighter keeps a little of its detail. JPEGs have the colour matrix of BT.601.
  return fmt::format(
      ",zscale={}t=linear:p=bt709:npl=203,format={}f32le,tonemap=mobius:param=0.6,zscale=t=bt709{}",
      colours, alpha ? "gbrap" : "gbrp", alpha ? ",format=gbrap" : ":m=170m:r=full,format=yuv420p");
}

}  // namespace torvane::media
