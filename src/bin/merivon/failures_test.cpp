// What somebody reads in a terminal when something fails: each line of the table is a situation
// that new users get into, and both languages.
#include "bin/merivon/test_merivon.h"
#include "engines/scripted_engines.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/publication/test_source.h"
#include "project/app_settings.h"
#include "project/catalog.h"

namespace torvane {
namespace {

class Failures : public engines::ScriptedEngines {
 protected:
  Failures() { ready_engines(); }

  void make_photos(const std::string& name, int count) {
    ASSERT_TRUE(platform::create_folders(folder / name));
    for (int i = 0; i < count; ++i)
      write(fmt::format("{}/{}.jpg", name, i), media::fixtures::jpeg({32, 24}));
  }
  void write(const std::string& name, std::string_view bytes) {
    (void)platform::remove_file(folder / name);
    ASSERT_TRUE(platform::write_new_file(folder / name, bytes));
  }
  std::string all_in_terminal(const std::string& arguments, const char* locale) {
    return read_in_terminal(arguments + " --engine-dir .", folder, {{"LC_ALL", locale}});
  }
  // Its end, after the progress.
  std::string shown_in_terminal(const std::string& arguments, const char* locale) {
    std::string text = all_in_terminal(arguments, locale);
    const size_t progress = text.rfind("\x1b[K");
    return progress == text.npos ? text : text.substr(progress + 3);
  }
};

TEST_F(Failures, SayWhatWhichFileAndWhatNext) {
  make_photos("photos", 30);
  make_photos("few", 12);
  make_photos("trip/day1", 2);
  make_photos("damaged", 2);
  write("damaged/1.jpg", "no picture at all, whatever its name");
  make_photos("web", 2);
  write("web/1.jpg", "RIFF....WEBPVP8 ............");
  make_photos("copy", 2);
  const std::string whole = media::fixtures::jpeg({32, 24});
  write("copy/1.jpg", std::string_view(whole).substr(0, whole.size() - 8));
  make_photos("old", 2);
  write("old/caf\xe9.jpg", media::fixtures::jpeg({32, 24}));
  ASSERT_TRUE(platform::create_folders(folder / "phone"));
  write("phone/1.heic", "....ftypheic....");
  ASSERT_TRUE(platform::create_folders(folder / "videos"));
  write("videos/1.mp4", "....ftypisom....");
  write("notes.txt", "");
  write("captures.json", "{\"inputs");
  write("private.mp4", "");
  script(engines.ffprobe,
         "for file; do :; done; case $file in *private*) echo \"$file: Permission denied\" >&2 ;; "
         "*) echo \"$file: Invalid data found when processing input\" >&2 ;; esac; exit 1");
  ASSERT_TRUE(platform::create_folders(folder / "out/colmap_frames"));
  write("out/colmap_frames/1.jpg", "");

  const struct {
    std::string arguments;
    std::string english, chinese;  // "@" stands for the folder
  } cases[] = {
      {"generate gone.mp4",
       "This file or folder can't be found: @/gone.mp4\nPerhaps it was moved, renamed or deleted, "
       "or "
       "its drive isn't connected. Put it back, then try again.",
       "找不到这个文件或文件夹：@/"
       "gone.mp4\n它可能被移动、改名或删除，或者它所在的磁盘没有连接。请把它"
       "放回原处，然后再试一次。"},
      {"generate",
       "No capture is named.\nChoose MP4 or MOV videos, or folders of JPG or PNG pictures.",
       "没有指定素材。\n请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG 图片的文件夹。"},
      {"generate photos --quality High",
       "--quality takes one of {fast,balanced,high}\nRun with --help for more information.",
       "--quality 可以是 {fast,balanced,high} 之一\n用 --help 可以查看说明。"},
      {"extract photos", "OUTPUT is required", "必须写明 OUTPUT"},
      {"generate notes.txt",
       "This file can't be used here: @/notes.txt\nChoose MP4 or MOV videos, or folders of JPG or "
       "PNG "
       "pictures.",
       "这里不能使用这个文件：@/notes.txt\n请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG "
       "图片的文件夹。"},
      {"probe notes.txt", "This video can't be read: notes.txt\n", "无法读取这个视频：notes.txt\n"},
      {"extract private.mp4 frames",
       "You have no permission for this file or folder: private.mp4\nChange the permissions",
       "没有读写这个文件或文件夹的权限：private.mp4\n请在文件管理器中更改权限"},
      {"generate --input-manifest captures.json",
       "This list of captures can't be read: captures.json\nCorrect it, then try again: ",
       "无法读取这份素材清单：captures.json\n请更正它，然后再试一次："},
      {"generate --input-manifest photos",
       "This list of captures can't be read: photos\nIt is a folder. To use the pictures in it, "
       "leave --input-manifest away.",
       "无法读取这份素材清单：photos\n这是一个文件夹。要使用其中的图片，请不写 --input-manifest。"},
      {"generate photos/1.jpg",
       "This file can't be used here: @/photos/1.jpg\nChoose MP4 or MOV videos, or folders of JPG "
       "or "
       "PNG pictures.\nOne picture is not enough.",
       "这里不能使用这个文件：@/photos/1.jpg\n请选择 MP4 或 MOV 视频，或包含 JPG 或 PNG "
       "图片的文件夹。"
       "\n一张图片不够。"},
      {"generate few",
       "There are fewer than 30 pictures: @/few\nFewer than 30 pictures seldom make a good model; "
       "--accept-small-image-warning takes them as they are.",
       "图片少于 30 张：@/few\n少于 30 张图片很难生成好的模型；--accept-small-image-warning "
       "表示仍然使用"
       "它们。"},
      {"generate photos few", "There are fewer than 30 pictures: @/few\nFewer",
       "图片少于 30 张：@/few\n少于"},
      {"generate trip",
       "There are fewer than 2 JPG or PNG pictures here: @/trip\nThe pictures are in folders "
       "inside "
       "it. Choose these: @/trip/day1",
       "这里的 JPG 或 PNG 图片不到 2 张：@/trip\n图片在里面的文件夹中。请改为选择：@/trip/day1"},
      {"generate phone",
       "There are fewer than 2 JPG or PNG pictures here: @/phone\nThere are HEIC pictures, but "
       "only "
       "JPG and PNG can be used. Save them as JPG, then try again.",
       "这里的 JPG 或 PNG 图片不到 2 张：@/phone\n这里有 HEIC 图片，但只能使用 JPG 和 "
       "PNG。请将它们另存"
       "为 JPG，然后再试一次。"},
      {"generate videos",
       "There are fewer than 2 JPG or PNG pictures here: @/videos\nThis folder holds videos. "
       "Choose the videos themselves instead.",
       "这里的 JPG 或 PNG 图片不到 2 "
       "张：@/videos\n这个文件夹里是视频。请直接选择这些视频，而不是文件夹。"},
      {"generate damaged",
       "This picture can't be read: @/damaged/1.jpg\nCopy it again or remove it, then try again.",
       "无法读取这张图片：@/damaged/1.jpg\n请重新复制或移除它，然后再试一次。"},
      {"generate web",
       "This picture can't be read: @/web/1.jpg\nIt is really a WebP picture. Save it as JPG with "
       "a "
       "picture viewer, then try again.",
       "无法读取这张图片：@/web/1.jpg\n这其实是一张 WebP 图片。请用看图程序将它另存为 "
       "JPG，然后再试一次。"},
      {"generate copy",
       "This picture is incomplete; perhaps it was not copied to its end: @/copy/1.jpg\nCopy it "
       "again "
       "or remove it, then try again.",
       "这张图片不完整，可能没有复制完：@/copy/1.jpg\n请重新复制或移除它，然后再试一次。"},
      {"generate old",
       "This name has characters that can't be read: @/old/caf\uFFFD.jpg\nRename it, then try "
       "again.",
       "这个名称含有无法识别的字符：@/old/caf\uFFFD.jpg\n请重命名，然后再试一次。"},
      {"generate photos --gpu x",
       "The chosen graphics card can't be used.\nChoose another one.\n--gpu takes one of these: "
       "gpu-",
       "所选的显卡不可用。\n请选择另一块显卡。\n--gpu 可以是以下之一：gpu-"},
      {"generate photos --source-project 98d17f0b-eac3-45e5-966e-cd39d3a4cabc",
       "Were the new captures taken with the same settings as the originals?\n--camera-relation "
       "same: "
       "Same\n--camera-relation different: Different\n--camera-relation unsure: Not sure",
       "补拍素材与原素材的拍摄设置相同吗？\n--camera-relation same：相同\n--camera-relation "
       "different："
       "不同\n--camera-relation unsure：不确定"},
      {"extract photos out/second",
       "There are pictures in this folder already; they stay as they are: "
       "@/out/colmap_frames\nEach "
       "output needs a new folder of its own, as garden/frames and kitchen/frames are.",
       "这个文件夹中已有图片，它们会保持不变：@/out/"
       "colmap_frames\n每次输出都需要各自的新文件夹，例如 "
       "garden/frames 和 kitchen/frames。"},
      {"probe photos/1.jpg",
       "This video can't be read: photos/1.jpg\nPerhaps it was not copied to its end, or isn't a "
       "video. Copy it again, then try again.\nGive pictures as a whole folder: @/photos",
       "无法读取这个视频：photos/"
       "1.jpg\n它可能没有复制完，或者不是视频。请重新复制，然后再试一次。\n"
       "图片请以整个文件夹给出：@/photos"},
      {"generate photos few photos", "A capture was given twice. Remove one of the two: @/photos",
       "素材存在重复输入，请移除重复项：@/photos"},
  };
  const auto expected = [&](std::string text) {
    for (size_t at = 0; (at = text.find('@', at)) != text.npos;)
      text.replace(at, 1, folder.native());
    return testing::StartsWith(text);
  };
  for (const auto& [arguments, english, chinese] : cases) {
    EXPECT_THAT(shown_in_terminal(arguments, "en_GB.UTF-8"), expected(english)) << arguments;
    EXPECT_THAT(shown_in_terminal(arguments, "zh_CN.UTF-8"), expected(chinese)) << arguments;
  }
  EXPECT_THAT(all_in_terminal("generate photos --inspect", "en_GB.UTF-8"),
              testing::HasSubstr("Looking at the captures"));
  EXPECT_THAT(all_in_terminal("generate photos --inspect", "zh_CN.UTF-8"),
              testing::HasSubstr("正在分析素材"));
  EXPECT_THAT(all_in_terminal("generate photos --inspect", "C"),
              testing::HasSubstr("Looking at the captures"));
  // Programs that read along get the error's own words and nothing else.
  EXPECT_THAT(run_merivon({"generate", "gone.mp4", "--engine-dir", "."}, folder,
                          {{"LC_ALL", "en_GB.UTF-8"}})
                  .errors,
              testing::EndsWith("文件读写失败：No such file or directory\n"));
}

TEST_F(Failures, OfWorkThatHadBegunSayWhereItIs) {
  make_photos("photos", 30);
  EXPECT_THAT(
      shown_in_terminal("generate photos --projects-root projects", "en_GB.UTF-8"),
      testing::HasSubstr("\nWhat is finished stays in " + (folder / "projects/images-").native()));
}

TEST_F(Failures, HealthTellsWhyACardIsNotUsed) {
  trainer("brush-cli 1.0.0", kTrainerHelp,
          "AdapterInfo { name: \"CPU\", device_type: IntegratedGpu, driver: \"cpu\" }, "
          "RefusedAdapter { name: \"A\", driver_info: \"1\", reason: MemoryFull }");
  const std::string all = all_in_terminal("health", "en_GB.UTF-8");
  EXPECT_THAT(all,
              testing::HasSubstr("\"detail\": \"KestranoBrush kestrano-v1.0.0 can be started"));
  EXPECT_THAT(all,
              testing::EndsWith("\nThe graphics card A (1) isn't used: its memory is full. Close "
                                "other programs that use it, then check again.\n"));
}

TEST_F(Failures, AProjectThatWasCopiedHereIsFound) {
  make_photos("later", 30);
  const pipeline::TestSource source(folder);
  EXPECT_TRUE(project::update_app_settings([&](project::AppSettings& settings) {
    settings.projects_root = source.paths.root.parent_path();
    return true;
  }));
  EXPECT_TRUE(project::update_project_index([](auto& entries) {
    entries.clear();
    return true;
  }));
  const std::string add = "generate later --camera-relation same --source-project ";
  EXPECT_THAT(shown_in_terminal(add + source.paths.id.text(), "en_GB.UTF-8"),
              testing::StartsWith("What is the current model like?\n--model-condition good: "
                                  "Preserve the original result and add detail\n"));
}

}  // namespace
}  // namespace torvane
