// The graphics adapters that the trainer can use, as it lists them.
#pragma once

#include "base/cancel_token.h"
#include "base/result.h"
#include "process/hardware.h"

namespace torvane::engines {

// The parts of the trainer whose log lines tell of devices and progress, for its RUST_LOG.
inline constexpr std::string_view kTrainerLogTargets =
    "brush_cli=info,brush_process=info,cubecl_wgpu=info,burn_wgpu=info";

struct TrainerAdapter {
  std::string name;
  std::optional<std::string> pci_bus_id;
  std::optional<std::string> driver;
  uint64_t adapter_index = 0;  // the trainer is told kind and index
  uint64_t place = 0;          // among the listed cards of its kind
  uint32_t vendor_id = 0;      // of the PCI registry; 0 when unknown
  uint32_t device_id = 0;
  std::optional<uint64_t> memory_mib = {};
  process::BrushDeviceKind kind = process::BrushDeviceKind::kDiscreteGpu;
};

// Looks for "adapters [AdapterInfo { name: "...", device_type: DiscreteGpu, ... }, ...". Software
// adapters and what can't be understood are passed over. An adapter without "number: ..." is told
// by its place among those of its kind.
std::vector<TrainerAdapter> parse_adapter_list(std::string_view output);

// A sentence for each "RefusedAdapter { name: "...", driver_info: "...", reason: NoAnswer }": a
// card that the trainer doesn't use, and why.
std::vector<std::string> parse_refused_adapters(std::string_view output);

// A sentence for each card whose device file this user may not open. Drivers don't see such a card:
// on Debian that is so for all who log in over SSH and aren't in the group "render".
std::vector<std::string> find_forbidden_cards(const Path& devices);

struct TrainerAdapterList {
  std::vector<TrainerAdapter> adapters;  // at least one
  std::vector<std::string> refused;
  bool complete = true;  // false while a card or its driver is too busy
};
// Fails as kNoCard where there is nothing to train on.
Result<TrainerAdapterList> list_trainer_adapters(const Path& trainer, const CancelToken& cancel);

// One key for all ways in which tools write a card's name: "NVIDIA GeForce RTX 4090" is
// "nvidiageforcertx4090".
std::string model_key(std::string_view name);
bool adapter_names_match(std::string_view a, std::string_view b);

}  // namespace torvane::engines
