// Which graphics cards there are to train on, and which one a run takes.
//
// The trainer counts its adapters by kind, NVIDIA's tools and COLMAP count by CUDA's numbers. Here
// the two lists are brought together.
#pragma once

#include "engines/engine_paths.h"
#include "engines/graphics_cards/nvidia_devices.h"
#include "engines/graphics_cards/trainer_adapters.h"

namespace torvane::engines {

// Asks the trainer, the NVIDIA driver and COLMAP. Without `refresh` an answer of the last ten
// minutes is good enough. The list holds at least one device. While NVIDIA's driver gives no
// answer, the same cards are described as they were when it did.
Result<process::GpuDeviceList> detect_gpu_adapters(const EnginePaths& engines, bool refresh,
                                                   const CancelToken& cancel);

// No card of the NVIDIA lists belongs to two adapters.
process::GpuDeviceList select_gpu(const std::vector<TrainerAdapter>& adapters,
                                  const std::vector<process::GpuDeviceInfo>& devices,
                                  const std::vector<NvidiaGpuIdentity>& identities,
                                  const process::ColmapAccelerationStatus& acceleration);

process::GpuSelection gpu_selection_for_device(const process::TrainerGpuDevice& device);
// The device that was selected, by its id and kind; null when there is none such now.
const process::TrainerGpuDevice* find_selected_gpu(
    const std::optional<process::GpuSelection>& selection, const process::GpuDeviceList& list);

enum class TrainingGpuReason {
  kExplicitUserSelection,
  kSingleNvidiaDiscreteGpu,
  kAmbiguousMultiGpuTopology,
  kNoCompatibleNvidiaGpu,
};
ENUM_NAMES(TrainingGpuReason, "explicit_user_selection", "single_nvidia_discrete_gpu",
           "ambiguous_multi_gpu_topology", "no_compatible_nvidia_gpu");
// What the choice of a run's card went by, for whoever reads the log.
TrainingGpuReason training_gpu_reason(const std::optional<process::GpuSelection>& selection,
                                      const process::GpuDeviceList& cards);

// The card that a run has resolved, for the trainer. Without one the trainer chooses.
struct TrainingGpu {
  std::optional<std::string> brush_device;  // what the trainer is told
  std::optional<std::string> name;
  std::optional<uint64_t> total_memory_mb;
};
TrainingGpu choose_training_gpu(const std::optional<process::ResolvedHardwarePlan>& resolved);

}  // namespace torvane::engines
