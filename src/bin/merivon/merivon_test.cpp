// merivon as a user runs it: the program, its output and its exit status.
#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/text.h"
#include "base/threads.h"
#include "bin/merivon/test_merivon.h"
#include "engines/engine_paths.h"
#include "json/json.h"
#include "media/pictures/picture_fixtures.h"
#include "platform/temporary_folder.h"
#include "platform/test_processes.h"
#include "process/engine_process.h"

namespace torvane {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;
using testing::StartsWith;

class Merivon : public testing::Test {
 protected:
  Outcome merivon(std::vector<std::string> arguments) {
    return run_merivon(std::move(arguments), folder, environment);
  }
  // A video with the numbers of its frames.
  void make_video(const std::string& name, int seconds, std::vector<std::string> options = {}) {
    std::vector<std::string> arguments = {
        "-v",     "error",   "-f",
        "lavfi",  "-i",      fmt::format("testsrc=s=320x240:r=30:d={}", seconds),
        "-c:v",   "libx264", "-pix_fmt",
        "yuv420p"};
    arguments.insert(arguments.end(), options.begin(), options.end());
    arguments.push_back((folder / name).native());
    const auto made = process::run_engine_process(
        {.executable = engines::resolve_engine_dir().ffmpeg, .arguments = arguments}, run);
    ASSERT_TRUE(made && made->success());
  }

  // In "engines": an ffprobe that never ends by itself, and a video for it.
  void make_hanging_engine() {
    const Path engine = folder / "engines/ffmpeg/ffprobe";
    ASSERT_TRUE(platform::create_folders(engine.parent_path()));
    // It tells its number last: while a shell starts another program, it can't be stopped.
    ASSERT_TRUE(platform::write_new_file(engine, "#!/bin/sh\nsleep 300 & sleep 300 &\necho $$ >'" +
                                                     (folder / "pid").native() + "'\nwait\n"));
    std::filesystem::permissions(engine, std::filesystem::perms::owner_all);
    ASSERT_TRUE(platform::write_new_file(folder / "a.mp4", "x"));
  }
  // Its process, which leads a group, once it runs.
  int hanging_engine() {
    const auto id = [&] { return platform::read_file(folder / "pid").value_or(""); };
    wait_until([&] { return id().ends_with('\n'); });
    return std::atoi(id().c_str());
  }

  platform::TemporaryFolder temporary;
  const Path folder = temporary.path();
  std::vector<std::pair<std::string, std::string>> environment;
  process::RunContext run;
};

TEST_F(Merivon, IsCalledWronglyWithStatusTwo) {
  const std::vector<std::vector<std::string>> calls = {
      {},
      {"unknown"},
      {"probe"},
      {"probe", "a", "b"},
      {"probe", "a", "--engine-dir", ""},
      {"health", "probe", "a"},
      {"health", "--version"},
      {"health", "--quality", "fast"},
      {"plan", "a", "--quality", "Balanced"},
      {"plan", "a", "--quality", "fast", "--quality", "fast"},
      {"plan", "a", "--auto-retry", "yes"},
      {"plan", "a", "--frame-sampling-ratio", "x"},
      {"plan", "a", "--frame-sampling-ratio", "0.5", "--frame-sampling-fps", "1"},
      {"generate", "--inspect", "--inspect"},
      {"generate", "--inspect=no"},
      {"generate", "a.mp4", ""},
      {"generate", "--images", "x"},
      {"generate", "--colmap-model", "x"},
      {"generate", "a.mp4", "--input-manifest", "m"},
      {"generate", "--colmap-model", "x", "--images", "y", "--input-manifest", "m"},
      {"generate", "a.mp4", "--source-project", "5"},
      {"generate", "a.mp4", "--camera-relation", "maybe"},
  };
  for (const auto& call : calls) {
    const Outcome outcome = merivon(call);
    EXPECT_EQ(outcome.status, 2) << join(call, " ");
    EXPECT_EQ(outcome.output, "");
    EXPECT_NE(outcome.errors, "");
  }
}

TEST_F(Merivon, ExplainsItself) {
  EXPECT_EQ(merivon({"--version"}).output, "merivon 0.9.1\n");
  EXPECT_EQ(merivon({"-V"}).status, 0);
  for (const std::vector<std::string>& call :
       std::vector<std::vector<std::string>>{{"--help"}, {"-h"}, {"help"}}) {
    const Outcome outcome = merivon(call);
    EXPECT_EQ(outcome.status, 0);
    EXPECT_THAT(outcome.output, HasSubstr("Torvane local pipeline CLI"));
    EXPECT_EQ(outcome.errors, "");
  }
  const std::string help = merivon({"help", "plan"}).output;
  EXPECT_EQ(help, merivon({"plan", "--help"}).output);
  EXPECT_THAT(help, HasSubstr("Fraction of source frames"));
}

TEST_F(Merivon, ChecksTheEngines) {
  const Outcome ready = merivon({"health"});
  EXPECT_EQ(ready.status, 0);
  const auto checks = json::read<json::Value>(ready.output);
  ASSERT_TRUE(checks) << ready.output;
  ASSERT_EQ(checks->array()->size(), 4u);
  for (const json::Value& check : *checks->array())
    EXPECT_EQ(*check.find("canStart"), json::Value(true)) << ready.output;

  const Outcome empty = merivon({"--engine-dir", ".", "health"});
  EXPECT_EQ(empty.status, 0);
  EXPECT_THAT(empty.errors, HasSubstr("/brush/brush_app\n")) << "also for who reads no JSON";
  EXPECT_EQ(merivon({"health", "--engine-dir", "."}).output, empty.output);
  const auto missing = json::read<json::Value>(empty.output);
  ASSERT_EQ(missing->array()->size(), 4u);
  for (const json::Value& check : *missing->array())
    EXPECT_EQ(*check.find("exists"), json::Value(false));
}

TEST_F(Merivon, ProbesAndPlansVideos) {
  make_video("it's 50% 花园.mp4", 10);
  const Outcome probe = merivon({"probe", "it's 50% 花园.mp4"});
  EXPECT_EQ(probe.output, R"({
  "duration": 10.0,
  "width": 320,
  "height": 240,
  "fps": 30.0,
  "totalFrames": 300,
  "codec": "h264",
  "rotation": 0,
  "pixelFormat": "yuv420p",
  "hasAlpha": false
}
)") << probe.errors;
  EXPECT_EQ(merivon({"plan", "it's 50% 花园.mp4", "--quality", "fast"}).output, R"({
  "retentionRatio": 0.2,
  "samplingFps": 6.0,
  "estimatedFrames": 60,
  "rescueMaxFrames": 72,
  "bridgeSourceFrames": 300,
  "minimumFrameOverrideApplied": true
}
)");
  const Outcome refused = merivon({"plan", "missing", "--frame-sampling-ratio", "0.0005"});
  EXPECT_EQ(refused.status, 1);
  EXPECT_EQ(refused.output, "");
  EXPECT_THAT(refused.errors, HasSubstr("Invalid generation policy"));
  EXPECT_EQ(merivon({"probe", "missing.mp4"}).errors, "不支持的文件路径：missing.mp4\n");
}

