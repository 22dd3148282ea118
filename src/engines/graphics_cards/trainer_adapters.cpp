#include "engines/graphics_cards/trainer_adapters.h"

#include "base/numbers.h"
#include "base/text.h"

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
    adapters.push_back({.name = *name,
                        .pci_bus_id = std::move(pci_bus_id),
                        .driver = quoted(*block, "driver"),
                        .adapter_index = of_kind[static_cast<size_t>(kind)]++,
                        .vendor_id = parse_number<uint32_t>(bare(*block, "vendor")).value_or(0),
                        .device_id = parse_number<uint32_t>(bare(*block, "device")).value_or(0),
                        .kind = kind});
  }
  return adapters;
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
