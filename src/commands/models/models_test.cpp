#include <gmock/gmock.h>

#include "commands/models/edits.h"
#include "commands/models/leftovers.h"
#include "commands/models/preview.h"
#include "commands/models/test_project.h"
#include "pipeline/publication/test_source.h"
#include "project/app_settings.h"
#include "reconstruction/splats/deletion_bitmap.h"

namespace torvane::commands {
namespace {

using reconstruction::GaussianEditing;
using reconstruction::SphereCrop;

std::string refused(const auto& result) { return result ? "not refused" : result.error().detail(); }

class Models : public testing::Test {
 protected:
  GaussianPreview open(const FinishedProject& project) {
    auto preview = prepare_gaussian_preview(program.services, {project.id.text()});
    EXPECT_TRUE(preview) << preview.error().text();
    return preview.value_or(GaussianPreview());
  }
  Result<GaussianEditing> save(const FinishedProject& project, uint64_t base, std::string bitmap,
                               std::optional<reconstruction::GaussianCrop> crop = {}) {
    const auto begun =
        TRY(begin_gaussian_edit_save(program.services, {project.id.text(), {crop, base}}));
    EXPECT_EQ(begun.expected_mask_bytes, 2);
    return commit_gaussian_edit_save(program.services, {begun.edit_id}, bitmap);
  }

  TestProgram program;
  const FinishedProject garden = add_finished_project(program, "garden");
  const Path edits = garden.folder / "edits";
};

TEST_F(Models, PreviewIsASecondNameThatGoesAgain) {
  const GaussianPreview preview = open(garden);
  EXPECT_EQ(preview.splat_count, 9);
  ASSERT_TRUE(preview.asset_path);
  EXPECT_TRUE(
      platform::file_status(*preview.asset_path)->same_file(*platform::file_status(garden.model)));
  EXPECT_TRUE(program.services.assets.allows(*preview.asset_path));

  const FinishedProject vase = add_finished_project(program, "vase");
  open(vase);
  EXPECT_FALSE(platform::path_exists(garden.folder / "work/preview"));
  EXPECT_FALSE(program.services.assets.allows(*preview.asset_path));
  ASSERT_TRUE(release_gaussian_preview(program.services, {vase.id.text()}));
  EXPECT_FALSE(platform::path_exists(vase.folder / "work/preview"));
  EXPECT_TRUE(platform::is_file(garden.model) && platform::is_file(vase.model));
  EXPECT_EQ(refused(prepare_gaussian_preview(program.services, {"abc"})), "项目 ID 无效");
}

TEST_F(Models, CamerasOfTheCaptureComeWithIt) {
  EXPECT_FALSE(open(garden).photographed);
  add_cameras(garden);
  const auto photographed = open(garden).photographed;
  ASSERT_TRUE(photographed);
  EXPECT_EQ(photographed->cameras.size(), 2);

  ASSERT_TRUE(project::update_project_metadata(
      garden.folder, garden.id, [&](project::ProjectMetadata& metadata) -> Result<> {
        metadata.imported.emplace().source_model_path = garden.model;
        metadata.imported->source_fingerprint.file_size = nine_splats().size();
        return {};
      }));
  EXPECT_FALSE(open(garden).photographed);
}

TEST_F(Models, WhatWasHalfWrittenGoesWhenTheProgramBegins) {
  const Path projects = program.folder.path() / "projects";
  ASSERT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
    settings.projects_root = projects;
    return true;
  }));
  ASSERT_TRUE(platform::create_folders(projects / ".import-1.tmp/cache"));
  for (const char* name : {".edit-1.ply.tmp", ".torvane-model-1.encoded.tmp", "edit.ply"})
    ASSERT_TRUE(platform::write_new_file(garden.folder / name, "half"));
  remove_unfinished_models();
  EXPECT_THAT(*platform::list_folder(projects), testing::IsEmpty());
  EXPECT_THAT(*platform::list_folder(garden.folder),
              testing::ElementsAre("edit.ply", "final.ply", "project.json"));
}

