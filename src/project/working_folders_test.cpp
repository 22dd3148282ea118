#include "project/working_folders.h"

#include <gmock/gmock.h>

#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::project {
namespace {

using testing::IsEmpty;

class WorkingFolders : public testing::Test {
 protected:
  WorkingFolders() { EXPECT_TRUE(platform::create_folders(elsewhere)); }
  std::vector<std::string> restore() const {
    const auto changes = restore_working_folders(paths);
    EXPECT_TRUE(changes) << changes.error().text();
    return changes.value_or(std::vector<std::string>());
  }
  void link(const Path& name) const {
    std::filesystem::remove_all(name);
    std::filesystem::create_symlink(elsewhere, name);
  }

  const platform::TemporaryFolder temporary;
  const Path elsewhere = temporary.path() / "elsewhere";
  const ProjectPaths paths = build_project_paths({}, temporary.path() / "project");
};

TEST_F(WorkingFolders, KeepARunInsideItsProject) {
  EXPECT_THAT(restore(), IsEmpty());
  const Path authoritative = paths.colmap_dir / "authoritative";
  const Path archive = paths.work_dir / "cache-archive";
  const std::vector<Path> kLinks = {paths.logs_dir, paths.frames_dir, archive, authoritative,
                                    paths.brush_dir / "collection-training-0"};
  for (const Path& name : kLinks) link(name);
  EXPECT_EQ(restore().size(), kLinks.size());
  for (const Path& name : kLinks) EXPECT_FALSE(std::filesystem::is_symlink(name)) << name;
  EXPECT_TRUE(platform::is_folder(paths.logs_dir) && platform::is_folder(paths.frames_dir));
  EXPECT_TRUE(platform::is_folder(elsewhere));

  // Files that have the name of a folder are somebody's.
  for (const Path& name : {paths.masks_dir, authoritative}) {
    std::filesystem::remove_all(name);
    ASSERT_TRUE(platform::write_new_file(name, "notes"));
  }
  EXPECT_EQ(restore().size(), 2u);
  EXPECT_EQ(platform::read_file(paths.masks_dir.native() + ".set-aside"), "notes");
  EXPECT_EQ(platform::read_file(authoritative.native() + ".set-aside"), "notes");
  EXPECT_THAT(restore(), IsEmpty());
}

// As older versions had it.
TEST_F(WorkingFolders, StayWhereTheirWorkLiesAmongOtherThings) {
  ASSERT_TRUE(platform::create_folders(paths.root));
  link(paths.work_dir);
  ASSERT_TRUE(platform::create_folders(elsewhere / "frames"));
  ASSERT_TRUE(platform::create_folders(elsewhere / "photos"));
  for (const char* name : {"mine", "photos/mine", "frames/ours", "panorama-training"})
    std::filesystem::create_symlink("photos", elsewhere / name);
  const auto changes = restore_working_folders(paths, [] { return true; });
  ASSERT_TRUE(changes) << changes.error().text();
  EXPECT_EQ(changes->size(), 2u);
  EXPECT_EQ(std::filesystem::read_symlink(paths.work_dir), elsewhere);
  for (const char* name : {"mine", "photos/mine"})
    EXPECT_TRUE(std::filesystem::is_symlink(elsewhere / name)) << name;
}

TEST_F(WorkingFolders, MayLieOnAnotherDisk) {
  ASSERT_TRUE(platform::create_folders(paths.root));
  link(paths.work_dir);
  // What the user keeps there, too.
  ASSERT_TRUE(platform::create_folders(elsewhere / "frames"));
  std::filesystem::create_symlink("frames", elsewhere / "masks");
  std::filesystem::create_symlink("elsewhere", elsewhere / "frames/link");
  const auto users_links_are_there = [&] {
    return std::filesystem::is_symlink(elsewhere / "masks") &&
           std::filesystem::is_symlink(elsewhere / "frames/link");
  };
  EXPECT_EQ(restore().size(), 1u);
  EXPECT_THAT(restore(), IsEmpty());
  EXPECT_EQ(std::filesystem::read_symlink(paths.work_dir),
            elsewhere / ("torvane-work-" + paths.id.text()));
  EXPECT_TRUE(users_links_are_there());
  ASSERT_TRUE(platform::write_new_file(paths.frames_dir / "a.jpg", "a"));
  ASSERT_TRUE(platform::write_new_file(paths.root / "final.ply", "b"));
  EXPECT_EQ(resolve_in_project(paths.root, paths.frames_dir / "a.jpg"), Path("work/frames/a.jpg"));
  EXPECT_EQ(resolve_in_project(paths.root, paths.root / "final.ply"), Path("final.ply"));
  EXPECT_EQ(resolve_in_project(paths.root, temporary.path()).error().kind(),
            Error::Kind::kUnsupportedPath);

  // What was deleted begins anew.
  std::filesystem::remove_all(*find_work_elsewhere(paths));
  EXPECT_THAT(restore(), IsEmpty());
  EXPECT_TRUE(platform::is_folder(paths.frames_dir));

  // It is switched off.
  const Path own = *find_work_elsewhere(paths);
  std::filesystem::remove_all(elsewhere);
  const auto missing = restore_working_folders(paths);
  ASSERT_FALSE(missing);
  EXPECT_TRUE(missing.error().is_not_found());
  EXPECT_EQ(missing.error().file(), own);
  EXPECT_TRUE(std::filesystem::is_symlink(paths.work_dir));
}

}  // namespace
}  // namespace torvane::project
