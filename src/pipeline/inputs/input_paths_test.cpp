#include "pipeline/inputs/input_paths.h"

#include <gmock/gmock.h>

#include "json/json.h"
#include "media/files_identity.h"
#include "pipeline/inputs/capture_screening.h"
#include "pipeline/inputs/input_identity.h"
#include "platform/temporary_folder.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::pipeline {
namespace {

using testing::ElementsAre;

constexpr const char* kColmap = "暂不支持导入 COLMAP 文件或文件夹。";
constexpr const char* kUnsupported = "不支持所选文件或文件夹，请选择当前入口支持的文件类型。";
constexpr const char* kDuplicate = "外部进程执行失败：素材存在重复输入，请移除重复项。";

class InputPaths : public testing::Test {
 protected:
  Path add(const Path& name) {
    const Path path = folder / name;
    EXPECT_TRUE(platform::create_folders(path.parent_path()));
    EXPECT_TRUE(platform::write_new_file(path, name.native()));
    return path;
  }
  // "folder NAME", "video NAME" or "pictures NAME NAME"
  std::vector<std::string> told(const std::vector<CaptureInput>& captures) {
    std::vector<std::string> result;
    for (const CaptureInput& capture : captures) {
      constexpr const char* kKinds[] = {"video", "folder", "pictures"};
      std::string text = kKinds[capture.source.value.index()];
      GenerationInputs inputs{CaptureInputs{{capture}}};
      const auto paths = list_distinct_paths(inputs);
      for (const Path& path : *paths) text += " " + path.filename().native();
      result.push_back(text);
    }
    return result;
  }