TEST_F(Models, NeitherTheProgramsEndNorACrashLeavesFilesBehind) {
  open(garden);
  close_models(program.services);
  EXPECT_FALSE(platform::path_exists(garden.folder / "work/preview"));

  const Path left[] = {garden.folder / "work/preview/preview-1.ply",
                       garden.folder / ".torvane-model-1.encoded.tmp",
                       garden.folder / ".torvane-page-1.html.tmp"};
  ASSERT_TRUE(platform::create_folders(garden.folder / "work/preview"));
  for (const Path& file : left) {
    ASSERT_TRUE(platform::write_new_file(file, "x"));
    std::filesystem::last_write_time(
        file, std::filesystem::file_time_type::clock::now() - std::chrono::hours(2));
  }
  open(garden);
  for (const Path& file : left) EXPECT_FALSE(platform::path_exists(file)) << file;
}

TEST_F(Models, ModelOutsideItsProjectIsReadInPieces) {
  const Path outside = program.folder.path() / "elsewhere.ply";
  ASSERT_TRUE(platform::rename_replacing(garden.model, outside));
  const uint64_t size = platform::file_status(outside)->size;
  ASSERT_TRUE(project::update_project_metadata(
      garden.folder, garden.id, [&](project::ProjectMetadata& metadata) -> Result<> {
        metadata.imported.emplace().source_model_path = outside;
        metadata.imported->source_fingerprint.file_size = size;
        return {};
      }));
  const GaussianPreview preview = open(garden);
  EXPECT_FALSE(preview.asset_path);
  const auto read = [&](std::optional<uint64_t> offset, std::optional<uint64_t> length = {}) {
    return read_gaussian_preview_chunk(program.services, {preview.read_token, offset, length});
  };
  EXPECT_EQ(read(0)->data, nine_splats());
  EXPECT_EQ(read(size - 3, 10)->data.size(), 3);
  EXPECT_EQ(refused(read(size)), "Gaussian 预览读取范围无效");
  EXPECT_EQ(refused(read({})), "Gaussian 预览读取偏移无效");
  ASSERT_TRUE(platform::File::append(outside)->write("x"));
  EXPECT_EQ(refused(read(0)), "外部 Gaussian 文件在预览加载期间发生变化，请重新打开项目");
  ASSERT_TRUE(release_gaussian_preview(program.services, {garden.id.text()}));
  EXPECT_EQ(refused(read(0)), "Gaussian 预览读取会话已结束");
}

TEST_F(Models, ThoseOnADiskThatCannotBeWrittenToAreShown) {
  open(garden);
  ASSERT_TRUE(save(garden, 0, "\x01\x01"));
  ASSERT_TRUE(release_gaussian_preview(program.services, {garden.id.text()}));
  ASSERT_TRUE(platform::create_folders(garden.folder / "work"));
  ASSERT_TRUE(platform::write_new_file(garden.folder / "work/preview", "in the way"));
  const GaussianPreview preview = open(garden);
  EXPECT_FALSE(preview.asset_path);
  EXPECT_EQ(read_gaussian_preview_chunk(program.services, {preview.read_token, 0})->data,
            nine_splats());
  EXPECT_EQ(platform::read_file(*preview.edit_mask_asset_path), "\x01\x01");
  ASSERT_TRUE(release_gaussian_preview(program.services, {garden.id.text()}));
  EXPECT_FALSE(platform::path_exists(preview.edit_mask_asset_path->parent_path()));
}

