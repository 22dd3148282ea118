#include "pipeline/reshoot/base_project/base_project.h"

#include <gmock/gmock.h>

#include "json/json.h"
#include "pipeline/artifacts/file_fingerprints.h"
#include "pipeline/publication/test_source.h"
#include "pipeline/publication/transaction.h"
#include "pipeline/reshoot/base_project/inspection.h"
#include "pipeline/reshoot/base_project/own_capture.h"
#include "pipeline/reshoot/snapshot/snapshot_creation.h"
#include "pipeline/reshoot/snapshot/source_context.h"
#include "project/project_documents.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

class ReshootSource : public testing::Test {
 protected:
  ReshootSource() { setenv("XDG_DATA_HOME", (folder / "data").c_str(), 1); }

  const platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
};

TEST_F(ReshootSource, IsAFinishedProjectThatStaysAsItIs) {
  const TestSource project(folder);
  const std::string before = project.files();
  const auto source = validate_base_project(project.paths.id, {});
  ASSERT_TRUE(source) << source.error().text();
  EXPECT_EQ(source->names.size(), 2u);
  EXPECT_EQ(source->sparse_model, project.paths.colmap_dir / "authoritative");

  const auto inspection = inspect_reshoot_source(*source);
  ASSERT_TRUE(inspection) << inspection.error().text();
  EXPECT_EQ(inspection->source_identity, compute_base_project_identity(*source));
  EXPECT_EQ(inspection->projection, VideoProjection::kPerspective);
  EXPECT_TRUE(inspection->warm_available);
  EXPECT_EQ(inspection->project_name, "garden");
  EXPECT_EQ(inspection->camera_model, "PINHOLE");
  EXPECT_EQ(inspection->width, 64u);
  EXPECT_EQ(project.files(), before);
}

