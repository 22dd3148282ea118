#include "pipeline/training/initialization.h"

#include "pipeline/training/initialization_receipt.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::GaussianIdentity;
using reconstruction::TestModel;

class Initialization : public reconstruction::SplatTest {
 protected:
  Initialization() { EXPECT_TRUE(platform::create_folders(dataset)); }

  // A model of so many splats.
  GaussianIdentity add(const std::string& name, int splats) {
    TestModel model;
    while (splats-- > 0) model.add({});
    return reconstruction::compute_gaussian_identity(write("data/" + name, model.text()))->identity;
  }
  static std::string said(const auto& result) { return result ? "" : result.error().detail(); }
  std::string before_start(const std::optional<TrustedInitialization>& trusted) {
    return said(verify_initialization_before_start(folder, dataset, trusted, {}));
  }
  auto owned(const std::optional<TrustedInitialization>& trusted,
             const std::vector<GaussianIdentity>& ours) {
    return check_training_initialization_ownership(folder, dataset, trusted, ours, {});
  }

  const Path dataset = folder / "data";
  const std::string warm = "init.warm-5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f.ply";
  const std::string contract = "Brush initialization contract: ";
};

TEST_F(Initialization, IsTheExpectedModelOrNone) {
  EXPECT_EQ(before_start({}), "");
  EXPECT_TRUE(owned({}, {})->empty());

  const GaussianIdentity first = add("init.ply", 1);
  const TrustedInitialization trusted{first, "frame"};
  const std::string unexpected = contract + "visible initialization does not match the saved route";
  EXPECT_EQ(before_start({}), unexpected);
  EXPECT_EQ(before_start(trusted), "");
  EXPECT_EQ(owned({}, {first})->size(), 1U);
  EXPECT_TRUE(owned(trusted, {})->empty());
  EXPECT_EQ(said(owned({}, {})), contract + "initialization file ownership is unproven");

  const GaussianIdentity second = add(warm, 2);
  EXPECT_EQ(before_start(trusted), unexpected);
  EXPECT_EQ(owned(trusted, {second})->front().path, dataset / warm);
  add("init.ply", 2);
  EXPECT_EQ(said(owned(trusted, {second})),
            contract + "trusted initialization is missing or changed");

  for (const auto& spoil : std::initializer_list<void (*)(TrustedInitialization&)>{
           [](auto& t) { t.identity.sh_degree = 4; }, [](auto& t) { t.identity.splat_count = 0; },
           [](auto& t) { t.identity.sha256.pop_back(); },
           [](auto& t) { t.coordinate_frame_id = " "; }}) {
    TrustedInitialization incomplete = trusted;
    spoil(incomplete);
    EXPECT_EQ(before_start(incomplete), contract + "initialization identity is incomplete");
  }
}

TEST_F(Initialization, OtherFilesAreRefused) {
  add("sparse.ply", 1);
  EXPECT_EQ(before_start({}), "unrecognized PLY in training dataset");
  ASSERT_TRUE(platform::remove_file(dataset / "sparse.ply"));
  std::filesystem::create_symlink("elsewhere", dataset / "init.ply");
  EXPECT_EQ(before_start({}), "redirected entry in training dataset");
}

TEST_F(Initialization, LiesInTheProject) {
  std::filesystem::create_directory_symlink(dataset, folder / "link");
  const auto passes = [&](const Path& project, const Path& path) {
    return resolve_initialization_path(project, path).has_value();
  };
  EXPECT_TRUE(passes(folder, folder));
  EXPECT_TRUE(passes(folder, dataset / "not there/init.ply"));
  EXPECT_FALSE(passes(folder, dataset / "../init.ply"));
  EXPECT_FALSE(passes(folder, "/elsewhere/init.ply"));
  EXPECT_FALSE(passes("data", "data/init.ply"));
  EXPECT_FALSE(passes(folder, folder / "link/init.ply"));
  std::filesystem::create_directory_symlink(dataset, folder / "work");
  EXPECT_TRUE(passes(folder, folder / "work/init.ply"));
  EXPECT_FALSE(passes(folder / "link", folder / "link/init.ply"));
}

TEST_F(Initialization, IsRememberedWithWhatItWasMadeFor) {
  PipelineStateFile state;
  state.brush_training.legacy_dataset_identity = "older";
  state.brush_training.dataset_identity = "set";
  state.gps = GpsCheckpoint{.status = "complete", .transform = reconstruction::Similarity()};
  const project::ProjectPaths paths = project::build_project_paths({}, folder);
  ASSERT_TRUE(save_training_initialization(paths, state, dataset, {{"a", 1, 0}}));
  const auto receipt = json::read<InitializationReceipt>(
      *platform::read_file(dataset / ".kestrano-initialization.json"));
  EXPECT_EQ(receipt->binding, *expected_initialization_binding(state));
  EXPECT_EQ(receipt->binding.dataset_identity, "set");
  EXPECT_EQ(receipt->binding.transform->at("/scale")->number(), 1);
  EXPECT_EQ(receipt->owned.size(), 1U);
}

}  // namespace
}  // namespace torvane::pipeline
