#include "pipeline/bridge/messages.h"

#include "pipeline/bridge/plan.h"

namespace torvane::pipeline {
namespace {

void tell(const Run& run, std::string message, bool warning = false) {
  run.context.report({.stage = PipelineStage::kValidatingReconstruction,
                      .message = std::move(message),
                      .warning = warning});
}

double percent(uint64_t part, uint64_t whole) {
  return whole > 0 ? 100.0 * static_cast<double>(part) / static_cast<double>(whole) : 0;
}

std::string clock_time(uint64_t milliseconds) {
  const uint64_t seconds = milliseconds / 1000;
  return fmt::format("{:02}:{:02}:{:02}", seconds / 3600, seconds / 60 % 60, seconds % 60);
}

}  // namespace

void tell_bridge_plan(const Run& run, const BridgeBackfillPlan& plan) {
  const uint64_t there = plan.initial_registered_images, all = plan.initial_input_images;
  const double share = 100 * plan.initial_registration_ratio, enough = 100 * bridge_trigger_ratio();
  if (plan.initial_registration_ratio >= bridge_trigger_ratio())
    return tell(run,
                fmt::format("初始注册 {}/{} 张（{:.1f}%）达到 {:.1f}% 阈值，无需 Bridge Backfill",
                            there, all, share, enough));
  if (plan.selection_trace.empty())
    return tell(
        run,
        fmt::format("初始注册 {}/{} 张（{:.1f}%）低于 {:.1f}%，但 Bridge Backfill 没有可用补帧预算",
                    there, all, share, enough),
        true);
  const BridgeBackfillSelection& widest = plan.selection_trace.front();
  tell(run, fmt::format("Bridge Backfill 最长未注册区 {}..{}，选择中点候选帧 {}",
                        widest.gap_start_frame_index, widest.gap_end_frame_index,
                        widest.selected_frame_index));
  tell(run,
       fmt::format("Bridge Backfill 已触发：初始注册={}/{}（{:.1f}%），剩余预算={}，补帧={}，"
                   "内部桥接={}，边缘延伸={}",
                   there, all, share, plan.available_budget, plan.selected_frame_indices.size(),
                   plan.internal_bridge_count, plan.edge_extension_count));
}

void tell_bridge_result(const Run& run, const PlannerBridgeMetrics& bridge) {
  const double before = percent(bridge.initial_registered_images, bridge.initial_input_images),
               after = percent(bridge.final_registered_images, bridge.final_input_images);
  tell(run,
       fmt::format("Bridge Backfill 完成：注册 {}（{:.1f}%）→ {}（{:.1f}%），三维点 {} → {}，"
                   "耗时 {}；采用增量模型",
                   bridge.initial_registered_images, before, bridge.final_registered_images, after,
                   bridge.initial_points3d, bridge.final_points3d,
                   clock_time(bridge.duration_ms.value_or(0))),
       after < 100 * bridge.trigger_ratio);
}

}  // namespace torvane::pipeline
