#include "engines/brush/execution.h"

#include "json/record.h"

namespace torvane::engines {

JSON_RECORD(BrushExecutionOptions, required("version", &BrushExecutionOptions::version),
            required("alpha", &BrushExecutionOptions::alpha));

JSON_RECORD(WarmStartParameters, required("growthStart", &WarmStartParameters::growth_start),
            required("shDegree", &WarmStartParameters::sh_degree),
            required("lrMean", &WarmStartParameters::lr_mean),
            required("lrMeanEnd", &WarmStartParameters::lr_mean_end),
            required("lrCoeffsDc", &WarmStartParameters::lr_coeffs_dc),
            required("lrOpac", &WarmStartParameters::lr_opac),
            required("lrScale", &WarmStartParameters::lr_scale),
            required("lrRotation", &WarmStartParameters::lr_rotation),
            required("meanNoiseWeight", &WarmStartParameters::mean_noise_weight));

JSON_RECORD(BrushExecutionSnapshot, nullable("operation", &BrushExecutionSnapshot::operation),
            required("processId", &BrushExecutionSnapshot::process_id),
            required("startedAt", &BrushExecutionSnapshot::started_at),
            nullable("endedAt", &BrushExecutionSnapshot::ended_at),
            nullable("exitCode", &BrushExecutionSnapshot::exit_code),
            nullable("backend", &BrushExecutionSnapshot::backend),
            nullable("device", &BrushExecutionSnapshot::device),
            required("config", &BrushExecutionSnapshot::config),
            nullable("configuration", &BrushExecutionSnapshot::configuration),
            sparse("deviceAmbiguous", &BrushExecutionSnapshot::device_ambiguous));

JSON_RECORD(BrushTrainingCheckpoint,
            optional("executionOptions", &BrushTrainingCheckpoint::execution_options),
            optional("legacyDatasetIdentity", &BrushTrainingCheckpoint::legacy_dataset_identity),
            optional("legacyInitializationSha256",
                     &BrushTrainingCheckpoint::legacy_initialization_sha256),
            optional("datasetIdentity", &BrushTrainingCheckpoint::dataset_identity),
            optional("fineSplatBudget", &BrushTrainingCheckpoint::fine_splat_budget),
            optional("initialResolved", &BrushTrainingCheckpoint::initial_resolved),
            optional("resolved", &BrushTrainingCheckpoint::resolved),
            defaulted("oomRetryUsed", &BrushTrainingCheckpoint::oom_retry_used),
            defaulted("oomRetryStarted", &BrushTrainingCheckpoint::oom_retry_started),
            optional("oomRetrySourceCount", &BrushTrainingCheckpoint::oom_retry_source_count),
            optional("splatsInMemory", &BrushTrainingCheckpoint::splats_in_memory));

}  // namespace torvane::engines
