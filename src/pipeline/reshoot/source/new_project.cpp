#include "pipeline/reshoot/source/new_project.h"

#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "project/project_model.h"

namespace torvane::pipeline {
namespace {

// From what the user says of the finished model follows whether its cameras are used again. Its
// splats never are: with them training takes twice as long, and the model gets no better.
ReshootPlan choose_plan(ModelCondition condition) {
  const bool is_misplaced = condition == ModelCondition::kGeometry;
  return {
      .reconstruction = is_misplaced ? ReconstructionMode::kFull : ReconstructionMode::kIncremental,
      .training = TrainingMode::kCold};
}

}  // namespace

void describe_reshoot(const ConfirmedReshoot& confirmed, const GenerationInputs& inputs,
                      NewProject& project) {
  const auto& [source, inspection] = confirmed;
  project.name = source.metadata.name + "_补拍";
  project.reshoot = project::ReshootProvenance{
      .source_project_id = source.paths.id,
      .source_project_path = source.paths.root,
      .source_final_ply = project::project_final_ply_path(source.paths.root, source.metadata),
      .reshoot_source_path = primary_input_path(inputs),
      .camera_id = inspection.camera_id,
      .camera_model = inspection.camera_model,
      .width = inspection.width,
      .height = inspection.height,
      .source_image_count = inspection.source_image_count};
}

Result<ReshootState> first_reshoot_state(ReshootOptions options, const GenerationInputs& inputs,
                                         const Uuid& project_id) {
  const ReshootPlan plan = choose_plan(options.condition);
  ReshootRecipe recipe{.normal_parameters_version = 1,
                       .options = std::move(options),
                       .initial = plan,
                       .actual = plan,
                       .batch_id = project_id.text()};
  std::erase(recipe.batch_id, '-');
  recipe.stored_input_identity =
      TRY(combined_input_identity(std::get<MaterialInputs>(inputs.value)));
  return ReshootState{.recipe = std::move(recipe)};
}

Result<std::string> combined_input_identity(const MaterialInputs& captures) {
  std::vector<std::string> identities;
  for (const MaterialInput& capture : captures.items)
    identities.push_back(capture.identity.value_or(""));
  return json::compact_text(identities);
}

}  // namespace torvane::pipeline
