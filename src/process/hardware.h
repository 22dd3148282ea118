// The graphics cards of this machine as documents and events know them: which one the user chose,
// which one a run used, and whether COLMAP may use one.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "json/record.h"

namespace torvane::process {

enum class BrushDeviceKind { kDiscreteGpu, kIntegratedGpu };
ENUM_NAMES(BrushDeviceKind, "discreteGpu", "integratedGpu");

// How the trainer's adapter was found among the cards that nvidia-smi lists.
enum class SelectionConfidence {
  kPciIdentity,
  kUniqueModel,  // by a model name that occurs once
  kOrdered,      // several cards of one model, told apart by their order
};
ENUM_NAMES(SelectionConfidence, "pciIdentity", "uniqueModel", "ordered");

enum class ColmapBackend { kCpu, kGpu };
ENUM_NAMES(ColmapBackend, "cpu", "gpu");

enum class BaBackendEligibility { kCeres, kCasparEligible };
ENUM_NAMES(BaBackendEligibility, "ceres", "casparEligible");

enum class GpuVendorClass { kNvidia, kAmd, kIntel, kApple, kOther, kUnknown };
ENUM_NAMES(GpuVendorClass, "nvidia", "amd", "intel", "apple", "other", "unknown");

struct GpuSelection {
  std::string local_device_id;  // of a TrainerGpuDevice
  BrushDeviceKind device_kind = BrushDeviceKind::kDiscreteGpu;
  SelectionConfidence selection_confidence = SelectionConfidence::kPciIdentity;

  bool operator==(const GpuSelection&) const = default;
  static const json::Type& json();
};

// An adapter that the trainer can use.
struct TrainerGpuDevice {
  std::string local_device_id;  // the same as long as the card stays in its slot
  std::string name;
  std::string vendor;  // "NVIDIA", "AMD", "Intel", "Apple" or "Other"
  BrushDeviceKind device_kind = BrushDeviceKind::kDiscreteGpu;
  uint32_t adapter_index = 0;  // by which the trainer knows it among those of its kind
  std::optional<uint64_t> total_memory_mb;
  std::optional<std::string> driver;
  bool colmap_compatible = false;
  std::optional<uint32_t> colmap_gpu_index;  // CUDA's number of the card
  bool recommended = false;
  SelectionConfidence selection_confidence = SelectionConfidence::kOrdered;
  bool duplicate_model = false;

  // The trainer lists it after the cards that are faster.
  bool is_processor() const { return driver == "cpu"; }
  static const json::Type& json();
};

struct GpuDeviceList {
  std::vector<TrainerGpuDevice> devices;
  std::optional<std::string> recommended_device_id;
  std::vector<std::string> refused;  // a sentence for each card that can't be used, with the reason
  static const json::Type& json();
};

// What a run really used.
struct ResolvedHardwarePlan {
  GpuSelection selection;
  std::string device_name;
  std::string device_vendor;
  std::string brush_device;  // as the trainer is told
  std::optional<uint64_t> brush_total_memory_mb;
  ColmapBackend colmap_backend = ColmapBackend::kCpu;
  std::optional<uint32_t> colmap_gpu_index;
  BaBackendEligibility ba_backend = BaBackendEligibility::kCeres;
  std::string device_summary;  // one line for people
  SelectionConfidence selection_confidence = SelectionConfidence::kPciIdentity;

  bool operator==(const ResolvedHardwarePlan&) const = default;
  static const json::Type& json();
};

// The card that the trainer said it works on.
struct BrushDeviceSnapshot {
  std::string name;
  std::optional<uint64_t> total_memory_mb;
  std::optional<std::string> driver_version;

  bool operator==(const BrushDeviceSnapshot&) const = default;
  static const json::Type& json();
};

// A card as nvidia-smi describes it.
struct GpuDeviceInfo {
  uint32_t index = 0;  // CUDA's number of the card
  std::string name;
  std::string driver_version;
  std::string compute_capability;
  std::optional<uint64_t> total_memory_mb;

  bool operator==(const GpuDeviceInfo&) const = default;
  static const json::Type& json();
};

// What the installed COLMAP needs of a card at the least, as "major.minor".
struct AccelerationRequirements {
  std::string minimum_driver_version;
  std::string minimum_compute_capability;

  bool operator==(const AccelerationRequirements&) const = default;
  static const json::Type& json();
};

enum class GpuDetectionState { kReady, kTemporarilyUnavailable, kUnavailable };
ENUM_NAMES(GpuDetectionState, "ready", "temporarilyUnavailable", "unavailable");

enum class AccelerationReasonCode {
  kGpuReady,
  kMacOsCpuOnly,  // only in documents from another system
  kColmapUnavailable,
  kColmapCudaUnavailable,
  kRequirementsUnavailable,
  kNvidiaSmiNotFound,
  kProbeFailed,
  kProbeTimeout,
  kNoNvidiaGpu,
  kDriverVersionUnknown,
  kDriverTooOld,
  kComputeCapabilityUnknown,
  kComputeCapabilityTooLow,
};
ENUM_NAMES(AccelerationReasonCode, "gpuReady", "macOsCpuOnly", "colmapUnavailable",
           "colmapCudaUnavailable", "requirementsUnavailable", "nvidiaSmiNotFound", "probeFailed",
           "probeTimeout", "noNvidiaGpu", "driverVersionUnknown", "driverTooOld",
           "computeCapabilityUnknown", "computeCapabilityTooLow");

// Whether COLMAP may use a card, and the reason as a person reads it.
struct ColmapAccelerationStatus {
  ColmapBackend backend = ColmapBackend::kCpu;
  GpuDetectionState detection_state = GpuDetectionState::kUnavailable;
  AccelerationReasonCode reason_code = AccelerationReasonCode::kNoNvidiaGpu;
  std::string reason;
  std::optional<GpuDeviceInfo> device;
  AccelerationRequirements requirements;
  uint64_t detected_nvidia_device_count = 0;  // only with backend kGpu

  bool operator==(const ColmapAccelerationStatus&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::process
