#include "pipeline/reshoot/base_project/new_project.h"

#include "json/json.h"
#include "media/working_images.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "project/project_model.h"

namespace torvane::pipeline {
namespace {

// From what the user says of the finished model follows how much of it is used again.
ReshootPlan choose_plan(ModelCondition condition, bool warm_available) {
  const bool is_misplaced = condition == ModelCondition::kGeometry;
  const bool is_good = condition == ModelCondition::kGood;
  return {
      .reconstruction = is_misplaced ? ReconstructionMode::kFull : ReconstructionMode::kIncremental,
      .training = is_good && warm_available ? TrainingMode::kWarm : TrainingMode::kCold};
}

}  // namespace

void describe_reshoot(const ConfirmedReshoot& confirmed, const GenerationInputs& inputs,
                      NewProject& project) {
  const auto& [source, inspection] = confirmed;
  const uint64_t masks = std::ranges::count_if(source.names, [&](const std::string& name) {
    return platform::is_file(media::mask_path(source.masks, name));
  });
  project.name = source.metadata.name + "_补拍";
  project.reshoot = project::ReshootProvenance{
      .base_project_id = source.paths.id,
      .base_project_path = source.paths.root,
      .source_final_ply = project::project_final_ply_path(source.paths.root, source.metadata),
      .reshoot_source_path = primary_input_path(inputs),
      .camera_id = inspection.camera_id,
      .camera_model = inspection.camera_model,
      .width = inspection.width,
      .height = inspection.height,
      .has_alpha = masks > 0,
      .mask_count = masks,
      .source_image_count = inspection.source_image_count};
}

Result<ReshootState> first_reshoot_state(const ConfirmedReshoot& confirmed, ReshootOptions options,
                                         const GenerationInputs& inputs, const Uuid& project_id) {
  const ReshootPlan plan = choose_plan(options.condition, confirmed.inspection.warm_available);
  ReshootRecipe recipe{.normal_parameters_version = 1,
                       .options = std::move(options),
                       .initial = plan,
                       .actual = plan,
                       .batch_id = project_id.text()};
  std::erase(recipe.batch_id, '-');
  recipe.stored_input_identity =
      TRY(combined_input_identity(std::get<CaptureInputs>(inputs.value)));
  return ReshootState{.recipe = std::move(recipe)};
}

Result<std::string> combined_input_identity(const CaptureInputs& captures) {
  std::vector<std::string> identities;
  for (const CaptureInput& capture : captures.items)
    identities.push_back(capture.identity.value_or(""));
  return json::compact_text(identities);
}

}  // namespace torvane::pipeline
