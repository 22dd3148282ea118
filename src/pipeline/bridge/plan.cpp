#include "pipeline/bridge/plan.h"

#include <cmath>

#include "media/video/frame_times.h"
#include "presets/current_config.h"

namespace torvane::pipeline {
namespace {

using media::FrameState;
using Frames = std::set<uint64_t>;

struct Gap {
  uint64_t start = 0, end = 0;
  bool edge = false;

  uint64_t width() const { return end - start; }
};

// Where frames of the first model are missing in it: between two that are there, before the first
// or after the last.
std::vector<Gap> find_gaps(const std::vector<uint64_t>& selected, const Frames& registered) {
  std::vector<Gap> gaps;
  const auto is_missing = [&](uint64_t frame) { return !registered.contains(frame); };
  for (size_t i = 0; i < selected.size(); ++i) {
    if (!is_missing(selected[i])) continue;
    const size_t first = i;
    while (i < selected.size() && is_missing(selected[i])) ++i;
    const bool begins = first == 0, ends = i == selected.size();
    if (begins && ends) continue;
    gaps.push_back({selected[begins ? 0 : first - 1], selected[ends ? i - 1 : i], begins || ends});
  }
  return gaps;
}

struct Proposal {
  size_t gap = 0;  // in the list
  uint64_t frame = 0;
};

std::optional<Proposal> choose_widest(const std::vector<Gap>& gaps, const FrameState& frames,
                                      const Frames& used) {
  std::optional<Proposal> best;
  const auto rank = [&](const Proposal& proposal) {
    const Gap& gap = gaps[proposal.gap];
    return std::tuple(gap.edge, ~gap.width(), gap.start, proposal.frame);
  };
  for (size_t i = 0; i < gaps.size(); ++i) {
    const auto frame = pick_gap_frame(gaps[i].start, gaps[i].end, frames, used);
    if (frame && (!best || rank({i, *frame}) <= rank(*best))) best = {i, *frame};
  }
  return best;
}

std::optional<uint64_t> nearest_candidate(uint64_t start, uint64_t end, const FrameState& frames,
                                          const Frames& used) {
  const double middle = static_cast<double>(start) + static_cast<double>(end - start) / 2;
  std::optional<std::pair<double, uint64_t>> best;
  for (const media::PlannedFrame& candidate : frames.candidate_frames) {
    const uint64_t frame = candidate.source_frame_index;
    if (frame <= start || frame >= end || used.contains(frame)) continue;
    const std::pair found(std::abs(static_cast<double>(frame) - middle), frame);
    if (!best || found < *best) best = found;
  }
  return best ? std::optional(best->second) : std::nullopt;
}

}  // namespace

double bridge_trigger_ratio() {
  return presets::current_pipeline_config()->shared.bridge_trigger_ratio;
}

std::optional<uint64_t> pick_gap_frame(uint64_t start, uint64_t end, const FrameState& frames,
                                       const Frames& used) {
  if (end <= start) return std::nullopt;
  if (!frames.bridge_source_frames) return nearest_candidate(start, end, frames, used);
  const uint64_t first = start + 1, behind = std::min(end, *frames.bridge_source_frames);
  if (first >= behind) return std::nullopt;
  const uint64_t middle = std::clamp(start + (end - start) / 2, first, behind - 1);
  uint64_t lower = middle, upper = middle + 1;
  while (lower >= first && used.contains(lower)) --lower;
  while (upper < behind && used.contains(upper)) ++upper;
  const bool has_lower = lower >= first, has_upper = upper < behind;
  if (!has_lower && !has_upper) return std::nullopt;
  if (!has_upper) return lower;
  if (!has_lower) return upper;
  // By the distance to the exact middle, which may lie between two frames.
  const auto twice_off = [&](uint64_t frame) {
    const uint64_t before = frame - start, after = end - frame;
    return before > after ? before - after : after - before;
  };
  return twice_off(lower) <= twice_off(upper) ? lower : upper;
}

BridgeBackfillPlan build_bridge_backfill_plan(const FrameState& frames, const Frames& registered,
                                              const CancelToken& cancel) {
  BridgeBackfillPlan plan = {.initial_registered_images = registered.size(),
                             .initial_input_images = frames.selected_frames.size()};
  const uint64_t inputs = plan.initial_input_images;
  if (inputs > 0)
    plan.initial_registration_ratio =
        static_cast<double>(registered.size()) / static_cast<double>(inputs);
  if (frames.rescue_max_frames <= inputs) return plan;
  plan.available_budget = frames.rescue_max_frames - inputs;
  if (plan.initial_registration_ratio >= bridge_trigger_ratio() || registered.empty()) return plan;

  std::vector<uint64_t> selected;
  for (const media::PlannedFrame& frame : frames.selected_frames)
    selected.push_back(frame.source_frame_index);
  std::ranges::sort(selected);
  Frames used(selected.begin(), selected.end());
  std::vector<Gap> gaps = find_gaps(selected, registered);
  plan.internal_gap_count = std::ranges::count(gaps, false, &Gap::edge);

  while (plan.selected_frame_indices.size() < plan.available_budget && !cancel.cancelled()) {
    const auto chosen = choose_widest(gaps, frames, used);
    if (!chosen) break;
    const Gap gap = std::exchange(gaps[chosen->gap], gaps.back());
    gaps.pop_back();
    used.insert(chosen->frame);
    plan.selected_frame_indices.push_back(chosen->frame);
    ++(gap.edge ? plan.edge_extension_count : plan.internal_bridge_count);
    plan.selection_trace.push_back({gap.start, gap.end, chosen->frame, gap.edge});
    gaps.push_back({gap.start, chosen->frame, gap.edge});
    gaps.push_back({chosen->frame, gap.end, gap.edge});
  }
  return plan;
}

BridgeBackfillStatus classify_bridge_plans(const std::vector<BridgeBackfillPlan>& plans) {
  const bool weak = std::ranges::any_of(plans, [](const BridgeBackfillPlan& plan) {
    return plan.initial_registration_ratio < bridge_trigger_ratio();
  });
  return weak ? BridgeBackfillStatus::kNoBudget : BridgeBackfillStatus::kNotNeeded;
}

Result<std::vector<media::PlannedFrame>> resolve_bridge_frame_times(const FrameState& frames,
                                                                    std::vector<uint64_t> chosen,
                                                                    const Path& frame_times) {
  std::ranges::sort(chosen);
  if (frames.bridge_source_frames)
    return media::read_kept_frame_times(frame_times, *frames.bridge_source_frames, chosen);
  std::vector<media::PlannedFrame> planned;
  for (const uint64_t frame : chosen) {
    const auto known =
        std::ranges::find(frames.candidate_frames, frame, &media::PlannedFrame::source_frame_index);
    if (known == frames.candidate_frames.end()) return fail("Bridge frame index is out of range");
    planned.push_back(*known);
  }
  return planned;
}

}  // namespace torvane::pipeline
