#include "process/hardware.h"

namespace torvane::process {

JSON_RECORD(GpuSelection, required("localDeviceId", &GpuSelection::local_device_id),
            required("deviceKind", &GpuSelection::device_kind),
            required("selectionConfidence", &GpuSelection::selection_confidence));

JSON_RECORD(TrainerGpuDevice, required("localDeviceId", &TrainerGpuDevice::local_device_id),
            required("name", &TrainerGpuDevice::name),
            required("vendor", &TrainerGpuDevice::vendor),
            required("deviceKind", &TrainerGpuDevice::device_kind),
            required("adapterIndex", &TrainerGpuDevice::adapter_index),
            nullable("totalMemoryMb", &TrainerGpuDevice::total_memory_mb),
            nullable("driver", &TrainerGpuDevice::driver),
            required("colmapCompatible", &TrainerGpuDevice::colmap_compatible),
            nullable("colmapGpuIndex", &TrainerGpuDevice::colmap_gpu_index),
            required("recommended", &TrainerGpuDevice::recommended),
            required("selectionConfidence", &TrainerGpuDevice::selection_confidence),
            required("duplicateModel", &TrainerGpuDevice::duplicate_model));

JSON_RECORD(GpuDeviceList, required("devices", &GpuDeviceList::devices),
            nullable("recommendedDeviceId", &GpuDeviceList::recommended_device_id),
            sparse("refused", &GpuDeviceList::refused));

JSON_RECORD(ResolvedHardwarePlan, required("selection", &ResolvedHardwarePlan::selection),
            required("deviceName", &ResolvedHardwarePlan::device_name),
            required("deviceVendor", &ResolvedHardwarePlan::device_vendor),
            required("brushDevice", &ResolvedHardwarePlan::brush_device),
            nullable("brushTotalMemoryMb", &ResolvedHardwarePlan::brush_total_memory_mb),
            required("colmapBackend", &ResolvedHardwarePlan::colmap_backend),
            nullable("colmapGpuIndex", &ResolvedHardwarePlan::colmap_gpu_index),
            required("baBackend", &ResolvedHardwarePlan::ba_backend),
            required("deviceSummary", &ResolvedHardwarePlan::device_summary),
            required("selectionConfidence", &ResolvedHardwarePlan::selection_confidence));

JSON_RECORD(BrushDeviceSnapshot, required("name", &BrushDeviceSnapshot::name),
            nullable("totalMemoryMb", &BrushDeviceSnapshot::total_memory_mb),
            nullable("driverVersion", &BrushDeviceSnapshot::driver_version).by_position());

JSON_RECORD(GpuDeviceInfo, required("index", &GpuDeviceInfo::index),
            required("name", &GpuDeviceInfo::name),
            required("driverVersion", &GpuDeviceInfo::driver_version),
            required("computeCapability", &GpuDeviceInfo::compute_capability),
            optional("totalMemoryMb", &GpuDeviceInfo::total_memory_mb));

JSON_RECORD(AccelerationRequirements,
            required("minimumDriverVersion", &AccelerationRequirements::minimum_driver_version),
            required("minimumComputeCapability",
                     &AccelerationRequirements::minimum_compute_capability));

JSON_RECORD(ColmapAccelerationStatus, required("backend", &ColmapAccelerationStatus::backend),
            required("detectionState", &ColmapAccelerationStatus::detection_state),
            required("reasonCode", &ColmapAccelerationStatus::reason_code),
            required("reason", &ColmapAccelerationStatus::reason),
            nullable("device", &ColmapAccelerationStatus::device),
            required("requirements", &ColmapAccelerationStatus::requirements),
            defaulted("detectedNvidiaDeviceCount",
                      &ColmapAccelerationStatus::detected_nvidia_device_count));

}  // namespace torvane::process
