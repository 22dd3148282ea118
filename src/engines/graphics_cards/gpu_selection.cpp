#include "engines/graphics_cards/gpu_selection.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <set>

#include "base/sha256.h"
#include "base/text.h"
#include "base/threads.h"
#include "engines/colmap/health.h"
#include "engines/graphics_cards/acceleration.h"
#include "engines/graphics_cards/card_ids.h"

namespace torvane::engines {
namespace {

using process::GpuDeviceInfo;
using process::GpuDeviceList;
using process::SelectionConfidence;
using process::TrainerGpuDevice;

// "00000000:01:00.0" and "0000:01:00.0" are the same place.
std::string normalize_pci_bus_id(std::string_view id) {
  id = trim(id);
  for (std::string_view domain : {"00000000:", "0000:"})
    while (id.starts_with(domain)) id.remove_prefix(domain.size());
  return lower_ascii(id);
}

std::string_view vendor_name(uint32_t vendor_id) {
  switch (vendor_id) {
    case 0x10DE:
      return "NVIDIA";
    case 0x1002:
    case 0x1022:
      return "AMD";
    case 0x8086:
      return "Intel";
    case 0x106B:
      return "Apple";
    default:
      return "Other";
  }
}

// The uuid is known only while NVIDIA's tool answers; see lasting_card_id().
std::string local_device_id(const TrainerAdapter& adapter, const std::optional<std::string>& uuid) {
  Sha256 digest;
  digest.add_number(adapter.vendor_id);
  digest.add_number(adapter.device_id);
  digest.add(adapter.name + adapter.pci_bus_id.value_or("") + uuid.value_or(""));
  digest.add_number<uint8_t>(adapter.kind == process::BrushDeviceKind::kIntegratedGpu);
  // There is one processor.
  const bool is_processor = TrainerGpuDevice{.driver = adapter.driver}.is_processor();
  if (!adapter.pci_bus_id && !uuid) digest.add_number(is_processor ? 0 : adapter.place);
  return "gpu-" + digest.hex().substr(0, 16);
}

struct Match {
  const NvidiaGpuIdentity* identity = nullptr;
  const GpuDeviceInfo* device = nullptr;
  bool by_pci = false;
};

// Gives each adapter its card. Those that name their place come first, so that an equal card can't
// take it from them.
std::vector<Match> match_adapters(const std::vector<TrainerAdapter>& adapters,
                                  const std::vector<GpuDeviceInfo>& devices,
                                  const std::vector<NvidiaGpuIdentity>& identities) {
  std::set<uint32_t> taken;  // CUDA's numbers
  const auto first = [](const auto& list, auto matches) {
    const auto found = std::ranges::find_if(list, matches);
    return found == list.end() ? nullptr : &*found;
  };
  const auto take_device = [&](Match& match) {
    if (!match.identity) return;
    match.device = first(devices, [&](const auto& d) { return d.index == match.identity->index; });
    if (match.device) taken.insert(match.device->index);
  };

  std::vector<Match> matches(adapters.size());
  for (size_t i = 0; i < adapters.size(); ++i) {
    if (!adapters[i].pci_bus_id) continue;
    const std::string place = normalize_pci_bus_id(*adapters[i].pci_bus_id);
    matches[i].identity = first(identities, [&](const auto& identity) {
      return identity.pci_bus_id && normalize_pci_bus_id(*identity.pci_bus_id) == place;
    });
    matches[i].by_pci = matches[i].identity;
    take_device(matches[i]);
  }
  for (size_t i = 0; i < adapters.size(); ++i) {
    Match& match = matches[i];
    if (match.device) continue;
    const auto is_free = [&](const auto& card) {
      return !taken.contains(card.index) && adapter_names_match(card.name, adapters[i].name);
    };
    if (!match.identity) {
      match.identity = first(identities, is_free);
      take_device(match);
    }
    if (match.device) continue;
    match.device = first(devices, is_free);
    if (match.device) taken.insert(match.device->index);
  }
  return matches;
}

void recommend(GpuDeviceList& list, const process::ColmapAccelerationStatus& acceleration) {
  auto& devices = list.devices;
  if (devices.empty()) return;
  const auto for_colmap = [&](const TrainerGpuDevice& device) {
    return acceleration.device && device.colmap_compatible &&
           device.colmap_gpu_index == acceleration.device->index;
  };
  // Cards behind the processor are slower.
  const auto fast = std::ranges::find_if(devices, &TrainerGpuDevice::is_processor);
  auto chosen = std::ranges::find_if(devices.begin(), fast, for_colmap);
  if (chosen == fast)
    chosen = std::ranges::find(devices.begin(), fast, process::BrushDeviceKind::kDiscreteGpu,
                               &TrainerGpuDevice::device_kind);
  if (chosen == fast) chosen = devices.begin();
  list.recommended_device_id = chosen->local_device_id;
  for (TrainerGpuDevice& device : list.devices)
    device.recommended = device.local_device_id == list.recommended_device_id;
}

void keep_ids(GpuDeviceList& list, const std::vector<TrainerAdapter>& adapters) {
  for (size_t i = 0; i < adapters.size(); ++i) {
    TrainerGpuDevice& device = list.devices[i];
    device.local_device_id =
        lasting_card_id(local_device_id(adapters[i], {}), device.local_device_id);
    if (device.recommended) list.recommended_device_id = device.local_device_id;
  }
}

struct Detection {
  Path trainer;
  std::chrono::steady_clock::time_point time;
  GpuDeviceList list;
};
std::mutex last_detection_mutex;
std::optional<Detection> last_detection;

}  // namespace

Result<GpuDeviceList> detect_gpu_adapters(const EnginePaths& engines, bool refresh,
                                          const CancelToken& cancel) {
  const auto time = std::chrono::steady_clock::now();
  if (!refresh) {
    std::lock_guard lock(last_detection_mutex);
    if (last_detection && last_detection->trainer == engines.brush &&
        time - last_detection->time <= std::chrono::seconds(600))
      return last_detection->list;
  }
  NvidiaDevices devices;
  std::vector<NvidiaGpuIdentity> identities;
  process::ColmapAccelerationStatus acceleration;
  Result<TrainerAdapterList> listed;
  run_together({[&] { devices = query_nvidia_smi(cancel); },
                [&] { identities = query_nvidia_identities(cancel); },
                [&] {
                  acceleration =
                      colmap_acceleration_status(engines, GpuDetectionMode::kSingleAttempt, cancel);
                },
                [&] { listed = list_trainer_adapters(engines.brush, cancel); }});
  if (!listed) return fail(listed.error());
  TRY(cancel.check());  // the other answers may be missing, and would be remembered so
  const auto& [adapters, refused, all_answered] = *listed;
  auto list = select_gpu(adapters, devices.value_or(std::vector<GpuDeviceInfo>()), identities,
                         acceleration);
  keep_ids(list, adapters);
  list.refused = refused;

  // Without NVIDIA's tool the list is as good as it gets; one that failed is asked again next time.
  const bool complete =
      all_answered &&
      acceleration.detection_state != process::GpuDetectionState::kTemporarilyUnavailable &&
      (devices ? !identities.empty()
               : devices.error() == NvidiaSmiFailure::kNotFound ||
                     devices.error() == NvidiaSmiFailure::kNoGpu);
  std::lock_guard lock(last_detection_mutex);
  if (complete) {
    last_detection = {engines.brush, time, list};
  } else if (last_detection && last_detection->trainer == engines.brush &&
             std::ranges::equal(last_detection->list.devices, list.devices, {},
                                &TrainerGpuDevice::local_device_id,
                                &TrainerGpuDevice::local_device_id)) {
    list = last_detection->list;
    list.refused = refused;
  }
  return list;
}

GpuDeviceList select_gpu(const std::vector<TrainerAdapter>& adapters,
                         const std::vector<GpuDeviceInfo>& devices,
                         const std::vector<NvidiaGpuIdentity>& identities,
                         const process::ColmapAccelerationStatus& acceleration) {
  std::map<std::string, int> of_model;
  for (const TrainerAdapter& adapter : adapters) ++of_model[model_key(adapter.name)];
  const std::vector<Match> matches = match_adapters(adapters, devices, identities);

  GpuDeviceList list;
  for (size_t i = 0; i < adapters.size(); ++i) {
    const TrainerAdapter& adapter = adapters[i];
    const auto& [identity, card, by_pci] = matches[i];
    const bool duplicate = of_model[model_key(adapter.name)] > 1;
    TrainerGpuDevice device{
        .local_device_id =
            local_device_id(adapter, identity && !duplicate ? identity->uuid : std::nullopt),
        .name = adapter.name,
        .vendor = std::string(vendor_name(adapter.vendor_id)),
        .device_kind = adapter.kind,
        .adapter_index = static_cast<uint32_t>(adapter.adapter_index),
        .total_memory_mb = adapter.memory_mib,
        .driver = adapter.driver,
        .selection_confidence = by_pci && card ? SelectionConfidence::kPciIdentity
                                : duplicate    ? SelectionConfidence::kOrdered
                                               : SelectionConfidence::kUniqueModel,
        .duplicate_model = duplicate};
    if (card) {
      if (card->total_memory_mb) device.total_memory_mb = card->total_memory_mb;
      device.driver = card->driver_version;
      device.colmap_compatible =
          acceleration.reason_code != process::AccelerationReasonCode::kColmapCudaUnavailable &&
          meets(*card, acceleration.requirements);
      device.colmap_gpu_index = card->index;
    }
    list.devices.push_back(std::move(device));
  }
  recommend(list, acceleration);
  return list;
}

process::GpuSelection gpu_selection_for_device(const TrainerGpuDevice& device) {
  return {device.local_device_id, device.device_kind, device.selection_confidence};
}

const TrainerGpuDevice* find_selected_gpu(const std::optional<process::GpuSelection>& selection,
                                          const GpuDeviceList& list) {
  const auto found = std::ranges::find_if(list.devices, [&](const TrainerGpuDevice& device) {
    return selection && device.local_device_id == selection->local_device_id &&
           device.device_kind == selection->device_kind;
  });
  return found == list.devices.end() ? nullptr : &*found;
}

TrainingGpuReason training_gpu_reason(const std::optional<process::GpuSelection>& selection,
                                      const GpuDeviceList& cards) {
  if (selection) return TrainingGpuReason::kExplicitUserSelection;
  const auto& devices = cards.devices;
  if (std::ranges::find(devices, "NVIDIA", &TrainerGpuDevice::vendor) == devices.end())
    return TrainingGpuReason::kNoCompatibleNvidiaGpu;
  const auto is_discrete = [](const TrainerGpuDevice& device) {
    return device.device_kind == process::BrushDeviceKind::kDiscreteGpu;
  };
  const auto only = std::ranges::find_if(devices, is_discrete);
  // Another maker's card counts too.
  return std::ranges::count_if(devices, is_discrete) == 1 && only->colmap_compatible
             ? TrainingGpuReason::kSingleNvidiaDiscreteGpu
             : TrainingGpuReason::kAmbiguousMultiGpuTopology;
}

TrainingGpu choose_training_gpu(const std::optional<process::ResolvedHardwarePlan>& resolved) {
  if (!resolved) return {};
  return {resolved->brush_device, resolved->device_name, resolved->brush_total_memory_mb};
}

}  // namespace torvane::engines
