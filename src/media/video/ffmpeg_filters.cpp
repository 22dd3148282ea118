#include "media/video/ffmpeg_filters.h"

#include <algorithm>
#include <span>

namespace torvane::media {
namespace {

// The mask is 255 where a pixel is at least half opaque, else 0.
constexpr std::string_view kAlphaSplit =
    ",format=rgba,split=2[rgba][masksrc];[masksrc]alphaextract,"
    "lut=y='if(gte(val\\,128)\\,255\\,0)',format=gray[mask]";

// A balanced tree of comparisons. Commas are escaped, because the expression stands in a filter.
std::string select_expression_tree(std::span<const uint64_t> indices) {
  if (indices.empty()) return "0";
  if (indices.size() == 1) return fmt::format("eq(n\\,{})", indices.front());
  const size_t middle = indices.size() / 2;
  return fmt::format("if(eq(n\\,{0})\\,1\\,if(lt(n\\,{0})\\,{1}\\,{2}))", indices[middle],
                     select_expression_tree(indices.first(middle)),
                     select_expression_tree(indices.subspan(middle + 1)));
}

// Every second line of an interlaced frame was filmed later than the others. The later ones are
// made anew, with the help of the frames before and after it, so this comes before frames are left
// out. The first filter does nothing until a video changes its size, for which the second isn't
// made.
constexpr std::string_view kWithoutCombs = "scale,bwdif=mode=send_frame:deint=interlaced,";

// Colours are worked on last, where there are fewest pixels.
std::string graph(std::string frames, std::string_view other_size, const PictureForm& form) {
  if (form.interlaced) frames.insert(0, kWithoutCombs);
  if (form.size) {
    frames += fmt::format(",scale={}:{}:flags=lanczos", form.size->width, form.size->height);
  } else {
    frames += other_size;
  }
  frames += form.colours;
  return form.alpha ? fmt::format("[0:{}]{}{}", form.track, frames, kAlphaSplit) : frames;
}

}  // namespace

std::string build_select_expression(const std::vector<PlannedFrame>& plan) {
  std::vector<uint64_t> indices;
  for (const PlannedFrame& frame : plan) indices.push_back(frame.source_frame_index);
  std::ranges::sort(indices);
  indices.erase(std::unique(indices.begin(), indices.end()), indices.end());
  return select_expression_tree(indices);
}

std::string build_selection_script(std::string_view expression, const PictureForm& form) {
  return graph(fmt::format("select='{}'", expression), "", form);
}

std::string build_rate_filters(double fps, const PictureForm& form) {
  return graph(fmt::format("fps={:.8f}", fps),
               ",scale='min(1920,iw)':'min(1920,ih)':force_original_aspect_ratio=decrease", form);
}

}  // namespace torvane::media
