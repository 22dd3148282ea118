#include "engines/graphics_cards/trainer_adapters.h"

#include <algorithm>

#include "base/failure_name.h"
#include "base/numbers.h"
#include "base/text.h"
#include "engines/engine_failure_signals.h"
#include "engines/health_log.h"
#include "engines/probe.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::engines {
namespace {

// What stands between two markers; the first one is found anywhere in the text.
std::optional<std::string_view> between(std::string_view text, std::string_view begin,
                                        std::string_view end) {
  const auto rest = text_after(text, begin);
  if (!rest || !rest->contains(end)) return std::nullopt;
  return rest->substr(0, rest->find(end));
}

std::optional<std::string> quoted(std::string_view block, std::string_view key) {
  const auto value = between(block, fmt::format("{}: \"", key), "\"");
  return value ? std::optional(std::string(*value)) : std::nullopt;
}

std::string_view bare(std::string_view block, std::string_view key) {
  const std::string_view value = text_after(block, fmt::format("{}: ", key)).value_or("");
  return trim(value.substr(0, value.find(',')));
}

// The trainer lists its adapters when it is told to use one that doesn't exist.
Result<TrainerAdapterList> ask_trainer(const Path& trainer, const CancelToken& cancel) {
  const auto output =
      run_probe({.executable = trainer,
                 .arguments = {"torvane-gpu-probe-missing-" + platform::random_uuid().text()},
                 .environment = {{"CUBECL_WGPU_DEFAULT_DEVICE", "DiscreteGpu(4294967295)"},
                                 {"RUST_LOG", std::string(kTrainerLogTargets)},
                                 {"RUST_BACKTRACE", "0"}},
                 .time_limit = std::chrono::seconds(8)},
                cancel);
  if (!output && output.error().kind() == Error::Kind::kEngineTimeout)
    return fail(FailureName::kEngineFailed, "GPU adapter detection timed out");
  if (!output) return fail(output.error());
  if (was_killed(output->termination))
    return fail(FailureName::kKilledEngine, "GPU adapter detection was killed");
  const std::string text = output->both_streams();
  return TrainerAdapterList{
      parse_adapter_list(text), parse_refused_adapters(text),
      !text.contains("reason: NoAnswer") && !text.contains("reason: MemoryFull")};
}

}  // namespace

std::vector<TrainerAdapter> parse_adapter_list(std::string_view output) {
  std::vector<TrainerAdapter> adapters;
  output = text_after(output, "adapters [").value_or("");
  uint64_t of_kind[2] = {};
  while (const auto block = between(output, "AdapterInfo {", "}")) {
    output.remove_prefix(static_cast<size_t>(block->end() - output.begin()) + 1);
    const auto name = quoted(*block, "name");
    const std::string_view type = bare(*block, "device_type");
    if (!name || (type != "DiscreteGpu" && type != "IntegratedGpu")) continue;
    const auto kind = type == "DiscreteGpu" ? process::BrushDeviceKind::kDiscreteGpu
                                            : process::BrushDeviceKind::kIntegratedGpu;
    auto pci_bus_id = quoted(*block, "device_pci_bus_id");
    if (pci_bus_id == "" || pci_bus_id == "0000:00:00.0") pci_bus_id.reset();
    const auto driver = quoted(*block, "driver");
    uint64_t& cards = of_kind[static_cast<size_t>(kind)];
    const uint64_t place = driver == "cpu" ? cards : cards++;
    adapters.push_back(
        {.name = *name,
         .pci_bus_id = std::move(pci_bus_id),
         .driver = driver,
         .adapter_index = parse_number<uint32_t>(bare(*block, "number")).value_or(place),
         .place = place,
         .vendor_id = parse_number<uint32_t>(bare(*block, "vendor")).value_or(0),
         .device_id = parse_number<uint32_t>(bare(*block, "device")).value_or(0),
         .memory_mib = parse_number<uint64_t>(bare(*block, "memory_mib")),
         .kind = kind});
  }
  return adapters;
}

std::vector<std::string> parse_refused_adapters(std::string_view output) {
  constexpr std::pair<std::string_view, std::string_view> kReasons[] = {
      {"WrongResults", "它的计算结果与处理器不同"},
      {"DriverFailed", "驱动报告了错误"},
      {"DriverCrashed", "驱动崩溃了"},
      {"NoAnswer", "驱动没有响应"}};
  std::vector<std::string> refused;
  while (const auto block = between(output, "RefusedAdapter {", "}")) {
    output.remove_prefix(static_cast<size_t>(block->end() - output.begin()) + 1);
    const std::string name = quoted(*block, "name").value_or("");
    const std::string driver = quoted(*block, "driver_info").value_or("");
    if (bare(*block, "reason") == "MemoryFull")
      refused.push_back(
          fmt::format("没有使用显卡 {}（{}）：它的内存已满。请关闭使用它的其他程序，然后重新检查。",
                      name, driver));
    const auto reason = std::ranges::find(kReasons, bare(*block, "reason"),
                                          &std::pair<std::string_view, std::string_view>::first);
    if (reason == std::end(kReasons)) continue;
    refused.push_back(name.empty()
                          ? fmt::format("没有使用显卡：{}。请更新显卡驱动。", reason->second)
                          : fmt::format("没有使用显卡 {}（{}）：{}。请更新显卡驱动。", name, driver,
                                        reason->second));
  }
  return refused;
}

std::vector<std::string> find_forbidden_cards(const Path& devices) {
  std::vector<std::string> refused;
  const auto names = platform::list_folder(devices).value_or(std::vector<std::string>());
  for (const std::string& name : names)
    if (name.starts_with("renderD") && platform::is_forbidden(devices / name))
      refused.push_back(fmt::format(
          "没有使用显卡：你的用户不能打开 {}。请运行 sudo usermod -aG render $USER，然后重新登录。",
          shown(devices / name)));
  return refused;
}

Result<TrainerAdapterList> list_trainer_adapters(const Path& trainer, const CancelToken& cancel) {
  TrainerAdapterList list = TRY(ask_trainer(trainer, cancel));
  // A driver compiles what it is to run, and keeps that: it gets further the second time.
  if (!list.complete) list = TRY(ask_trainer(trainer, cancel));
  const auto is_card = [](const TrainerAdapter& adapter) { return adapter.driver != "cpu"; };
  if (std::ranges::none_of(list.adapters, is_card))
    std::ranges::move(find_forbidden_cards("/dev/dri"), std::back_inserter(list.refused));
  for (const std::string& refusal : list.refused) append_engine_health_log(refusal);
  if (list.adapters.empty())
    return fail(FailureName::kNoCard, "No Brush-compatible hardware graphics device was detected");
  return list;
}

std::string model_key(std::string_view name) {
  std::string key = lower_ascii(name);
  std::erase_if(key, [](char c) { return !(c >= 'a' && c <= 'z') && !(c >= '0' && c <= '9'); });
  return key;
}

bool adapter_names_match(std::string_view a, std::string_view b) {
  return model_key(a) == model_key(b);
}

}  // namespace torvane::engines
