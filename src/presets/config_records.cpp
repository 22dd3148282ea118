#include "json/record.h"
#include "presets/config.h"

namespace torvane::presets {

JSON_RECORD(SharedConfig, optional("_comment", &SharedConfig::comment),
            required("brushRefineEvery", &SharedConfig::brush_refine_every),
            required("minimumFrames", &SharedConfig::minimum_frames),
            required("minimumRegistrationRatio", &SharedConfig::minimum_registration_ratio),
            required("goodRegistrationRatio", &SharedConfig::good_registration_ratio),
            required("bridgeTriggerRatio", &SharedConfig::bridge_trigger_ratio),
            required("allowTwoViewTracks", &SharedConfig::allow_two_view_tracks));

JSON_RECORD(CasparConfig, optional("_comment", &CasparConfig::comment),
            required("minimumKeypoints", &CasparConfig::minimum_keypoints),
            required("minimumVerifiedMatches", &CasparConfig::minimum_verified_matches));

JSON_RECORD(HighVramConfig, optional("_comment", &HighVramConfig::comment),
            required("standardMinimumMiB", &HighVramConfig::standard_minimum_mib),
            required("largeMinimumMiB", &HighVramConfig::large_minimum_mib));

JSON_RECORD(ManualQualityConfig, optional("_comment", &ManualQualityConfig::comment),
            required("frameRatio", &ManualQualityConfig::frame_ratio),
            required("totalSteps", &ManualQualityConfig::total_steps),
            required("maxResolution", &ManualQualityConfig::max_resolution));

JSON_RECORD(AutomaticQualityConfig, optional("_comment", &AutomaticQualityConfig::comment),
            required("initialFps", &AutomaticQualityConfig::initial_fps),
            required("rescueMaxFps", &AutomaticQualityConfig::rescue_max_fps),
            required("sfmMaxFeatures", &AutomaticQualityConfig::sfm_max_features),
            required("allowTwoViewTracks", &AutomaticQualityConfig::allow_two_view_tracks),
            required("loopDetection", &AutomaticQualityConfig::loop_detection),
            required("initialBrushProfile", &AutomaticQualityConfig::initial_brush_profile));

JSON_RECORD(QualityConfig, optional("_comment", &QualityConfig::comment),
            required("automaticOptimizationOff", &QualityConfig::automatic_optimization_off),
            required("automaticOptimizationOn", &QualityConfig::automatic_optimization_on));

JSON_RECORD(QualitiesConfig, optional("_comment", &QualitiesConfig::comment),
            required("fast", &QualitiesConfig::fast),
            required("balanced", &QualitiesConfig::balanced),
            required("high", &QualitiesConfig::high));

JSON_RECORD(BrushProfileConfig, optional("_comment", &BrushProfileConfig::comment),
            required("workingMaxEdge", &BrushProfileConfig::working_max_edge),
            required("sfmMaxImageSize", &BrushProfileConfig::sfm_max_image_size),
            required("maxResolution", &BrushProfileConfig::max_resolution),
            required("totalSteps", &BrushProfileConfig::total_steps),
            optional("maxSplats", &BrushProfileConfig::max_splats),
            optional("densification", &BrushProfileConfig::densification),
            optional("oomFallback", &BrushProfileConfig::oom_fallback));

JSON_RECORD(BrushProfilesConfig, optional("_comment", &BrushProfilesConfig::comment),
            required("legacy", &BrushProfilesConfig::legacy),
            required("fast", &BrushProfilesConfig::fast),
            required("balanced", &BrushProfilesConfig::balanced),
            required("highLow", &BrushProfilesConfig::high_low),
            required("highStandard", &BrushProfilesConfig::high_standard),
            required("highLarge", &BrushProfilesConfig::high_large),
            required("highEmergency", &BrushProfilesConfig::high_emergency));

JSON_RECORD(PanoramaBrushRecipe, required("totalSteps", &PanoramaBrushRecipe::total_steps),
            required("maxSplats", &PanoramaBrushRecipe::max_splats),
            required("maxSplatsWithoutOptimization",
                     &PanoramaBrushRecipe::max_splats_without_optimization),
            required("refineEvery", &PanoramaBrushRecipe::refine_every),
            optional("densification", &PanoramaBrushRecipe::densification));

JSON_RECORD(PanoramaTrainingConfig,
            required("recipeVersion", &PanoramaTrainingConfig::recipe_version),
            required("fast", &PanoramaTrainingConfig::fast),
            required("balanced", &PanoramaTrainingConfig::balanced),
            required("high", &PanoramaTrainingConfig::high));

JSON_RECORD(PipelineOptimizationConfig, optional("_comment", &PipelineOptimizationConfig::comment),
            required("schemaVersion", &PipelineOptimizationConfig::schema_version),
            required("shared", &PipelineOptimizationConfig::shared),
            required("caspar", &PipelineOptimizationConfig::caspar),
            required("highVram", &PipelineOptimizationConfig::high_vram),
            required("qualities", &PipelineOptimizationConfig::qualities),
            required("brushProfiles", &PipelineOptimizationConfig::brush_profiles),
            required("panoramaTraining", &PipelineOptimizationConfig::panorama_training));

const QualityConfig& QualitiesConfig::operator[](Quality tier) const {
  constexpr QualityConfig QualitiesConfig::*kTiers[] = {
      &QualitiesConfig::fast, &QualitiesConfig::balanced, &QualitiesConfig::high};
  return this->*kTiers[static_cast<size_t>(tier)];
}

const BrushProfileConfig& BrushProfilesConfig::operator[](BrushTrainingProfile profile) const {
  using All = BrushProfilesConfig;
  constexpr BrushProfileConfig All::*kProfiles[] = {
      &All::legacy,        &All::fast,       &All::balanced,      &All::high_low,
      &All::high_standard, &All::high_large, &All::high_emergency};
  return this->*kProfiles[static_cast<size_t>(profile)];
}

const PanoramaBrushRecipe& PanoramaTrainingConfig::operator[](Quality tier) const {
  using All = PanoramaTrainingConfig;
  constexpr PanoramaBrushRecipe All::*kTiers[] = {&All::fast, &All::balanced, &All::high};
  return this->*kTiers[static_cast<size_t>(tier)];
}

}  // namespace torvane::presets
