#include "pipeline/state/state_file.h"

#include "base/failure_name.h"
#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(PipelineStateFile, optional("gpuSelection", &PipelineStateFile::gpu_selection),
            optional("resolvedHardware", &PipelineStateFile::resolved_hardware),
            optional("ordinaryImagePreparationVersion",
                     &PipelineStateFile::ordinary_image_preparation_version),
            optional("cameraGroupingPolicyVersion",
                     &PipelineStateFile::camera_grouping_policy_version),
            optional("baPolicyVersion", &PipelineStateFile::ba_policy_version),
            optional("creation", &PipelineStateFile::creation),
            optional("validatedOutput", &PipelineStateFile::validated_output),
            defaulted("artifactManifests", &PipelineStateFile::artifact_manifests),
            optional("inputs", &PipelineStateFile::inputs),
            optional("generationPolicy", &PipelineStateFile::generation_policy),
            sparse("retryCachePending", &PipelineStateFile::retry_cache_pending),
            optional("databaseRecoveryPending", &PipelineStateFile::database_recovery_pending),
            optional("actualTransparency", &PipelineStateFile::actual_transparency),
            optional("gps", &PipelineStateFile::gps),
            defaulted("imageMatchingStrategy", &PipelineStateFile::image_matching_strategy),
            optional("temporaryPngFocal", &PipelineStateFile::temporary_png_focal),
            defaulted("videoProjection", &PipelineStateFile::video_projection),
            optional("panorama", &PipelineStateFile::panorama),
            nullable("configuration", &PipelineStateFile::configuration).object(),
            required("stage", &PipelineStateFile::stage),
            required("preset", &PipelineStateFile::preset),
            nullable("video", &PipelineStateFile::video),
            defaulted("inputType", &PipelineStateFile::input_type),
            nullable("imageSequence", &PipelineStateFile::image_sequence),
            nullable("frames", &PipelineStateFile::frames),
            defaulted("plannerEnabled", &PipelineStateFile::planner_enabled),
            optional("resolutionPolicyVersion", &PipelineStateFile::resolution_policy_version),
            optional("resolutionPlan", &PipelineStateFile::resolution_plan),
            defaulted("bridgeBackfill", &PipelineStateFile::bridge_backfill),
            defaulted("brushTraining", &PipelineStateFile::brush_training),
            required("featuresComplete", &PipelineStateFile::features_complete),
            required("matchingComplete", &PipelineStateFile::matching_complete),
            required("reconstructionComplete", &PipelineStateFile::reconstruction_complete),
            required("brushComplete", &PipelineStateFile::brush_complete),
            nullable("reshoot", &PipelineStateFile::reshoot));

Result<> check_versions(const PipelineStateFile& state) {
  const auto unsupported = [](const char* what) {
    return fail(FailureName::kOtherVersion, fmt::format("Unsupported {}", what));
  };
  if (state.ordinary_image_preparation_version.value_or(1) != 1)
    return unsupported("saved ordinary image preparation version");
  const uint32_t grouping = state.camera_grouping_policy_version.value_or(1);
  if (grouping != 1 && grouping != 2) return unsupported("saved camera grouping policy version");
  if (state.ba_policy_version.value_or(1) != 1)
    return unsupported("saved bundle-adjustment policy");
  if (state.generation_policy && !presets::validate_generation_policy(*state.generation_policy))
    return unsupported("saved generation policy");
  const auto& training = state.brush_training.execution_options;
  if (training && training->version != 1) return unsupported("saved Brush execution options");
  const ReshootRecipe* recipe = reshoot_recipe(state);
  if (recipe && !is_supported(*recipe)) return unsupported("reshoot recipe");
  return {};
}

std::unexpected<Error> incomplete_history_error() {
  return fail(FailureName::kIncompleteHistory,
              "旧任务的历史参数或初始化数据不完整，无法安全继续。原项目和已有结果保持不变。");
}

}  // namespace torvane::pipeline
