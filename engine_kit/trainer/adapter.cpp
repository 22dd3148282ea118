#include "trainer/adapter.h"

#include <fmt/format.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <fstream>
#include <thread>

#include "base/numbers.h"
#include "base/text.h"
#include "trainer/card/trusted_cards.h"

namespace trainer {
namespace {

using namespace std::chrono_literals;

// "DiscreteGpu(256)".
struct Wish {
  std::string kind;
  uint32_t number = 0;
  bool is_software() const { return kind == "Cpu"; }
  // For a card to show what it can.
  std::chrono::milliseconds patience() const {
    if (is_software()) return 1h;  // it is as slow as the processor is busy
    // Nobody has so many: the caller wants to know what there is, and gives up after 8 seconds.
    return number == UINT32_MAX ? 6s : 60s;
  }
};
std::optional<Wish> find_wish() {
  const char* text = std::getenv("CUBECL_WGPU_DEFAULT_DEVICE");
  const std::string_view device = text ? text : "";
  const size_t bracket = device.find('(');
  if (bracket == device.npos || !device.ends_with(')')) return std::nullopt;
  const auto number =
      torvane::parse_number<uint32_t>(device.substr(bracket + 1, device.size() - bracket - 2));
  return Wish{std::string(device.substr(0, bracket)), number.value_or(UINT32_MAX)};
}

// The value of the first "key : value" line.
std::string value_in(const char* path, std::string_view key) {
  std::ifstream file(path);
  for (std::string line; std::getline(file, line);) {
    if (line.starts_with(key) && line.contains(':')) {
      return std::string(torvane::trim(std::string_view(line).substr(line.find(':') + 1)));
    }
  }
  return {};
}

// Callers look for the next quote, and for the brace at the end.
std::string plain(std::string text) {
  std::erase_if(text, [](char c) { return c == '"' || c == '{' || c == '}'; });
  return text;
}

std::string_view kind_of(const card::Card& card) {
  switch (card.properties.deviceType) {
    case VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU:
      return "DiscreteGpu";
    case VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU:
      return "IntegratedGpu";
    case VK_PHYSICAL_DEVICE_TYPE_VIRTUAL_GPU:
      return "VirtualGpu";
    case VK_PHYSICAL_DEVICE_TYPE_CPU:
      return "Cpu";
    default:
      return "Other";
  }
}

// Its place on the bus: one card more or less, or one that gives no answer, changes nothing. 0 is
// the processor, and the driver that computes on it.
uint32_t number_of(const card::Card& card) {
  const auto& [type, next, domain, bus, device, function] = card.place;
  if (card.is_software()) return 0;
  return card.has_place ? domain << 16 | bus << 8 | device << 3 | function : card.number + 1;
}

Adapter describe(const card::Card& card) {
  const auto& place = card.place;
  return {.card = card.number,
          .name = plain(card.properties.deviceName),
          .kind = std::string(kind_of(card)),
          .number = number_of(card),
          .pci_bus_id = card.has_place
                            ? fmt::format("{:04x}:{:02x}:{:02x}.{:x}", place.pciDomain,
                                          place.pciBus, place.pciDevice, place.pciFunction)
                            : "",
          .driver = plain(card.driver.driverName),
          .driver_info = plain(card.driver.driverInfo),
          .vendor = card.properties.vendorID,
          .device = card.properties.deviceID,
          .memory = card.has_own_memory() ? card.memory : 0,
          .slowness = card.slowness};
}

Adapter processor() {
  Adapter adapter{
      .name = plain(value_in("/proc/cpuinfo", "model name")),
      .kind = "IntegratedGpu",
      .driver = "cpu",
      .driver_info = fmt::format("{} threads", std::max(1u, std::thread::hardware_concurrency()))};
  if (adapter.name.empty()) adapter.name = "CPU";
  return adapter;
}

}  // namespace

std::string Adapter::info() const {
  const std::string own = memory ? fmt::format("memory_mib: {}, ", memory >> 20) : "";
  return fmt::format(
      "AdapterInfo {{ name: \"{}\", vendor: {}, device: {}, device_type: {}, number: {}, {}"
      "device_pci_bus_id: \"{}\", driver: \"{}\", driver_info: \"{}\", backend: {} }}",
      name, vendor, device, kind, number, own, pci_bus_id, driver, driver_info, backend());
}

std::string Adapters::reason() const {
  const auto card = std::ranges::find_if(all, [](const Adapter& a) { return a.card.has_value(); });
  if (card == all.end()) return "there is no graphics card that can";
  const Adapter& compared = wanted->card ? *wanted : *card;
  if (compared.kind == "Cpu") return "it was asked for";
  const std::string speed =
      compared.slowness == 0 ? "is faster than the processor"
      : std::isinf(compared.slowness)
          ? "is busy, and was slower than the processor"
          : fmt::format("takes {:.1f} times as long as the processor for a step",
                        double(compared.slowness));
  const bool is_best = (compared.slowness == 0) == wanted->card.has_value();
  return fmt::format("{} {}{}", compared.name, speed,
                     is_best ? "" : ", but this one was asked for");
}

Adapters find_adapters(std::optional<std::chrono::milliseconds> patience) {
  const auto wish = find_wish();
  const auto cards = card::find_trusted_cards(wish && wish->is_software(),
                                              patience.value_or(wish.value_or(Wish()).patience()));
  Adapters adapters;
  for (const auto& [card, driver, reason] : cards.refused) {
    adapters.refused.push_back(
        fmt::format("RefusedAdapter {{ name: \"{}\", driver_info: \"{}\", reason: {} }}",
                    plain(card), plain(driver), reason));
  }
  for (const card::Card& card : cards.trusted) adapters.all.push_back(describe(card));
  adapters.all.push_back(processor());
  // By kind, and otherwise as the driver has them.
  std::ranges::stable_sort(adapters.all, {}, [](const Adapter& adapter) {
    return std::tuple(adapter.slowness > 0, !adapter.card, adapter.kind != "DiscreteGpu",
                      adapter.kind != "IntegratedGpu");
  });

  const auto is_wanted = [&](const Adapter& adapter) {
    return !wish || (adapter.kind == wish->kind && adapter.number == wish->number);
  };
  const auto wanted = std::ranges::find_if(adapters.all, is_wanted);
  if (wanted != adapters.all.end()) adapters.wanted = *wanted;
  return adapters;
}

uint64_t free_memory() {
  const std::string available = value_in("/proc/meminfo", "MemAvailable");  // "18802000 kB"
  const auto kilobytes = torvane::parse_number<uint64_t>(torvane::split(available, ' ')[0]);
  return kilobytes.value_or(4 << 20) * 1024;
}

}  // namespace trainer
