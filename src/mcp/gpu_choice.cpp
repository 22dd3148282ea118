#include "mcp/gpu_choice.h"

#include "base/failure_name.h"
#include "engines/graphics_cards/gpu_selection.h"
#include "json/json.h"
#include "project/default_gpu.h"

namespace torvane::mcp {
namespace {

using json::Object;
using json::Value;
using process::GpuSelection;

Value describe_card(const process::TrainerGpuDevice& card) {
  return Object{{"device_id", card.local_device_id},
                {"name", card.name},
                {"vendor", card.vendor},
                {"device_kind", name_of(card.device_kind)},
                {"memory_mb", card.total_memory_mb ? Value(*card.total_memory_mb) : Value()},
                {"colmap", card.colmap_compatible ? "cuda" : "cpu"},
                {"recommended", card.recommended},
                {"same_model_order_only", card.duplicate_model}};
}

ServiceError question(const process::GpuDeviceList& cards) {
  ServiceError error = ServiceError::of(
      "CONFIRMATION_REQUIRED", "Ask the user to choose a concrete GPU before starting generation.");
  const Value details =
      Object{{"question", Object{{"key", "gpu_selection"},
                                 {"title", Object{{"zh-CN", "选择生成使用的显卡"},
                                                  {"en", "Choose a GPU for generation"}}},
                                 {"options", describe_cards(cards)}}}};
  error.details = json::compact_text(details).value_or("null");
  return error;
}

}  // namespace

ServiceResult<process::GpuDeviceList> find_cards(const AgentContext& context) {
  auto cards = engines::detect_gpu_adapters(context.engines, false, context.cancel);
  if (!cards && is_named(cards.error(), FailureName::kNoCard))
    return fail("GPU_UNAVAILABLE", "No Brush-compatible hardware graphics device is available");
  return TRY(std::move(cards));
}

Value describe_cards(const process::GpuDeviceList& cards) {
  json::Array devices;
  for (const auto& card : cards.devices) devices.push_back(describe_card(card));
  const auto& best = cards.recommended_device_id;
  return Object{{"devices", std::move(devices)},
                {"recommended_device_id", best ? Value(*best) : Value()}};
}

ServiceResult<GpuSelection> choose_gpu(const AgentContext& context,
                                       const std::optional<GpuSelection>& requested,
                                       const std::optional<GpuSelection>& earlier) {
  const auto cards = TRY(find_cards(context));
  if (requested) {
    const auto* card = engines::find_selected_gpu(requested, cards);
    if (!card) return fail("GPU_SELECTION_UNAVAILABLE", "The selected GPU is no longer available");
    return engines::gpu_selection_for_device(*card);
  }
  const process::TrainerGpuDevice* card = engines::find_selected_gpu(earlier, cards);
  if (!earlier && cards.devices.size() == 1) {
    card = &cards.devices[0];  // whatever the settings remember: another one may come back
  } else if (!earlier) {
    const auto reconcile = [&](project::AppSettings& saved) {
      return project::reconcile_default_gpu(saved.hardware, cards);
    };
    card = project::settled_card(TRY(project::update_app_settings(reconcile)).hardware, cards);
  }
  if (!card) return std::unexpected(question(cards));
  return engines::gpu_selection_for_device(*card);
}

}  // namespace torvane::mcp