TEST_F(ReshootSource, EachDamageHasItsSentence) {
  const std::string unfinished = "只有已完成且结果完整的项目可以进行高清补拍";
  const std::string incomplete =
      "原项目的 COLMAP 专用图片不完整或与原始帧不一致，无法安全进行增量补拍";
  const std::string no_pictures = "原项目缺少 COLMAP 专用图片，无法安全进行增量补拍。";
  using Project = const TestSource&;
  const auto model = [](Project p) { return p.paths.colmap_dir / "authoritative"; };
  const auto first = [](const Path& pictures) {
    return pictures / "b0_s0000_frame_0000000000.jpg";
  };
  const auto record_first = [&](Project p) {
    p.change_state([&](PipelineStateFile& state) {
      state.artifact_manifests.entries["prepared"].files = {
          *fingerprint_artifact_file(p.paths.root, first(p.paths.frames_dir), {})};
    });
  };
  const auto use_gps = [](Project p, const char* status, const std::string& identity) {
    p.change_state([&](PipelineStateFile& state) {
      state.gps = GpsCheckpoint{.status = status, .output_identity = identity};
    });
  };
  const struct {
    const char* name;
    std::function<void(Project)> damage;
    std::string sentence, file = "";
  } cases[] = {
      {"nothing", [](Project) {}, ""},
      {"not committed",
       [](Project p) {
         auto transaction = **load_publication_transaction(p.paths.root);
         transaction.phase = PublicationPhase::kOutputInstalled;
         ASSERT_TRUE(save_publication_transaction(p.paths.root, transaction));
       },
       unfinished},
      {"another final.ply", [](Project p) { p.write(p.paths.root / "final.ply", "ply"); },
       unfinished},
      {"finished before there were publications, and damaged since",
       [](Project p) {
         EXPECT_TRUE(platform::remove_tree(p.paths.root / "work/publish-transaction.json"));
         p.write(p.paths.state_file, "{");
       },
       "无法解析引擎输出", "state.json"},
      {"an imported model",
       [](Project p) {
         ASSERT_TRUE(project::update_project_metadata(
             p.paths.root, p.paths.id, [](project::ProjectMetadata& metadata) -> Result<> {
               metadata.imported.emplace().canonical_model_path = "final.ply";
               return {};
             }));
       },
       "外部项目没有可复用的 COLMAP 数据"},
      {"no database, as the state says",
       [](Project p) {
         ASSERT_TRUE(platform::remove_tree(p.paths.colmap_dir));
         p.change_state([](auto& state) { state.inputs->reshoot_eligible = false; });
       },
       "外部项目没有可复用的 COLMAP 数据"},
      {"no count", [](Project p) { p.change_state([](auto& state) { state.frames.reset(); }); },
       "项目缺少已准备图片数量"},
      {"another count",
       [](Project p) { p.change_state([](auto& state) { state.frames->extracted_frames = 3; }); },
       incomplete},
      {"a name twice",
       [](Project p) {
         p.change_state([](auto& state) {
           auto& names = state.inputs->sources[0].names;
           names[1] = names[0];
         });
       },
       "Prepared image names are unsafe or duplicated"},
      {"unknown preparation",
       [](Project p) {
         p.change_state([](auto& state) {
           state.ordinary_image_preparation_version = 2;
           state.inputs->ordinary_image_preparation_version = 2;
           state.inputs->sources[0].ordinary_image_preparation_version = 2;
         });
       },
       "Unsupported saved ordinary image preparation version"},
      {"a frame is gone",
       [&](Project p) { ASSERT_TRUE(platform::remove_file(first(p.paths.frames_dir))); },
       no_pictures},
      {"a photo was dated anew",
       [&](Project p) {
         record_first(p);
         std::filesystem::last_write_time(p.photos / "1.jpg", {});
       },
       ""},
      {"a photo was edited in place",
       [&](Project p) {
         record_first(p);
         ASSERT_TRUE(platform::File::append(p.photos / "1.jpg")->write("a caption"));
       },
       "素材文件已发生变化，请重新分析后再生成", "/1.jpg"},
      {"a photo's date was changed",
       [&](Project p) {
         p.change_state([&](PipelineStateFile& state) {
           state.artifact_manifests.entries["prepared"].files = {
               *fingerprint_artifact_file(p.paths.root, first(p.paths.frames_dir), {})};
         });
         std::filesystem::last_write_time(p.photos / "1.jpg", {});
       },
       ""},
      {"COLMAP saw a narrower picture",
       [&](Project p) {
         p.write(first(p.paths.colmap_frames_dir), media::fixtures::jpeg({63, 48}));
       },
       no_pictures},
      {"no sparse model", [&](Project p) { ASSERT_TRUE(platform::remove_tree(model(p))); },
       "稀疏重建输出不完整：", "points3D.bin"},
      {"a lost file of the sparse model",
       [&](Project p) { ASSERT_TRUE(platform::remove_file(model(p) / "images.bin")); },
       "稀疏重建输出不完整：", "images.bin"},
      {"another camera in the database",
       [](Project p) {
         reconstruction::change_database(p.paths.colmap_dir / "database.db",
                                         "UPDATE cameras SET width=width+1");
       },
       "Source database/model camera identity differs"},
      {"another camera in both",
       [&](Project p) {
         auto scene = *reconstruction::load_validated_sparse_model(model(p));
         scene.cameras[0].width = 65;
         ASSERT_TRUE(reconstruction::write_colmap_model_binary(scene, model(p)));
       },
       "Source image/camera dimensions differ"},
      {"another sparse model than the run has built",
       [](Project p) {
         p.change_state([](PipelineStateFile& state) {
           state.artifact_manifests.entries["reconstruction"].files = {{.sha256 = "of another"}};
         });
       },
       "Source sparse model identity changed"},
      {"no database",
       [](Project p) { ASSERT_TRUE(platform::remove_file(p.paths.colmap_dir / "database.db")); },
       "原项目缺少相机重建数据库，无法进行增量补拍"},
      {"changes that wait beside the database",
       [](Project p) { p.write(p.paths.colmap_dir / "database.db-wal", "more"); },
       "COLMAP database has pending sidecar writes"},
      {"another placed model", [&](Project p) { use_gps(p, "matching", "of the placed one"); },
       "Source georeference model identity changed"},
      {"no placed model yet", [&](Project p) { use_gps(p, "pending", ""); }, ""},
  };
  for (const auto& [name, damage, sentence, file] : cases) {
    const platform::TemporaryFolder own;
    const TestSource project(own.path());
    damage(project);
    const std::string before = project.files();
    const auto source = validate_base_project(project.paths.id, {});
    EXPECT_EQ(source.has_value(), sentence.empty()) << name;
    EXPECT_THAT(source ? "" : source.error().text(), HasSubstr(sentence)) << name;
    EXPECT_THAT(source ? "" : source.error().file().native(), EndsWith(file)) << name;
    EXPECT_EQ(project.files(), before) << name;
  }
}

