#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/threads.h"
#include "platform/random.h"
#include "platform/temporary_folder.h"
#include "project/catalog.h"
#include "project/document.h"
#include "project/project_model.h"

namespace torvane::project {
namespace {

const std::string kNewProject = R"({
  "schemaVersion": 9,
  "appId": "studio.kestrano",
  "id": "5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f",
  "workspaceTaskId": "0d9b1f5c-1c53-4a43-8f0a-6a2f0a1b9c77",
  "name": "Garden Walk",
  "createdAt": "2025-03-01T13:22:33.250Z",
  "startedAt": null,
  "completedAt": null,
  "durationMs": null,
  "status": "running",
  "sourcePath": "/home/anna/Videos/Garden Walk.mp4",
  "inputType": "video",
  "quality": "balanced",
  "projectPath": "/home/anna/Documents/Torvane/project-20250301-142233",
  "outputPath": null,
  "output": null,
  "failureMessage": null,
  "model": "final.ply",
  "transform": {
    "position": [
      0.0,
      0.0,
      0.0
    ],
    "rotation": [
      0.0,
      0.0,
      0.0
    ],
    "scale": 1.0
  },
  "editing": {
    "crop": null,
    "revision": 0,
    "sourceSplatCount": 0,
    "deletedCount": 0,
    "cleanup": null
  },
  "reshoot": null
})";

TEST(ProjectMetadata, KeepsAllThatItReads) {
  EXPECT_EQ(*json::pretty_text(*json::read<ProjectMetadata>(kNewProject)), kNewProject);

  const std::string old =
      R"({"schemaVersion":3,"id":"5f0c2a9e-6f0b-4f0e-9d8a-3b1a7c1d2e3f","name":"a",)"
      R"("createdAt":"2025-03-01T13:22:33Z","status":"completed","quality":"fast",)"
      R"("projectPath":"/a","transform":null,"editing":null,"output":{"finalPly":"/a/final.ply",)"
      R"("fileSize":1,"splatCount":2,"inputImages":0,"registeredImages":0,)"
      R"("registeredRatio":null,"points3d":3}})";
  const auto metadata = json::read<ProjectMetadata>(old);
  ASSERT_TRUE(metadata) << metadata.error().text();
  EXPECT_EQ(metadata->transform.scale, 1);
  EXPECT_EQ(metadata->output->registered_ratio, 0);
}

TEST(ProjectPaths, FolderNamesAreValidEverywhere) {
  std::string hundred, wide;
  for (int i = 0; i < 100; ++i) hundred += "园", wide += "😀";
  const std::pair<std::string, std::string> cases[] = {{"  my:scan?. ", "my_scan_"},
                                                       {"\u3000Garden Walk\u00A0", "Garden Walk"},
                                                       {" . ", "project"},
                                                       {"", "project"},
                                                       {"???", "___"},
                                                       {"a\u0085b\n\x7F", "a_b__"},
                                                       {"Müller\xff", "Müller\uFFFD"},
                                                       {hundred, hundred.substr(0, 64 * 3)},
                                                       {wide, wide.substr(0, 50 * 4)}};
  for (const auto& [name, expected] : cases) EXPECT_EQ(project_folder_name(name), expected) << name;

  const platform::TemporaryFolder folder;
  EXPECT_EQ(unique_child_path(folder.path(), "a"), folder.path() / "a");
  ASSERT_TRUE(platform::write_new_file(folder.path() / "a", ""));
  std::filesystem::create_symlink("nowhere", folder.path() / "a-2");
  EXPECT_EQ(unique_child_path(folder.path(), "a"), folder.path() / "a-3");
}

class StoredProject : public testing::Test {
 protected:
  StoredProject() {
    setenv("XDG_DATA_HOME", (temporary.path() / "data").c_str(), 1);
    metadata.id = platform::random_uuid();
    metadata.status = ProjectSummaryStatus::kCompleted;
    metadata.output = ProjectOutput{.final_ply = folder / "final.ply", .file_size = 5};
    EXPECT_TRUE(platform::create_folders(folder / "output"));
    EXPECT_TRUE(platform::write_new_file(folder / "final.ply", "model"));
    EXPECT_TRUE(upsert_indexed_project(metadata.id, folder));
    save();
  }
  void save() { EXPECT_TRUE(save_project_metadata({.project_file = file}, metadata)); }
  std::string refusal() {
    save();
    const auto model = resolve_preview_model(metadata.id);
    return model ? "" : model.error().detail();
  }
  platform::TemporaryFolder temporary;
  const Path folder = temporary.path() / "project", file = folder / "project.json";
  ProjectMetadata metadata;
};

TEST_F(StoredProject, GivesItsModelOrTheReasonWhyNot) {
  EXPECT_EQ(resolve_preview_model(metadata.id)->model, folder / "final.ply");
  metadata.output->final_ply = "/before/it/was/moved/final.ply";
  EXPECT_EQ(refusal(), "");
  metadata.output->file_size = 6;
  EXPECT_EQ(refusal(), "完成记录与 final.ply 不一致，可以继续任务以修复结果");
  metadata.output->final_ply = folder / "gone.ply";
  EXPECT_EQ(refusal(), "完成记录与 final.ply 不一致，可以继续任务以修复结果");
  ASSERT_TRUE(platform::write_new_file(temporary.path() / "other", "secret"));
  std::filesystem::create_symlink(temporary.path() / "other", folder / "output/link.ply");
  metadata.output->final_ply = folder / "output/link.ply";
  EXPECT_EQ(refusal(), "项目模型路径无效") << "a link out of the folder";
  metadata.status = ProjectSummaryStatus::kFailed;
  EXPECT_EQ(refusal(), "只有已完成的项目可以预览");
  const Uuid id = std::exchange(metadata.id, platform::random_uuid());
  save();
  EXPECT_EQ(resolve_preview_model(id).error().detail(), "项目身份校验失败，拒绝访问预览文件");
}

TEST_F(StoredProject, UsesAnImportedModelWhereTheUserKeepsIt) {
  const Path model = temporary.path() / "mine.ply";
  ASSERT_TRUE(platform::write_new_file(model, "model"));
  const uint64_t modified = platform::file_status(model)->modified.time_since_epoch().count();
  metadata.imported = ImportedProjectProvenance{
      .source_model_path = model,
      .source_fingerprint = {.file_size = 5, .modified_ms = modified / 1'000'000}};
  EXPECT_EQ(refusal(), "");
  EXPECT_EQ(resolve_preview_model(metadata.id)->external_source->path, model);
  ++*metadata.imported->source_fingerprint.modified_ms;
  EXPECT_EQ(refusal(), "外部 Gaussian 源文件不可用或已发生变化，请重新定位文件");
}

TEST_F(StoredProject, ChangesDontUndoEachOther) {
  ASSERT_TRUE(parallel_for(
      100, {},
      [&](size_t) -> Result<> {
        TRY(update_project_metadata(folder, metadata.id, [](ProjectMetadata& current) -> Result<> {
          ++current.editing.revision;
          return {};
        }));
        return {};
      },
      8));
  EXPECT_EQ(read_verified_metadata(folder, metadata.id)->editing.revision, 100u);
}

}  // namespace
}  // namespace torvane::project
