// Imported projects that captures are added to.
#include "pipeline/publication/test_source.h"
#include "pipeline/reshoot/base_project/confirmation.h"
#include "project/project_documents.h"
#include "reconstruction/colmap/model_reader.h"

namespace torvane::pipeline {
namespace {

using reconstruction::change_database;
using reconstruction::ColmapSparseModel;

// "garden" again, as an imported model whose reconstruction lies with the user.
class ImportedSource {
 public:
  explicit ImportedSource(const Path& folder) : project(folder), own(folder / "own") {
    std::filesystem::create_directories(own);
    std::filesystem::rename(project.paths.colmap_dir / "authoritative", own / "sparse");
    std::filesystem::rename(project.paths.colmap_dir / "database.db", database);
    for (const char* name : {"0000000000.jpg", "0000000001.jpg"})
      project.write(pictures / (std::string("b0_s0000_frame_") + name),
                    media::fixtures::jpeg({64, 48}));
    std::filesystem::remove_all(project.paths.work_dir);
    std::filesystem::remove(project.paths.state_file);
    change([&](project::ImportedProjectProvenance& imported) {
      imported.canonical_model_path = "final.ply";
      imported.colmap = {.root_path = own,
                         .sparse_model_path = own / "sparse",
                         .database_path = database,
                         .images_path = pictures,
                         .reshoot_eligible = true};
    });
  }
  void change(const std::function<void(project::ImportedProjectProvenance&)>& change) const {
    const auto changed = project::update_project_metadata(
        project.paths.root, project.paths.id, [&](project::ProjectMetadata& metadata) -> Result<> {
          if (!metadata.imported) metadata.imported.emplace();
          change(*metadata.imported);
          return {};
        });
    ASSERT_TRUE(changed) << changed.error().text();
  }
  void change_scene(const std::function<void(ColmapSparseModel&)>& change) const {
    auto scene = *read_colmap_sparse_model(own / "sparse", reconstruction::ModelForm::kBinary);
    change(scene);
    ASSERT_TRUE(write_colmap_model_binary(scene, own / "sparse"));
  }