TEST_F(Models, EverySaveIsARevisionAndOldOnesAreRefused) {
  EXPECT_EQ(refused(save(garden, 0, std::string("\1\0", 2))),
            "项目当前未在预览中打开，无法保存编辑");
  open(garden);
  EXPECT_EQ(save(garden, 0, std::string("\1\1", 2))->deleted_count, 2);
  EXPECT_EQ(save(garden, 1, std::string("\3\0", 2), {{SphereCrop{.radius = 2}}})->revision, 2);
  EXPECT_THAT(*platform::list_folder(edits), testing::ElementsAre("deleted-2.mask"));
  EXPECT_EQ(garden.metadata().editing.crop->value.index(), 0);
  EXPECT_EQ(refused(save(garden, 1, std::string(2, '\0'))),
            "Gaussian 编辑状态已更新（当前修订 2，提交基于 1），请重新加载后再试");
  // Bits behind the last splat; the save is over then.
  EXPECT_EQ(refused(save(garden, 2, std::string("\0\2", 2))), "Gaussian 删除位图包含越界数据");
  EXPECT_EQ(refused(save(garden, 2, "x")), "Gaussian 编辑位图长度与源文件不一致");
  EXPECT_EQ(refused(commit_gaussian_edit_save(program.services, {garden.id}, "xx")),
            "Gaussian 编辑保存会话不存在或已结束");

  const GaussianPreview again = open(garden);
  EXPECT_EQ(*platform::read_file(*again.edit_mask_asset_path), std::string("\3\0", 2));
  EXPECT_EQ(reset_gaussian_edits(program.services, {garden.id.text()})->revision, 0);
  EXPECT_FALSE(platform::path_exists(edits));
}

TEST_F(Models, CleanupTakenBackLeavesEditsThatCanBeRead) {
  const auto clean = [&](std::optional<CleanupStrength> strength) {
    return apply_gaussian_cleanup(program.services, {garden.id.text(), strength});
  };
  open(garden);
  const auto strong = clean(CleanupStrength::kStrong);
  ASSERT_TRUE(strong) << strong.error().text();
  EXPECT_EQ(strong->editing.cleanup, CleanupStrength::kStrong);
  const auto none = clean({});
  EXPECT_EQ(none->editing.revision, 2);
  EXPECT_EQ(none->mask, std::vector<uint8_t>(2));
  EXPECT_EQ(reconstruction::read_deletion_bitmap(garden.folder, garden.metadata().editing),
            std::string(2, '\0'));
  EXPECT_EQ(save(garden, 2, std::string(2, '\0'))->revision, 3);
}

TEST_F(Models, DamagedAtTheirOldSizeCanBeMadeGoodAgain) {
  const pipeline::TestSource made(program.folder.path());
  ASSERT_TRUE(program.tasks.adopt_projects());
  const Path model = made.paths.root / "final.ply";
  const OneProject request{made.paths.id.text()};
  EXPECT_EQ(is_model_as_published(program.services, request), true);
  std::string content = *platform::read_file(model);
  content.back() ^= 1;  // which can still be read
  made.write(model, content);
  EXPECT_EQ(is_model_as_published(program.services, request), false);
  EXPECT_TRUE(prepare_gaussian_preview(program.services, request));
  made.write(model, std::string(platform::file_status(model)->size, '\0'));
  EXPECT_FALSE(prepare_gaussian_preview(program.services, request));
  const tasks::TaskRecord task = program.tasks.list()->at(0);
  EXPECT_EQ(task.status, TaskStatus::kInterrupted);
  EXPECT_EQ(task.error->code, "ARTIFACT_UNAVAILABLE");
}

TEST_F(Models, DamagedEditsSayHowToGetRidOfThem) {
  open(garden);
  ASSERT_TRUE(save(garden, 0, std::string("\1\0", 2)));
  ASSERT_TRUE(platform::File::append(edits / "deleted-1.mask")->write("x"));
  EXPECT_THAT(refused(prepare_gaussian_preview(program.services, {garden.id.text()})),
              testing::EndsWith("包含多余数据。可在预览中重置编辑状态后恢复。"));
  ASSERT_TRUE(reset_gaussian_edits(program.services, {garden.id.text()}));
  open(garden);
}

TEST_F(Models, PlacementIsSavedWhenItIsSound) {
  const auto place = [&](double scale) {
    return save_gaussian_transform(program.services,
                                   {garden.id.text(), {.position = {1, 2, 3}, .scale = scale}});
  };
  EXPECT_FALSE(place(0));
  ASSERT_TRUE(place(2));
  EXPECT_EQ(garden.metadata().transform.scale, 2);
}

}  // namespace
}  // namespace torvane::commands