TEST_F(ReshootSource, TheModelThatPositionsHavePlacedIsTaken) {
  const TestSource project(folder);
  const Path placed = project.paths.colmap_dir / "gps-v1/model";
  ASSERT_TRUE(platform::create_folders(placed.parent_path()));
  std::filesystem::copy(project.paths.colmap_dir / "authoritative", placed);
  project.change_state([&](PipelineStateFile& state) {
    state.gps = GpsCheckpoint{.status = "matching",
                              .output_identity = *reconstruction::hash_sparse_model_files(placed)};
  });
  const auto source = validate_base_project(project.paths.id, {});
  ASSERT_TRUE(source) << source.error().text();
  EXPECT_EQ(source->sparse_model, placed);
}

TEST_F(ReshootSource, MayHaveAddedToAProjectItself) {
  const TestSource project(folder);
  std::vector<std::string> names;
  project.change_state([&](PipelineStateFile& state) {
    PreparedCapture& photos = state.inputs->sources[0];
    photos.id = kBaseProjectId;
    photos.ordinary_image_preparation_version.reset();
    names = photos.names;
  });
  EXPECT_FALSE(validate_base_project(project.paths.id, {})) << "no snapshot";
  const CaptureFiles video{VideoFile{folder / "walk.mp4"}}, other{VideoFile{folder / "other.mp4"}};
  for (const char* file : {"walk.mp4", "other.mp4"}) project.write(folder / file, file);
  const auto take_over = [&](const std::vector<std::string>& known) {
    const FrozenBaseContext context{.names = known,
                                    .source_batches = {{.id = "photos",
                                                        .identity = *compute_input_identity(video),
                                                        .names = known,
                                                        .ordinary_image_preparation_version = 1}},
                                    .reshoot_eligible = true};
    project.write(folder / "context.json", *json::pretty_text(context));
    const Path snapshot = project.paths.work_dir / kReshootSnapshotFolder;
    ASSERT_TRUE(platform::remove_tree(snapshot));
    const SnapshotRequest request{
        .target = snapshot,
        .sparse_model = project.paths.colmap_dir / "authoritative",
        .database = project.paths.colmap_dir / "database.db",
        .initialization = {},
        .files = {{folder / "context.json", std::string(kSnapshotContext)}},
        .coordinate_frame_id = {},
        .base_project_id = Uuid(),
        .still_unchanged = {}};
    const auto created = create_reshoot_snapshot(request, {});
    ASSERT_TRUE(created) << created.error().text();
  };
  take_over(names);
  const auto source = validate_base_project(project.paths.id, {});
  ASSERT_TRUE(source) << source.error().text();
  EXPECT_FALSE(reject_reused_source_material(*source, video, {})) << "the first project's own";
  EXPECT_TRUE(reject_reused_source_material(*source, other, {}));

  // As long as the first project is there, a renamed copy is known, too.
  const platform::TemporaryFolder elsewhere;
  const TestSource first(elsewhere.path());
  first.change_state([&](PipelineStateFile& state) {
    state.inputs->sources.push_back({.id = "walk", .originals = {folder / "walk.mp4"}});
  });
  ValidatedBaseProject grown = *source;
  grown.metadata.reshoot.emplace().base_project_id = first.paths.id;
  project.write(folder / "copy.mp4", "walk.mp4");
  EXPECT_FALSE(reject_reused_source_material(grown, {VideoFile{folder / "copy.mp4"}}, {}));
  EXPECT_TRUE(reject_reused_source_material(grown, other, {}));
  take_over({names[0]});
  EXPECT_EQ(validate_base_project(project.paths.id, {}).error().detail(),
            "Reshoot snapshot source mapping is inconsistent");
}

TEST_F(ReshootSource, IsKnownByAllThatIsTakenFromIt) {
  const TestSource project(folder);
  const auto source = *validate_base_project(project.paths.id, {});
  std::string known = *compute_base_project_identity(source);
  EXPECT_EQ(compute_base_project_identity(source), known);
  const auto expect_other = [&](const char* what) {
    const std::string now = compute_base_project_identity(source).value();
    EXPECT_NE(now, known) << what;
    known = now;
  };
  std::filesystem::last_write_time(project.paths.root / "final.ply", {});
  expect_other("the model's time");
  project.write(source.masks / (source.names[0] + ".png"), "");
  expect_other("a mask");
  project.change_state([](PipelineStateFile& state) { state.planner_enabled ^= true; });
  expect_other("the state");
}

}  // namespace
}  // namespace torvane::pipeline