  const TestSource project;
  const Path own;
  const Path database = own / "database.db", pictures = own / "images";
};

class ImportedReconstruction : public testing::Test {
 protected:
  ImportedReconstruction() { setenv("XDG_DATA_HOME", (temporary.path() / "data").c_str(), 1); }
  const platform::TemporaryFolder temporary;
};

TEST_F(ImportedReconstruction, TakesCapturesAndStaysAsItIs) {
  const ImportedSource imported(temporary.path());
  // Known to the database alone: it can join, too.
  change_database(imported.database,
                  "INSERT INTO images VALUES(3,'more/3.jpg',1); INSERT INTO keypoints"
                  " VALUES(3,0,2,NULL); INSERT INTO descriptors VALUES(3,0,128,NULL)");
  imported.project.write(imported.pictures / "more/3.jpg", media::fixtures::jpeg({64, 48}));
  const std::string before = imported.project.files();
  const auto source = validate_base_project(imported.project.paths.id, {});
  ASSERT_TRUE(source) << source.error().text();
  EXPECT_EQ(source->sparse_model, imported.own / "sparse");
  EXPECT_EQ(source->frames, imported.pictures);
  EXPECT_EQ(source->names.size(), 3u);
  const auto inspection = inspect_reshoot_source(*source);
  ASSERT_TRUE(inspection) << inspection.error().text();
  EXPECT_TRUE(inspection->imported);
  EXPECT_FALSE(inspection->warm_available);
  EXPECT_EQ(authorize_base_project(*source, {}).error().code, "PATH_NOT_AUTHORIZED");
  EXPECT_TRUE(authorize_base_project(*source, {*platform::real_path(imported.own)}));
  EXPECT_EQ(imported.project.files(), before);
}

TEST_F(ImportedReconstruction, WhatTheUserHasMovedIsNamedWithItsPlace) {
  const ImportedSource imported(temporary.path());
  std::filesystem::rename(imported.own, temporary.path() / "moved");
  const auto source = validate_base_project(imported.project.paths.id, {});
  ASSERT_FALSE(source);
  EXPECT_EQ(source.error().file(), imported.database);
}

TEST_F(ImportedReconstruction, EachDamageHasItsSentence) {
  using Project = const ImportedSource&;
  const auto picture = [](Project p) { return p.pictures / "b0_s0000_frame_0000000001.jpg"; };
  const auto sql = [](const char* statements) {
    return [=](Project p) { change_database(p.database, statements); };
  };
  const std::string other_camera = "database.db 的相机记录与稀疏模型不一致";
  const std::string other_image = "database.db 的图像名称或相机记录与稀疏模型不一致";
  const struct {
    const char* name;
    std::function<void(Project)> damage;
    std::string sentence;
  } cases[] = {
      {"no reconstruction", [](Project p) { p.change([](auto& it) { it.colmap.reset(); }); },
       "外部项目没有可复用的 COLMAP 数据"},
      {"not eligible",
       [](Project p) { p.change([](auto& it) { it.colmap->reshoot_eligible = false; }); },
       "外部 COLMAP 数据不满足高清补拍条件"},
      {"not eligible, with the reason",
       [](Project p) {
         p.change([](auto& it) {
           it.colmap->reshoot_eligible = false;
           it.colmap->reshoot_reason = "太少";
         });
       },
       "太少"},
      {"no database", [](Project p) { std::filesystem::remove(p.database); },
       "外部 COLMAP 项目缺少 database.db"},
      {"no pictures", [](Project p) { std::filesystem::remove_all(p.pictures); },
       "外部 COLMAP 项目缺少原始图片"},
      {"no sparse model", [](Project p) { std::filesystem::remove_all(p.own / "sparse"); },
       "外部 COLMAP 项目缺少稀疏模型"},
      {"two cameras",
       [](Project p) {
         p.change_scene([](ColmapSparseModel& scene) {
           scene.cameras.push_back(scene.cameras[0]);
           scene.cameras[1].camera_id = 2;
         });
       },
       "高清补拍要求原项目只使用一台共享相机，当前模型包含 2 台相机"},
      {"a panorama",
       [](Project p) {
         p.change_scene([](ColmapSparseModel& scene) {
           scene.cameras[0] = {
               1, reconstruction::ColmapCameraModel::kEquirectangular, 64, 32, {64, 32}};
         });
       },
       "全景项目暂不支持高清补拍。"},
      {"a database of something else", [](Project p) { p.project.write(p.database, "text"); },
       "无法校验导入项目的 COLMAP 数据库："},
      {"a size below nothing", sql("UPDATE cameras SET width=-1"),
       "无法校验导入项目的 COLMAP 数据库："},
      {"a second camera in the database", sql("INSERT INTO cameras VALUES(2,1,64,48,NULL)"),
       other_camera},
      {"a cut parameter", sql("UPDATE cameras SET params=substr(params,1,31)"), other_camera},
      {"a last digit",
       [](Project p) {
         p.change_scene([](ColmapSparseModel& scene) { scene.cameras[0].params[0] += 1e-7; });
       },
       ""},
      {"another focal length",
       [](Project p) {
         p.change_scene([](ColmapSparseModel& scene) { scene.cameras[0].params[0] += 1e-3; });
       },
       other_camera},
      {"a name in other letters", sql("UPDATE images SET name=upper(name) WHERE image_id=1"),
       other_image},
      {"a picture is gone", [&](Project p) { std::filesystem::remove(picture(p)); },
       "原始图片目录缺少已注册图像：b0_s0000_frame_0000000001.jpg"},
      {"a picture from elsewhere",
       [&](Project p) {
         p.project.write(p.own / "other.jpg", media::fixtures::jpeg({64, 48}));
         std::filesystem::remove(picture(p));
         std::filesystem::create_symlink(p.own / "other.jpg", picture(p));
       },
       "已注册图像路径无效："},
      {"no picture", [&](Project p) { p.project.write(picture(p), "text"); },
       "无法读取已注册图像 "},
      {"a smaller picture",
       [&](Project p) {
         p.project.write(picture(p), media::fixtures::jpeg({63, 48}));
       },
       " 的尺寸与相机记录不一致"},
      {"keypoints with three columns", sql("UPDATE keypoints SET cols=3 WHERE image_id=1"),
       "Source feature rows are inconsistent"},
      {"no descriptors", sql("DELETE FROM descriptors WHERE image_id=2"),
       "Source feature rows are inconsistent"},
      {"a keypoint elsewhere",
       sql("UPDATE keypoints SET data=zeroblob(length(data)) WHERE image_id=1"),
       "Source sparse observations differ from keypoints"},
      {"a database of COLMAP 3", sql("DROP TABLE frame_data"),
       "外部 COLMAP 数据不满足高清补拍条件"},
      {"another id",
       sql("UPDATE images SET image_id=9 WHERE image_id=2;"
           "UPDATE keypoints SET image_id=9 WHERE image_id=2;"
           "UPDATE descriptors SET image_id=9 WHERE image_id=2"),
       "Source database/model image identity differs"},
  };
  for (const auto& [name, damage, sentence] : cases) {
    const platform::TemporaryFolder own;
    const ImportedSource imported(own.path());
    damage(imported);
    const auto source = validate_base_project(imported.project.paths.id, {});
    EXPECT_EQ(source.has_value(), sentence.empty()) << name;
    EXPECT_THAT(source ? "" : source.error().text(), testing::HasSubstr(sentence)) << name;
  }
}

}  // namespace
}  // namespace torvane::pipeline