  platform::TemporaryFolder temporary;
  const Path folder = *platform::real_path(temporary.path());
};

TEST_F(InputPaths, SelectedCaptureIsScreened) {
  for (const char* name :
       {"photos/1.jpg", "photos/2.PNG", "photos/notes.txt", "one/1.jpg", "one/._1.jpg", "clip.MOV",
        "clip.mkv", "a.jpg", "b.jpeg", "beside/1.jpg", "beside/2.jpg", "beside/database.db",
        "project/sparse/0/cameras.bin", "Sparse/1/points3D.txt", "alone/Cameras.TXT", "x.DB"})
    add(name);
  ASSERT_TRUE(platform::create_folders(folder / "photos/cameras.bin"));
  std::filesystem::create_symlink(folder / "one/1.jpg", folder / "one/2.jpg");

  const struct {
    std::vector<std::string> selected;
    std::string refusal;
  } cases[] = {
      {{"photos"}, ""},
      {{"photos", "clip.MOV", "a.jpg", "b.jpeg"}, ""},
      {{"a.jpg"}, kUnsupported},
      {{"clip.MOV", "a.jpg"}, kUnsupported},
      {{"one"}, kUnsupported},
      {{"clip.mkv"}, kUnsupported},
      {{"photos", "beside"}, kColmap},
      {{"project"}, kColmap},
      {{"project/sparse"}, kColmap},
      {{"Sparse/"}, kColmap},
      {{"a.jpg", "alone/Cameras.TXT"}, kColmap},
      {{"x.DB"}, kColmap},
      {{"missing"}, "文件读写失败：No such file or directory"},
  };
  for (const auto& [selected, refusal] : cases) {
    std::vector<Path> paths;
    for (const std::string& name : selected) paths.push_back(folder / name);
    const auto result = screen_material_paths(paths);
    EXPECT_EQ(result ? "" : result.error().text(), refusal) << selected.back();
  }
}

TEST_F(InputPaths, BecomeCaptures) {
  const std::vector<Path> paths = {add("照片 %d/1.jpg").parent_path(), add("img10.jpg"),
                                   add("clip.mp4"), add("img9.png")};
  add("照片 %d/2.jpg");
  for (const auto& classify : {classify_input_paths, classify_material_paths}) {
    const auto captures = classify(paths);
    ASSERT_TRUE(captures) << captures.error().text();
    EXPECT_THAT(told(*captures),
                ElementsAre("folder 照片 %d", "video clip.mp4", "pictures img9.png img10.jpg"));
    EXPECT_TRUE(classify({})->empty());
  }
  EXPECT_EQ(classify_input_paths({add("notes.txt")}).error().text(),
            "不支持的文件路径：" + (folder / "notes.txt").native());
  EXPECT_EQ(classify_input_paths({add("images.bin")}).error().text(), kColmap);
  EXPECT_TRUE(classify_input_paths({"missing"}).error().is_not_found());

  for (const char* gone : {"gone.jpg", "gone.mp4"})
    EXPECT_TRUE(
        classify_material_paths({folder / "img9.png", folder / gone}).error().is_not_found());
}

TEST_F(InputPaths, OneDroppedPath) {
  const std::pair<Path, std::string> cases[] = {
      {folder, "images"},
      {add("clip.MOV"), "video"},
      {add("photo.JPEG"), "请拖入包含 JPG、JPEG 或 PNG 的文件夹，不支持单张图片"},
      {add("model.ply"), "仅支持 MP4/MOV 视频文件或图片文件夹"},
      {"/dev/null", "仅支持 MP4/MOV 视频文件或图片文件夹"},
      {folder / "missing", "拖入的素材不存在或无法访问：No such file or directory"},
  };
  for (const auto& [path, expected] : cases) {
    const auto result = classify_dropped_input(path);
    EXPECT_EQ(result ? name_of(*result) : result.error().detail(), expected) << path;
  }
}

TEST_F(InputPaths, OfARequestAreChecked) {
  const Path clip = add("clip.mp4"), a = add("a.jpg"), b = add("b.jpg"), movie = add("clip.mkv");
  const auto video = [](const Path& path, std::string id) {
    return CaptureInput{.id = std::move(id), .source = {VideoFile{path}}};
  };
  const auto pictures = [](std::vector<Path> paths) {
    return CaptureInput{.id = "pictures", .source = {ImageFiles{std::move(paths)}}};
  };
  const struct {
    std::vector<CaptureInput> items;
    std::string search, paths;  // what refuse_colmap_inputs and list_distinct_paths say
  } cases[] = {
      {{video(clip, "1"), pictures({a, b})}, "", ""},
      {{}, kUnsupported, "外部进程执行失败：请输入视频文件或图片文件夹"},
      {{pictures({a})}, kUnsupported, ""},
      {{video(clip, "1"), video(clip, "1")}, "", kDuplicate},
      {{video(clip, "1"), video(folder / "." / "clip.mp4", "2")}, "", kDuplicate},
      {{pictures({a, a})}, "", kDuplicate},
      {{video(clip, "")}, "", kDuplicate},
      {{video(clip, "__source")}, "", kDuplicate},
      {{video(clip, std::string(129, 'x'))}, "", kDuplicate},
      {{video(movie, "1")}, "", "不支持的文件路径：" + movie.native()},
  };
  for (const auto& [items, search, paths] : cases) {
    const GenerationInputs inputs{CaptureInputs{items}};
    const auto searched = refuse_colmap_inputs(inputs);
    EXPECT_EQ(searched ? "" : searched.error().message_text(), search)
        << *json::compact_text(inputs);
    const auto normalized = list_distinct_paths(inputs);
    EXPECT_EQ(normalized ? "" : normalized.error().text(), paths) << *json::compact_text(inputs);
  }
  const GenerationInputs reconstruction{ReconstructionInput{{.model = "m", .images = "i"}}};
  EXPECT_EQ(refuse_colmap_inputs(reconstruction).error().text(), kColmap);
  EXPECT_EQ(primary_input_path(reconstruction), "m");
  EXPECT_EQ(primary_input_path({CaptureInputs{{pictures({b, a})}}}), b);
  EXPECT_EQ(primary_input_path({}), "");
}

TEST_F(InputPaths, OfAReconstructionAreItsFiles) {
  const Path left = add("images/left 1.jpg"), right = add("images/right.jpg");
  ASSERT_TRUE(reconstruction::write_colmap_model_binary(reconstruction::small_scene(),
                                                        folder / "project/0"));
  const GenerationInputs inputs{ReconstructionInput{{.model = folder / "project/0",
                                                     .images = folder / "images",
                                                     .database = folder / "project/database.db"}}};
  EXPECT_THAT(
      list_distinct_paths(inputs).value(),
      ElementsAre(folder / "project/0", folder / "images", folder / "project", left, right));
  EXPECT_FALSE(check_inputs_unchanged(inputs)) << "these are no pictures";
  ASSERT_TRUE(platform::remove_file(left));
  EXPECT_FALSE(list_distinct_paths(inputs));
}

TEST_F(InputPaths, ChangedFilesAreNoticed) {
  const Path first = add("photos/1.jpg"), second = add("photos/2.jpg");
  const auto identity = [](auto source) { return *compute_input_identity({source}); };
  const std::string of_list = identity(ImageFiles{{first, second}});
  EXPECT_EQ(of_list, identity(ImageFiles{{second, first}}));
  const Path tenth = add("photos/10.jpg");
  EXPECT_EQ(identity(ImageFiles{{second, tenth}}),
            media::compute_files_identity("images", {tenth, second}))
      << "as earlier versions have kept it";
  ASSERT_TRUE(platform::remove_file(tenth));
  EXPECT_NE(of_list, identity(ImageFolder{folder / "photos"}));
  EXPECT_NE(identity(VideoFile{first}), identity(ImageFiles{{first}}));

  CaptureInput item{.id = "1", .source = {ImageFolder{folder / "photos"}}};
  GenerationInputs inputs{CaptureInputs{{item}}};
  EXPECT_TRUE(check_inputs_unchanged(inputs)) << "never analysed";
  item.identity = identity(ImageFolder{folder / "photos"});
  inputs = {CaptureInputs{{item}}};
  EXPECT_TRUE(check_inputs_unchanged(inputs));

  add("photos/3.jpg");
  EXPECT_EQ(check_inputs_unchanged(inputs).error().detail(),
            "INPUT_CHANGED: 素材文件已发生变化，请重新分析后再生成");
  EXPECT_EQ(check_inputs_unchanged(inputs).error().file(), folder / "photos") << "says which";
}

TEST_F(InputPaths, PhotosMayBeOlderThanComputers) {
  const Path photo = add("photos/1.jpg");
  const auto identity = compute_input_identity({ImageFiles{{photo}}});
  const std::chrono::sys_time<std::chrono::nanoseconds> then =
      std::chrono::sys_days(std::chrono::year(1930) / 5 / 1);
  std::filesystem::last_write_time(photo, std::chrono::file_clock::from_sys(then));
  const auto older = compute_input_identity({ImageFiles{{photo}}});
  ASSERT_TRUE(older) << older.error().text();
  EXPECT_NE(*older, *identity);
}

}  // namespace
}  // namespace torvane::pipeline
