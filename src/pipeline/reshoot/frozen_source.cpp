#include "pipeline/reshoot/frozen_source.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(FrozenBaseCapture, required("id", &FrozenBaseCapture::id),
            required("identity", &FrozenBaseCapture::identity),
            required("names", &FrozenBaseCapture::names),
            required("projection", &FrozenBaseCapture::projection),
            defaulted("cameraIds", &FrozenBaseCapture::camera_ids),
            defaulted("panoramaRecords", &FrozenBaseCapture::panorama_records),
            defaulted("video", &FrozenBaseCapture::video),
            optional("ordinaryImagePreparationVersion",
                     &FrozenBaseCapture::ordinary_image_preparation_version),
            sparse("trueColours", &FrozenBaseCapture::true_colours));

JSON_RECORD(FrozenBaseContext, required("sourceIdentity", &FrozenBaseContext::source_identity),
            required("names", &FrozenBaseContext::names),
            required("panoramaRecords", &FrozenBaseContext::panorama_records),
            required("sourceBatches", &FrozenBaseContext::source_batches),
            required("reshootEligible", &FrozenBaseContext::reshoot_eligible),
            required("generationPolicy", &FrozenBaseContext::generation_policy),
            required("configuration", &FrozenBaseContext::configuration).object(),
            required("gps", &FrozenBaseContext::gps),
            required("transform", &FrozenBaseContext::transform));

std::unexpected<Error> snapshot_mapping_error() {
  return fail("Reshoot snapshot source mapping is inconsistent");
}

}  // namespace torvane::pipeline
