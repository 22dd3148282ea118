#include "activity/runtime_snapshot.h"

#include "json/record.h"

namespace torvane::activity {

JSON_RECORD(TrainingRuntime, nullable("iteration", &TrainingRuntime::iteration),
            nullable("total", &TrainingRuntime::total),
            required("startIter", &TrainingRuntime::start_iter),
            required("lod", &TrainingRuntime::lod),
            nullable("stepsPerSecond", &TrainingRuntime::steps_per_second),
            nullable("remainingSeconds", &TrainingRuntime::remaining_seconds),
            nullable("splatCount", &TrainingRuntime::splat_count),
            nullable("psnr", &TrainingRuntime::psnr), nullable("ssim", &TrainingRuntime::ssim));

JSON_RECORD(RuntimeSnapshot, required("processId", &RuntimeSnapshot::process_id),
            required("phase", &RuntimeSnapshot::phase),
            required("updatedAt", &RuntimeSnapshot::updated_at),
            required("lastOutputAgeMs", &RuntimeSnapshot::last_output_age_ms),
            nullable("training", &RuntimeSnapshot::training),
            nullable("device", &RuntimeSnapshot::device),
            nullable("backend", &RuntimeSnapshot::backend),
            required("config", &RuntimeSnapshot::config),
            nullable("resources", &RuntimeSnapshot::resources));

}  // namespace torvane::activity
