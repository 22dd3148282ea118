#include "pipeline/inputs/authorized_paths.h"

#include <gmock/gmock.h>

#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::pipeline {
namespace {

TEST(AuthorizedPaths, EndWhereTheUsersFoldersEnd) {
  const platform::TemporaryFolder temporary;
  const Path folder = *platform::real_path(temporary.path());
  for (const char* name : {"open", "open/photos", "open/linking", "open-too", "moved"})
    ASSERT_TRUE(platform::create_folders(folder / name));
  for (const char* name : {"open/a.mp4", "open/photos/1.jpg", "open-too/b.mp4", "secret.jpg"})
    ASSERT_TRUE(platform::write_new_file(folder / name, ""));
  std::filesystem::create_symlink(folder / "open/a.mp4", folder / "leads-in.mp4");
  std::filesystem::create_symlink(folder / "open-too/b.mp4", folder / "open/leads-out.mp4");
  std::filesystem::create_symlink(folder / "secret.jpg", folder / "open/linking/1.jpg");
  std::filesystem::create_symlink(folder, folder / "replaced");
  const std::string outside = "PATH_NOT_AUTHORIZED";
  const std::pair<const char*, std::string> cases[] = {
      {"open/a.mp4", ""},
      {"leads-in.mp4", ""},
      {"open/photos", ""},
      {"open-too/b.mp4", outside},
      {"open/linking", outside},
      {"open/leads-out.mp4", outside},
      {"open/missing.mp4", "INVALID_PATH"},
      {"open/../secret.jpg", outside},
  };
  const AuthorizedRoots roots = {folder / "gone", folder / "replaced", folder / "open"};
  for (const auto& [path, code] : cases) {
    GenerationInputs inputs = single_input(folder / path);
    if (path == std::string_view("open/../secret.jpg"))
      std::get<CaptureInputs>(inputs.value).items[0].source = {ImageFiles{{folder / path}}};
    const auto authorized = authorize_request_paths(inputs, roots);
    EXPECT_EQ(authorized ? "" : authorized.error().code, code) << path;
  }
  EXPECT_EQ(*authorize_material_path(folder / "leads-in.mp4", roots), folder / "open/a.mp4");
  for (const Path& path : {folder / "missing", Path("open"), Path("~/open")})
    EXPECT_EQ(authorize_material_path(path, roots).error().code, "INVALID_PATH") << path;

  process::RunContext run;
  EXPECT_TRUE(authorize_run_inputs(single_input(folder / "open-too"), run));
  run.authorized_roots = roots;
  EXPECT_EQ(authorize_run_inputs(single_input(folder / "open-too"), run).error().detail(),
            "PATH_NOT_AUTHORIZED: 素材路径不在设置中授权的目录内");
  const Path missing = folder / "open/missing.mp4";
  EXPECT_EQ(authorize_run_inputs(single_input(missing), run).error().file(), missing);
}

}  // namespace
}  // namespace torvane::pipeline
