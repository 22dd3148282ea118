#include "pipeline/reshoot/snapshot/snapshot.h"

#include <gmock/gmock.h>

#include "pipeline/reshoot/snapshot/snapshot_creation.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/reshoot/snapshot/source_context.h"
#include "project/document.h"
#include "reconstruction/colmap/test_database.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::failure;
using testing::ElementsAre;
using testing::IsEmpty;

// A small finished project, and one that captures are added to.
class Snapshot : public reconstruction::ColmapTest {
 protected:
  Snapshot() {
    const auto scene = reconstruction::small_scene();
    EXPECT_TRUE(write_colmap_model_binary(scene, folder / "source/model"));
    reconstruction::write_database(scene, folder / "source/database.db");
    write("source/1.jpg", "first");
    write("source/2.jpg", "second");
    std::filesystem::create_hard_link(folder / "source/1.jpg", folder / "source/1-colmap.jpg");
    write("source/final.ply", reconstruction::TestModel(9).add({}).add({}).text());
    write("source/context.json", *json::pretty_text(FrozenBaseContext{
                                     .source_identity = "s",
                                     .names = {"1.jpg", "2.jpg"},
                                     .source_batches = {{.id = "b", .names = {"1.jpg", "2.jpg"}}},
                                     .reshoot_eligible = true}));
    EXPECT_TRUE(platform::create_folders(paths.work_dir));
  }

  SnapshotRequest request() const {
    const Path source = folder / "source";
    return {.target = snapshot,
            .sparse_model = source / "model",
            .database = source / "database.db",
            .initialization = source / "final.ply",
            .files = {{source / "1.jpg", "frames/1.jpg", SnapshotAssetRole::kImage},
                      {source / "2.jpg", "frames/2.jpg", SnapshotAssetRole::kImage},
                      {source / "1-colmap.jpg", "colmap_frames/1.jpg", SnapshotAssetRole::kOther},
                      {source / "context.json", std::string(kSnapshotContext),
                       SnapshotAssetRole::kOther}},
            .coordinate_frame_id = {},
            .base_project_id = Uuid(),
            .still_unchanged = {}};
  }
  // The file becomes another one, as if somebody had exchanged it.
  void exchange(const Path& name, std::string_view bytes) {
    write(name.is_absolute() ? name.lexically_relative(folder) : name, bytes);
  }
  void change_byte(const Path& file) {
    std::string bytes = *platform::read_file(file);
    bytes[bytes.size() / 2] ^= 1;
    exchange(file, bytes);
  }
  auto everything() const { return *platform::list_folder(paths.work_dir); }

  const project::ProjectPaths paths = project::build_project_paths({}, folder / "project");
  const Path snapshot = paths.work_dir / kReshootSnapshotFolder;
};

TEST(SnapshotRecord, IdentitiesAreTheSameOnEveryMachine) {
  const std::string zeros(64, '0'), ones(64, '1');
  ReshootSnapshotV3 snapshot;
  snapshot.assets = {{SnapshotAssetRole::kSparseModel, "colmap/sparse/cameras.bin", zeros, 7}};
  snapshot.cameras = {{1, 0, "SIMPLE_PINHOLE", 640, 480, {1, 0.5, 1e16}}};
  snapshot.registered_images = {{1, 1, "a.png"}};
  EXPECT_EQ(*snapshot_content_identity(snapshot),
            "345545a6126abbd429c0ad86e1e102501f9fd245ff35cb02318982a52fabaf81");
  snapshot.assets.push_back({SnapshotAssetRole::kSparseModel, "colmap/sparse/images.bin", ones, 1});
  snapshot.assets.push_back({SnapshotAssetRole::kOther, "else", ones, 1});
  EXPECT_EQ(reshoot_coordinate_frame_id(snapshot.assets),
            "colmap-sha256:60305adeca11df9e9388a4c6cd6aca47457cea015fa7859040004c6b43307682");
}

TEST(SnapshotRecord, PathsHaveOneForm) {
  EXPECT_EQ(*normalize_snapshot_relative_path(R"(colmap\sparse\images.bin)"),
            "colmap/sparse/images.bin");
  for (const char* path : {"", "../x", "a/./b", "a:b", R"(\x)", R"(C:\x)", "/x", "a\nb"})
    EXPECT_FALSE(normalize_snapshot_relative_path(path)) << path;
}

