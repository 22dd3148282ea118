#include "engines/ffprobe.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "json/json.h"
#include "platform/temporary_folder.h"

namespace torvane::engines {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

std::string facts(std::string_view stream, std::string_view duration = "10.0") {
  const auto info = validate_video_info(fmt::format(
      R"({{"streams":[{{"width":8,"height":4,"avg_frame_rate":"2997/100"{}}}],"format":{{"duration":"{}"}}}})",
      stream, duration));
  return info ? *json::compact_text(*info) : info.error().text();
}

TEST(VideoFacts, ComeFromTheFirstStream) {
  EXPECT_EQ(
      facts(
          R"(,"pix_fmt":"YUVA420P","tags":{"rotate":"90"},"side_data_list":[{},{"rotation":-90}])"),
      R"({"duration":10.0,"width":8,"height":4,"fps":29.97,"totalFrames":300,"codec":"unknown",)"
      R"("rotation":-90,"pixelFormat":"YUVA420P","hasAlpha":true})");
  EXPECT_THAT(facts(R"(,"nb_frames":"+120","tags":{"rotate":"+270"})"),
              testing::AllOf(HasSubstr(R"("totalFrames":120)"), HasSubstr(R"("rotation":270)")));
  for (const char* alpha : {"yuva420p", "gbrap10le", "pal8", "ya16le", "yaf32le", "argb"})
    EXPECT_THAT(facts(fmt::format(R"(,"pix_fmt":"{}")", alpha)), HasSubstr(R"("hasAlpha":true)"));
  for (const char* opaque : {"yuv420p", "gbr24p", "ya", ""})
    EXPECT_THAT(facts(fmt::format(R"(,"pix_fmt":"{}")", opaque)), HasSubstr(R"("hasAlpha":false)"));
}

TEST(VideoFacts, HaveSquarePixels) {
  const std::pair<std::string, std::string> cases[] = {
      {"2:1", "16"}, {"5:8", "5"}, {"1:1", "8"},      {"0:1", "8"},
      {"N/A", "8"},  {"9:1", "8"}, {"1217:1216", "8"}};
  for (const auto& [ratio, width] : cases)
    EXPECT_THAT(facts(fmt::format(R"(,"sample_aspect_ratio":"{}")", ratio)),
                HasSubstr(fmt::format(R"("width":{},"height":4)", width)))
        << ratio;
}

TEST(VideoFacts, UnusableVideosHaveTheirReason) {
  const std::pair<std::string, std::string> reports[] = {
      {R"({"streams":[]})", "视频无效：文件中没有视频轨道"},
      {R"({"streams":[{}],"format":{"duration":"N/A"}})", "视频无效：无法读取视频时长"},
      {R"({"streams":[{}],"format":{"duration":"0.2"}})", "视频无效：视频太短，至少需要 0.25 秒"},
      {R"({"streams":[{}],"format":{"duration":"1"}})", "视频无效：视频宽度无效"},
      {R"({"streams":[{"width":1,"height":0}],"format":{"duration":"1"}})",
       "视频无效：视频高度无效"},
      {R"({"streams":[{"width":1,"height":1,"avg_frame_rate":"0/1","r_frame_rate":"25/1"}],"format":{"duration":"1"}})",
       "视频无效：视频 FPS 无效"},
      {R"({"streams":[{"width":1,"height":1,"avg_frame_rate":"0/0","r_frame_rate":"1/1"}],"format":{"duration":"0.25"}})",
       "视频无效：无法估算视频画面数量"},
      {R"({"streams":[{"width":1,"width":1}]})", "无法解析引擎输出：duplicate field `width`"},
  };
  for (const auto& [report, text] : reports)
    EXPECT_THAT(validate_video_info(report).error().text(), StartsWith(text)) << report;
}

TEST(Ffprobe, FailuresTellWhatHappened) {
  const platform::TemporaryFolder folder;
  const Path video = folder.path() / "v.mp4", program = folder.path() / "ffprobe";
  ASSERT_TRUE(platform::write_new_file(video, "x"));
  const auto answer = [&](std::string_view script) {
    EXPECT_TRUE(platform::remove_file(program));
    EXPECT_TRUE(platform::write_new_file(program, fmt::format("#!/bin/sh\n{}\n", script)));
    std::filesystem::permissions(program, std::filesystem::perms::owner_all);
    process::RunContext run;
    return probe_video_info({.ffprobe = program}, video, run).error().text();
  };
  EXPECT_THAT(
      answer("echo '{\"streams\":'"),
      testing::AllOf(StartsWith("无法解析引擎输出："),
                     testing::EndsWith("\nffprobe_output=invalid_json\nstdout_bytes=12\n"
                                       "stdout_complete=true\nexit_code: Some(0) (0x00000000)")));
  EXPECT_EQ(
      answer("echo broken >&2; exit 3"),
      "外部进程执行失败：FFprobe 视频分析失败，退出码 3，引擎 " + program.native() + "\nbroken");
  EXPECT_THAT(answer("kill -9 $$"), HasSubstr("退出码 N/A"));
  EXPECT_THAT(answer("exit 127"), StartsWith("本地处理引擎无法启动："));
  process::RunContext run;
  EXPECT_EQ(probe_video_info({.ffprobe = program}, folder.path(), run).error().kind(),
            Error::Kind::kUnsupportedPath);
}

}  // namespace
}  // namespace torvane::engines
