#include <gtest/gtest.h>

#include <cstdlib>

#include "base/engine_failure.h"
#include "base/failure_name.h"
#include "json/json.h"
#include "wording/failure.h"
#include "wording/older_messages.h"
#include "wording/template.h"
#include "wording/test_failures.h"

namespace torvane::wording {
namespace {

using enum Language;

TEST(Dictionary, TranslatesWhatTheProgramHasPutIn) {
  const std::pair<std::string, std::string> texts[] = {
      {"正在匹配图像", "Matching pictures"},
      {"已提取 12 帧", "12 pictures were taken"},
      {"正在准备训练图片：全景图片 1/2，六面图片 3/12",
       "Preparing the training pictures: panoramas 1/2, their faces 3/12"},
      {"视频无效：无法读取视频时长", "The video can't be used: its length can't be read"},
      {"A 1 · DiscreteGpu(0) · 已启用 A 1（驱动 535）",
       "A 1 · DiscreteGpu(0) · A 1 is used (driver 535)"},
      {"第一行\n全部处理完成\n", "第一行\nEverything is done\n"},
      // The user's files keep their names.
      {"无法读取图片头 /照片/全景图片：{}", "The picture /照片/全景图片 can't be read: {}"},
      {"/a b/c", "/a b/c"},
      {"图片序列分辨率不一致：40×30、19×10。请把每种尺寸的图片放入各自的文件夹，再一起选择。",
       "The pictures have different sizes: 40×30, 19×10. Put those of each size into a folder of "
       "their own, then choose all of them together."},
  };
  for (const auto& [source, english] : texts) {
    EXPECT_EQ(translated(source, kEnglish), english);
    EXPECT_EQ(translated(source, kChinese), source);
  }
}

TEST(Dictionary, QuestionsHaveTheirNumberInBothLanguages) {
  const LocalizedText few = localized_text("dialog.smallSequence", 12);
  EXPECT_THAT(few.chinese, testing::StartsWith("该文件夹仅包含 12 张图片，"));
  EXPECT_THAT(few.english, testing::StartsWith("This folder contains only 12 images."));
  EXPECT_EQ(localized_text("dialog.smallSequenceTitle", 1).english, "Not enough images");
  EXPECT_EQ(*json::compact_text(localized_text("no such key", 1)), R"({"zh-CN":"","en":""})");
}

TEST(Dictionary, TheLocaleNamesTheLanguage) {
  const auto with = [](const char* all, const char* lang) {
    setenv("LC_ALL", all, 1);
    setenv("LANG", lang, 1);
    const auto language = system_language();
    unsetenv("LC_ALL");
    unsetenv("LANG");
    return language;
  };
  EXPECT_EQ(with("", "zh_CN.UTF-8"), kChinese);
  EXPECT_EQ(with("en_GB.UTF-8", "zh_CN.UTF-8"), kEnglish);
  EXPECT_EQ(with("", "de_DE"), kEnglish);
  EXPECT_EQ(with("C.UTF-8", "zh_CN.UTF-8"), kEnglish);
  EXPECT_EQ(with("", ""), kEnglish);
  setenv("LANGUAGE", "de:zh_CN:en", 1);
  EXPECT_EQ(with("", "en_GB.UTF-8"), kChinese);
  EXPECT_EQ(with("C.UTF-8", ""), kEnglish);
  unsetenv("LANGUAGE");
}

TEST(Failure, SaysWhatWhichFileAndWhatNext) {
  for (const auto& [error, english, chinese] : failure_cases()) {
    EXPECT_EQ(explain(error, kEnglish).text(), english);
    EXPECT_EQ(explain(error, kChinese).text(), chinese);
    const StoredFailure told{"", error.text(), error.facts()};
    EXPECT_EQ(explain(told, kEnglish).text(), english) << "as a page asks for it";
    EXPECT_EQ(explain(Error::message(told.message).with_facts(*told.facts), kEnglish).text(),
              english);
  }
}

TEST(Failure, EveryNameHasAnExplanation) {
  const std::set<std::string_view> only_recognised = {
      "unusable_captures", "other_database", "other_keypoints", "lost_import", "export_runs"};
  for (const std::string_view name : enum_names(FailureName())) {
    const Failure told = explain({"", "x", FailureFacts{.names = {std::string(name)}}}, kEnglish);
    EXPECT_EQ(told.sentence == "x.", only_recognised.contains(name)) << name;
  }
}

TEST(Failure, NoEngineIsBlamedForADamagedDocument) {
  const ServiceError refused[] = {Error::unparsable("invalid type"),
                                  ServiceError::of("INVALID_DATA", "missing field `id`")};
  for (const ServiceError& failure : refused)
    EXPECT_EQ(explain(failure, kEnglish).sentence, "A file of the project is damaged.");
  const Error later = named(FailureName::kOtherVersion, Error::unparsable("unknown recipe"));
  EXPECT_THAT(explain(later, kEnglish).sentence, testing::StartsWith("Another version"));
}

TEST(Failure, IsReadFromWhatEarlierVersionsHaveKept) {
  const struct {
    std::string code, kept, message, english;
  } cases[] = {
      {"pipeline_failed", "能连接的图片太少\npath=/a/b.mp4\nfound=missing_video\nadvice=Do this.",
       "能连接的图片太少",
       "A part of this video hasn't joined the model. More of its pictures would help, but it "
       "can't "
       "be found: /a/b.mp4\nPut it back or connect its drive, then continue. You can continue "
       "without it, but the model will lack that part.\nDo this."},
      {"TASK_ERROR", "外部进程执行失败：INVALID_DATA: missing field `id`",
       "外部进程执行失败：INVALID_DATA: missing field `id`",
       "A file of the project is damaged.\nRestore it from a backup, or make the model again."},
      {"pipeline_failed", "文件读写失败：No space left on device\npath=/models",
       "文件读写失败：No space left on device",
       "The disk is full: /models\nFree some space, then try again."},
      {"", "外部进程执行失败：任务不存在", "外部进程执行失败：任务不存在",
       "There is no such task."},
      {"TASK_ERROR", "FFprobe 视频分析失败\n/a/b.mp4: Permission denied\npath=/a/b.mp4",
       "FFprobe 视频分析失败\n/a/b.mp4: Permission denied",
       "You have no permission for this file or folder: /a/b.mp4\nChange the permissions in the "
       "file "
       "manager, or choose another folder, then try again."},
  };
  for (const auto& [code, kept, message, english] : cases) {
    StoredFailure failure{code, kept};
    EXPECT_TRUE(take_facts(failure.message, failure.facts));
    EXPECT_EQ(failure.message, message);
    EXPECT_EQ(explain(failure, kEnglish).text(), english);
    EXPECT_FALSE(take_facts(failure.message, failure.facts));
  }
}

TEST(Failure, CanBeCarriedToPages) {
  const StoredFailure stored{"pipeline_failed", "文件读写失败：Permission denied",
                             FailureFacts{.names = {"PermissionDenied"}, .file = "/models"}};
  EXPECT_EQ(
      *json::compact_text(explain(stored, kEnglish)),
      R"({"code":"pipeline_failed","sentence":"You have no permission for this file or folder: /models",)"
      R"("nextStep":"Change the permissions in the file manager, or choose another folder, then try again.",)"
      R"("actions":["showFolder","continue"],"file":"/models",)"
      R"("details":"A file could not be read or written: Permission denied"})");
  const Error broken =
      Error::engine_start("Brush", "KestranoBrush CLI 参数检查失败，缺失参数：--x");
  EXPECT_EQ(explain(broken, kEnglish).details,
            "A processing engine can't be started: Brush (The trainer lacks these options: --x)");
  // The sentence is all that there is.
  EXPECT_EQ(explain(Error::message("任务不存在").about("/a"), kEnglish).details, "");
  EXPECT_EQ(explain(StoredFailure{"", "任务不存在\nexit_code=1"}, kEnglish).details,
            "There is no such task\nexit_code=1");
}

}  // namespace
}  // namespace torvane::wording
