#include "pipeline/reshoot/connection_proof.h"

#include "reconstruction/colmap/test_model.h"

namespace torvane::pipeline {
namespace {

using testing::HasSubstr;

PipelineStateFile reshoot_state() {
  PipelineStateFile state;
  state.reshoot.emplace().recipe.emplace();
  ReshootRecipe& recipe = *state.reshoot->recipe;
  recipe.source_names = {"b.jpg", "a.jpg"};
  recipe.new_names = {"reshoot_b1_0000000000.jpg"};
  recipe.actual = {.reconstruction = ReconstructionMode::kIncremental,
                   .training = TrainingMode::kCold};
  recipe.options.source_identity = "s";
  recipe.options.input_identity = "i";
  recipe.batch_id = "b1";
  return state;
}

TEST(ConnectionProof, KnowsTheHistoryByItsContent) {
  PipelineStateFile state = reshoot_state();
  EXPECT_EQ(check_reshoot_history(state)->identity,
            "444681ee1736583fb7cd1d2bb71fb139fd677f8f488143f3a71c77756272c11a");
  for (const char* name : {"a.jpg", "../a", "a:b", "a\\b", ""}) {
    PipelineStateFile damaged = state;
    damaged.reshoot->recipe->new_names.push_back(name);
    EXPECT_FALSE(check_reshoot_history(damaged)) << name;
  }
}

TEST(ConnectionProof, WantsFramesOfBoth) {
  const platform::TemporaryFolder temporary;
  const auto prove = [&](const std::vector<std::string>& registered) {
    reconstruction::ColmapSparseModel model = reconstruction::small_scene();
    const reconstruction::ColmapImage image = model.images.front();
    model.images.clear();
    for (const std::string& name : registered) {
      model.images.push_back(image);
      model.images.back().name = name;
      model.images.back().image_id = model.images.size();
    }
    EXPECT_TRUE(reconstruction::write_colmap_model_binary(model, temporary.path() / "model"));
    return verify_reshoot_connection(reshoot_state(), temporary.path() / "model", {});
  };
  const auto proof = prove({"a.jpg", "reshoot_b1_0000000000.jpg", "else.jpg"});
  ASSERT_TRUE(proof && *proof);
  EXPECT_EQ((*proof)->old_registered, 1u);
  EXPECT_EQ((*proof)->new_registered, 1u);
  EXPECT_THAT(prove({"a.jpg", "b.jpg"}).error().text(), HasSubstr("补拍画面没有成功加入原项目"));
  EXPECT_THAT(prove({"reshoot_b1_0000000000.jpg"}).error().text(),
              HasSubstr("补拍素材未能与原场景建立联系"));
  // Nothing was added to a project.
  EXPECT_EQ(*verify_reshoot_connection({}, "nowhere", {}), std::nullopt);
}

}  // namespace
}  // namespace torvane::pipeline