TEST_F(Snapshot, FreezesWhatItNames) {
  std::vector<uint64_t> steps;
  const auto first = create_reshoot_snapshot(request(), {}, [&](uint64_t done, uint64_t total) {
    steps.push_back(done);
    EXPECT_EQ(total, 9);
  });
  ASSERT_TRUE(first) << first.error().text();
  EXPECT_THAT(steps, ElementsAre(1, 2, 3, 4, 5, 6, 7, 8, 9));
  EXPECT_EQ(first->source_ply->splat_count, 2);
  EXPECT_EQ(first->source_ply->sh_degree, 1);
  EXPECT_THAT(everything(), ElementsAre(kReshootSnapshotFolder));
  EXPECT_EQ(*verify_reshoot_snapshot_assets(snapshot), *first);
  for (const SnapshotAsset& asset : first->assets) {
    const auto rights = std::filesystem::status(snapshot / asset.relative_path).permissions();
    EXPECT_EQ(rights & std::filesystem::perms(0222), std::filesystem::perms::none);
  }
  // Two names of one file stay so, but none leads to the source.
  EXPECT_EQ(std::filesystem::hard_link_count(snapshot / "frames/1.jpg"), 2);
  EXPECT_EQ(std::filesystem::hard_link_count(folder / "source/1.jpg"), 2);

  // The same again is the same snapshot; another one never takes its place.
  EXPECT_EQ(*create_reshoot_snapshot(request(), {}), *first);
  exchange("source/2.jpg", "changed");
  EXPECT_EQ(failure(create_reshoot_snapshot(request(), {})),
            "Reshoot snapshot already exists with different source content");
  EXPECT_EQ(*verify_reshoot_snapshot_assets(snapshot), *first);
  EXPECT_THAT(everything(), ElementsAre(kReshootSnapshotFolder));
}

TEST_F(Snapshot, AppearsWholeOrNotAtAll) {
  const auto refused = [&](auto change) {
    SnapshotRequest changed = request();
    CancelToken cancel;
    change(changed, cancel);
    const auto result = create_reshoot_snapshot(changed, cancel);
    EXPECT_THAT(everything(), IsEmpty());
    return result ? "" : result.error().text();
  };
  EXPECT_THAT(refused([](auto& r, auto&) {
                r.still_unchanged = [] { return Result<>(fail("INPUT_CHANGED")); };
              }),
              testing::HasSubstr("INPUT_CHANGED"));
  EXPECT_EQ(refused([](auto&, auto& cancel) { cancel.cancel(); }), "任务已取消");
  EXPECT_THAT(refused([](auto& r, auto&) { r.files[1].destination = "frames/1.JPG"; }),
              testing::HasSubstr("Reshoot snapshot contains duplicate destination paths"));
  EXPECT_THAT(refused([&](auto& r, auto&) {
                std::filesystem::create_symlink(folder / "source/1.jpg", folder / "link.jpg");
                r.files[0].source = folder / "link.jpg";
              }),
              testing::HasSubstr("link.jpg"));
}

TEST_F(Snapshot, EveryDamageIsSeen) {
  ASSERT_TRUE(create_reshoot_snapshot(request(), {}));
  const auto with_manifest = [&](auto change) {
    auto manifest = *validate_reshoot_snapshot(snapshot);
    change(manifest);
    EXPECT_TRUE(project::save_json_document(snapshot / "snapshot.json", manifest));
  };
  const std::pair<const char*, std::function<void()>> kDamages[] = {
      {"Reshoot snapshot asset content has changed",
       [&] { change_byte(snapshot / "frames/2.jpg"); }},
      {"Reshoot snapshot asset is missing or changed",
       [&] {
         std::filesystem::rename(snapshot / "frames/2.jpg", folder / "moved.jpg");
         std::filesystem::create_symlink(folder / "moved.jpg", snapshot / "frames/2.jpg");
       }},
      {"Reshoot snapshot content identity does not match its manifest",
       [&] { with_manifest([](auto& m) { m.content_identity[0] ^= 1; }); }},
      {"Reshoot snapshot COLMAP model does not match its manifest",
       [&] {
         with_manifest([](auto& m) {
           std::swap(m.registered_images[0], m.registered_images[1]);
           m.content_identity = *snapshot_content_identity(m);
         });
       }},
      {"Reshoot snapshot source PLY identity is inconsistent",
       [&] { with_manifest([](auto& m) { m.source_ply->file_size++; }); }},
      {"Reshoot snapshot manifest contains an invalid asset",
       [&] { with_manifest([](auto& m) { m.assets[0].relative_path = "../1.jpg"; }); }},
      {"Reshoot snapshot manifest is invalid or unsupported",
       [&] { with_manifest([](auto& m) { m.version = 2; }); }},
  };
  const Path kept = folder / "kept";
  std::filesystem::copy(snapshot, kept, std::filesystem::copy_options::recursive);
  for (const auto& [text, damage] : kDamages) {
    damage();
    const std::string found = failure(verify_reshoot_snapshot_assets(snapshot));
    EXPECT_TRUE(found == text || found == "../1.jpg") << text << ": " << found;
    ASSERT_TRUE(platform::remove_tree(snapshot));
    std::filesystem::copy(kept, snapshot, std::filesystem::copy_options::recursive);
  }
  EXPECT_TRUE(verify_reshoot_snapshot_assets(snapshot));
}