TEST_F(Merivon, PlansWhatItWouldExtract) {
  make_video("whole.mp4", 10, {"-metadata", "comment=" + std::string(100'000, 'x')});
  const auto cut = process::run_engine_process(
      {.executable = engines::resolve_engine_dir().ffmpeg,
       .arguments = {"-v", "error", "-ss", "7", "-i", (folder / "whole.mp4").native(), "-c", "copy",
                     (folder / "cut.mp4").native()}},
      run);
  ASSERT_TRUE(cut && cut->success());
  EXPECT_THAT(merivon({"plan", "cut.mp4"}).output, HasSubstr("\"bridgeSourceFrames\": 90,"));
}

TEST_F(Merivon, PlansAndPreparesPhotos) {
  const Path photos = folder / "photos";
  ASSERT_TRUE(platform::create_folders(photos));
  for (int i = 0; i < 40; ++i)
    ASSERT_TRUE(platform::write_new_file(photos / fmt::format("IMG {}.jpg", i),
                                         media::fixtures::jpeg({32, 24})));
  EXPECT_EQ(merivon({"plan", "photos"}).output, R"({
  "retentionRatio": 1.0,
  "samplingFps": 0.0,
  "estimatedFrames": 40,
  "rescueMaxFrames": 40,
  "minimumFrameOverrideApplied": false
}
)");
  EXPECT_EQ(merivon({"extract", "photos", "work/frames/"}).output,
            "prepared 40 images in work/frames/ and 0 masks in work/masks\n");
  EXPECT_EQ(platform::list_folder(folder / "work/colmap_frames")->size(), 40u);
  EXPECT_EQ(platform::list_folder(folder / "work")->size(), 2u);
  for (const char* made : {"work/frames/frame_000001.jpg", "work/colmap_frames/frame_000001.jpg"})
    EXPECT_FALSE(platform::file_status(folder / made)
                     ->same_file(*platform::file_status(photos / "IMG 0.jpg")))
        << "who edits it must not change the photo";
  EXPECT_THAT(merivon({"extract", "photos", "photos"}).errors, HasSubstr("中已有图像"));
  std::filesystem::copy(folder / "work/frames", folder / "work/colmap_frames/more");
  EXPECT_THAT(merivon({"plan", "work/colmap_frames"}).errors,
              HasSubstr("不会使用：work/colmap_frames/more"));
  EXPECT_EQ(platform::list_folder(folder / "photos")->size(), 40u);

  for (const std::string no_output : {">/dev/full", ">&-"}) {
    const auto ran =
        process::run_engine_process({.executable = "/bin/sh",
                                     .arguments = {"-c", "'" MERIVON "' plan photos " + no_output},
                                     .working_directory = folder},
                                    run);
    EXPECT_EQ(ran->termination.exit_code, 1);
    EXPECT_THAT(ran->standard_error, StartsWith("文件读写失败："));
  }
}

TEST_F(Merivon, AFailedPreparationLeavesNothing) {
  ASSERT_TRUE(platform::create_folders(folder / "photos"));
  std::string png = media::fixtures::png({8, 8}, 8, 6, std::string(32, 'x'));
  ASSERT_TRUE(platform::write_new_file(folder / "photos/1.png", png));
  png[png.size() - 20] ^= 1;  // in the pixels
  ASSERT_TRUE(platform::write_new_file(folder / "photos/2.png", png));
  EXPECT_THAT(merivon({"extract", "photos", "work/frames"}).errors, HasSubstr("photos/2.png"));
  EXPECT_FALSE(platform::path_exists(folder / "work"));

  ASSERT_TRUE(platform::remove_file(folder / "photos/2.png"));
  std::filesystem::copy_file(folder / "photos/1.png", folder / "photos/2.png");
  EXPECT_THAT(merivon({"extract", "photos", "work/masks"}).errors, HasSubstr("必须使用不同的"));
  // The frames, which come last, have no place.
  ASSERT_TRUE(platform::create_folders(folder / "work"));
  std::filesystem::create_symlink("nowhere", folder / "work/frames");
  EXPECT_EQ(merivon({"extract", "photos", "work/frames"}).status, 1);
  EXPECT_EQ(platform::list_folder(folder / "work"), (std::vector<std::string>{"frames"}));
}

TEST_F(Merivon, ExtractsFrames) {
  make_video("a.mp4", 3);
  media::fixtures::turn_video(folder / "a.mp4");
  const Outcome outcome = merivon({"extract", "a.mp4", "frames", "--quality", "fast"});
  EXPECT_EQ(outcome.output, "extracted 60 frames to frames\n") << outcome.errors;
  EXPECT_EQ(outcome.errors, "");
  EXPECT_EQ(platform::list_folder(folder / "frames")->size(), 60u);
  EXPECT_THAT(merivon({"extract", "a.mp4", "frames"}).errors, HasSubstr("中已有图像"));
  EXPECT_THAT(
      merivon({"extract", "a.mp4", "x", "--engine-dir", "none"}).errors,
      StartsWith("找不到本地处理引擎：" + (folder / "none/ffmpeg/ffprobe").native() + "\n"));
}

TEST_F(Merivon, TakesAnyNameForACapture) {
  // None of them exists, but each is a path and no wrong call.
  const std::vector<std::vector<std::string>> inputs = {
      {"a.mp4"}, {"[]"}, {"a.mp4", "--", "b.mp4"}, {"--", "--gpu", "plan"}};
  for (std::vector<std::string> call : inputs) {
    call.insert(call.begin(), "generate");
    EXPECT_EQ(merivon(call).status, 1) << call.back();
  }
}

TEST_F(Merivon, PausesAndStopsWithItsEngines) {
  make_hanging_engine();
  std::atomic<int> program = 0;
  const auto start = std::chrono::steady_clock::now();
  const auto interrupt = start_worker([&] {
    const int engine_process = hanging_engine();
    wait_until([&] { return program != 0; });
    kill(program, SIGTSTP);
    wait_until([&] {
      return platform::process_state(program) == 'T' &&
             platform::process_state(engine_process) == 'T';
    });
    kill(program, SIGCONT);
    wait_until([&] { return platform::process_state(engine_process) != 'T'; });
    kill(program, SIGINT);
  });
  const auto ran = process::run_engine_process(
      {.executable = MERIVON,
       .arguments = {"probe", "a.mp4", "--engine-dir", "engines"},
       .working_directory = folder,
       .observer =
           [&](const process::ProcessEvent& event) {
             if (const auto* started = std::get_if<process::Started>(&event))
               program = started->process_id;
           }},
      run);
  ASSERT_TRUE(ran);
  EXPECT_EQ(ran->termination.signal, SIGINT);
  EXPECT_LT(std::chrono::steady_clock::now() - start, 60s);
  const int group = hanging_engine();
  wait_until([&] { return kill(-group, 0) != 0; });  // the engine's processes are gone
}

TEST_F(Merivon, LeavesNoEngineWhenWhoeverStartedItIsKilled) {
  make_hanging_engine();
  const pid_t starter = fork();
  if (starter == 0) {
    merivon({"probe", "a.mp4", "--engine-dir", "engines"});
    _exit(0);
  }
  const int engine_process = hanging_engine();
  EXPECT_TRUE(platform::is_running(engine_process));
  kill(starter, SIGKILL);
  waitpid(starter, nullptr, 0);
  EXPECT_TRUE(platform::ends(engine_process));
}

TEST_F(Merivon, RefusesABrokenConfiguration) {
  ASSERT_TRUE(platform::write_new_file(folder / "config.json",
                                       R"({"schemaVersion":1,"brushRefineEvry":1})"));
  environment = {{"KESTRANO_PIPELINE_CONFIG", "config.json"}};
  const Outcome outcome = merivon({"plan", "a.mp4"});
  EXPECT_EQ(outcome.status, 1);
  EXPECT_THAT(outcome.errors, HasSubstr("unknown field `brushRefineEvry`"));
}

}  // namespace
}  // namespace torvane
