#include "pipeline/reshoot/frozen_source.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(FrozenReshootSourceBatch, required("id", &FrozenReshootSourceBatch::id),
            required("identity", &FrozenReshootSourceBatch::identity),
            required("names", &FrozenReshootSourceBatch::names),
            required("projection", &FrozenReshootSourceBatch::projection),
            defaulted("cameraIds", &FrozenReshootSourceBatch::camera_ids),
            defaulted("panoramaRecords", &FrozenReshootSourceBatch::panorama_records),
            defaulted("video", &FrozenReshootSourceBatch::video),
            optional("ordinaryImagePreparationVersion",
                     &FrozenReshootSourceBatch::ordinary_image_preparation_version),
            sparse("trueColours", &FrozenReshootSourceBatch::true_colours));

JSON_RECORD(FrozenReshootSourceContext,
            required("sourceIdentity", &FrozenReshootSourceContext::source_identity),
            required("names", &FrozenReshootSourceContext::names),
            required("panoramaRecords", &FrozenReshootSourceContext::panorama_records),
            required("sourceBatches", &FrozenReshootSourceContext::source_batches),
            required("reshootEligible", &FrozenReshootSourceContext::reshoot_eligible),
            required("generationPolicy", &FrozenReshootSourceContext::generation_policy),
            required("configuration", &FrozenReshootSourceContext::configuration).object(),
            required("gps", &FrozenReshootSourceContext::gps),
            required("transform", &FrozenReshootSourceContext::transform));

std::unexpected<Error> snapshot_mapping_error() {
  return fail("Reshoot snapshot source mapping is inconsistent");
}

}  // namespace torvane::pipeline
