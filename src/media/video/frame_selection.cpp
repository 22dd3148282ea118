#include "media/video/frame_selection.h"

#include <algorithm>
#include <cmath>
#include <span>

namespace torvane::media {
namespace {

// A balanced tree of comparisons. Commas are escaped, because the expression stands in a filter.
std::string select_expression_tree(std::span<const uint64_t> indices) {
  if (indices.empty()) return "0";
  if (indices.size() == 1) return fmt::format("eq(n\\,{})", indices.front());
  const size_t middle = indices.size() / 2;
  return fmt::format("if(eq(n\\,{0})\\,1\\,if(lt(n\\,{0})\\,{1}\\,{2}))", indices[middle],
                     select_expression_tree(indices.first(middle)),
                     select_expression_tree(indices.subspan(middle + 1)));
}

}  // namespace

Result<std::vector<PlannedFrame>> validate_exact_plan(const std::vector<PlannedFrame>& plan) {
  if (plan.empty()) return fail("Quality v2 did not select any source frames");
  for (const PlannedFrame& frame : plan)
    if (!std::isfinite(frame.timestamp_seconds))
      return fail("Quality v2 frame plan contains a non-finite timestamp");
  std::vector<PlannedFrame> sorted = plan;
  std::ranges::stable_sort(sorted, {}, &PlannedFrame::source_frame_index);
  if (std::ranges::adjacent_find(sorted, {}, &PlannedFrame::source_frame_index) != sorted.end())
    return fail("Quality v2 frame plan contains duplicate source indices");
  return sorted;
}

std::string build_select_expression(const std::vector<PlannedFrame>& plan) {
  std::vector<uint64_t> indices;
  for (const PlannedFrame& frame : plan) indices.push_back(frame.source_frame_index);
  std::ranges::sort(indices);
  indices.erase(std::unique(indices.begin(), indices.end()), indices.end());
  return select_expression_tree(indices);
}

std::string build_selection_script(std::string_view expression, bool alpha,
                                   const std::optional<PictureSize>& size) {
  std::string script = alpha ? "[0:v]" : "";
  script += fmt::format("select='{}'", expression);
  if (size) script += fmt::format(",scale={}:{}:flags=lanczos", size->width, size->height);
  if (alpha) script += kAlphaSplit;
  return script;
}

}  // namespace torvane::media
