#include "pipeline/training/initialization_receipt.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(InitializationBinding, nullable("source_sha256", &InitializationBinding::source_sha256),
            nullable("coordinate_frame_id", &InitializationBinding::coordinate_frame_id),
            nullable("transform", &InitializationBinding::transform),
            nullable("dataset_identity", &InitializationBinding::dataset_identity));

JSON_RECORD(InitializationReceipt, required("version", &InitializationReceipt::version),
            required("binding", &InitializationReceipt::binding),
            required("owned", &InitializationReceipt::owned));

}  // namespace torvane::pipeline