TEST_F(Snapshot, GivesColmapItsBase) {
  const std::string identity = create_reshoot_snapshot(request(), {})->content_identity;
  const auto restore = [&] { return failure(restore_reshoot_base(paths, identity, {})); };
  EXPECT_EQ(failure(restore_reshoot_base(paths, "other", {})),
            "Reshoot source snapshot identity changed");
  ASSERT_EQ(restore(), "no failure");
  EXPECT_THAT(*platform::list_folder(paths.colmap_dir),
              ElementsAre("base-database.db", "base-model"));
  const auto made = *platform::link_status(base_database(paths));
  ASSERT_EQ(restore(), "no failure");
  EXPECT_TRUE(platform::link_status(base_database(paths))->is_untouched_since(made));
  EXPECT_TRUE(platform::File::open_to_write(base_database(paths)));

  const Path wal = base_database(paths).native() + "-wal";
  exchange(wal, "");
  EXPECT_EQ(restore(), "Reshoot base database has an unexpected sidecar");
  ASSERT_TRUE(platform::remove_file(wal));
  exchange(base_model(paths) / "more", "");
  EXPECT_EQ(restore(), "Reshoot model recovery target has unexpected content");
  ASSERT_TRUE(platform::remove_file(base_model(paths) / "more"));
  change_byte(base_model(paths) / "points3D.bin");
  EXPECT_EQ(restore(), "Reshoot database recovery target has unexpected content");
  ASSERT_TRUE(platform::remove_tree(base_model(paths)));
  change_byte(base_database(paths));
  EXPECT_EQ(restore(), "Reshoot database recovery target has unexpected content");
  EXPECT_TRUE(platform::path_exists(base_database(paths)));
}

TEST_F(Snapshot, TellsOfItsProject) {
  ASSERT_TRUE(create_reshoot_snapshot(request(), {}));
  EXPECT_EQ(load_reshoot_snapshot_v3(paths, {})->source_identity, "s");

  // A project that has grown tells of the captures that it had before.
  PipelineStateFile state;
  state.inputs =
      InputCheckpoint{.sources = {{.id = std::string(kBaseProjectId), .names = {"1.jpg", "2.jpg"}},
                                  {.id = "new", .names = {"3.jpg"}, .video = engines::VideoInfo()}},
                      .reshoot_eligible = true};
  const auto context = describe_base_project(paths, {}, state, "t", {});
  ASSERT_TRUE(context) << context.error().text();
  EXPECT_THAT(context->names, ElementsAre("1.jpg", "2.jpg", "3.jpg"));
  ASSERT_EQ(context->source_batches.size(), 2);
  EXPECT_EQ(context->source_batches[0].id, "b");
  EXPECT_TRUE(context->source_batches[1].video);

  exchange(snapshot / kSnapshotContext, *json::pretty_text(FrozenBaseContext{.names = {"1.jpg"}}));
  EXPECT_EQ(failure(read_source_context(snapshot)),
            "Reshoot snapshot source mapping is inconsistent");
  EXPECT_FALSE(load_reshoot_snapshot_v3(paths, {}));
}

}  // namespace
}  // namespace torvane::pipeline
