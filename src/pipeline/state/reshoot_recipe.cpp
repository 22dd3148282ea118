#include "pipeline/state/reshoot_recipe.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(ReshootOptions, kRefuseUnknown, required("condition", &ReshootOptions::condition),
            optional("cameraRelation", &ReshootOptions::camera_relation),
            required("allowFallback", &ReshootOptions::allow_fallback),
            required("sourceIdentity", &ReshootOptions::source_identity),
            required("inputIdentity", &ReshootOptions::input_identity),
            required("projection", &ReshootOptions::projection),
            defaulted("imageMatchingStrategy", &ReshootOptions::image_matching_strategy));

JSON_RECORD(ReshootPlan, required("reconstruction", &ReshootPlan::reconstruction),
            required("training", &ReshootPlan::training));

JSON_RECORD(ReshootRecipe, required("version", &ReshootRecipe::version),
            nullable("normalParametersVersion", &ReshootRecipe::normal_parameters_version),
            nullable("cameraAssignment", &ReshootRecipe::camera_assignment),
            required("options", &ReshootRecipe::options),
            required("initial", &ReshootRecipe::initial),
            required("actual", &ReshootRecipe::actual),
            required("batchId", &ReshootRecipe::batch_id),
            defaulted("reconstructionFallbacks", &ReshootRecipe::reconstruction_fallbacks),
            defaulted("trainingFallbacks", &ReshootRecipe::training_fallbacks),
            defaulted("expandedMatching", &ReshootRecipe::expanded_matching),
            defaulted("sourceNames", &ReshootRecipe::source_names),
            defaulted("newNames", &ReshootRecipe::new_names),
            nullable("warmParameters", &ReshootRecipe::warm_parameters),
            nullable("initSha256", &ReshootRecipe::init_sha256),
            nullable("initGeoreference", &ReshootRecipe::init_georeference),
            nullable("storedInputIdentity", &ReshootRecipe::stored_input_identity),
            defaulted("panoramaFrames", &ReshootRecipe::panorama_frames));

bool is_supported(const ReshootRecipe& recipe) {
  const auto& camera = recipe.camera_assignment;
  return recipe.version == 2 && recipe.normal_parameters_version.value_or(1) == 1 &&
         (!camera || camera->version == 1);
}

}  // namespace torvane::pipeline
