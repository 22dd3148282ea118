#include "presets/current_config.h"

#include <barrier>

#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::presets {
namespace {

using testing::HasSubstr;

json::Value document_with_minimum_frames(int frames) {
  json::Value document = current_pipeline_config()->document;
  document.find("shared")->set("minimumFrames", frames);
  return document;
}

TEST(CurrentConfig, AFileReplacesTheBuiltInDocument) {
  const platform::TemporaryFolder folder;
  const auto file = [&](std::string_view name, std::string_view content) {
    EXPECT_TRUE(platform::write_new_file(folder.path() / name, content));
    return folder.path() / name;
  };
  const auto refusal = [](const Path& path) { return load_pipeline_config(path).error().detail(); };
  const std::string text = json::pretty_text(document_with_minimum_frames(61)).value();
  EXPECT_EQ(load_pipeline_config(file("good", text)).value()->shared.minimum_frames, 61u);

  EXPECT_EQ(refusal(folder.path() / "none"), "Cannot read pipeline optimization config " +
                                                 (folder.path() / "none").string() +
                                                 ": No such file or directory");
  EXPECT_EQ(refusal(folder.path()), "Invalid pipeline optimization config " +
                                        folder.path().string() + ": not a regular file");
  EXPECT_THAT(refusal(file("large", text + std::string(1 << 20, ' '))),
              HasSubstr("large: larger than 1048576 bytes"));
  EXPECT_THAT(refusal(file("cut", text.substr(0, 500))),
              HasSubstr("Invalid pipeline optimization config"));
}

TEST(CurrentConfigDeathTest, ARefusedFileEndsTheProgram) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // a new process, which has loaded nothing yet
  const platform::TemporaryFolder folder;
  const Path file = folder.path() / "config.json";
  ASSERT_TRUE(platform::write_new_file(file, R"({"schemaVersion":1,"brushRefineEvry":1})"));
  EXPECT_EXIT(
      {
        setenv("KESTRANO_PIPELINE_CONFIG", file.c_str(), 1);
        (void)initialize_pipeline_config();
        (void)platform::remove_tree(folder.path());  // the end comes without destructors
        current_pipeline_config();
      },
      testing::ExitedWithCode(1), "unknown field `brushRefineEvry`");
}

TEST(CurrentConfig, SavedCopies) {
  const PipelineConfig current = current_pipeline_config();
  EXPECT_EQ(resolve_saved_pipeline_config(std::nullopt), current);
  // Documents are kept with sorted members.
  EXPECT_EQ(resolve_saved_pipeline_config(json::to_value(current->document).value()), current);

  json::Value other = document_with_minimum_frames(61);
  other.set("later", true);
  const PipelineConfig resolved = resolve_saved_pipeline_config(other);
  EXPECT_EQ(resolved->shared.minimum_frames, 61u);
  EXPECT_EQ(resolved->document, other);

  testing::internal::CaptureStderr();
  const auto unusable = json::read<json::Value>(R"({"schemaVersion":9,"x":1})");
  EXPECT_EQ(resolve_saved_pipeline_config(*unusable), current);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              HasSubstr("Saved pipeline configuration cannot be used, taking the configuration in "
                        "force: Unsupported pipeline optimization schema version: 9"));
}

TEST(CurrentConfig, RunsAtTheSameTimeReadTheirOwnValues) {
  std::barrier both(2);
  const auto run = [&](int frames) {
    const auto config = resolve_saved_pipeline_config(document_with_minimum_frames(frames));
    return std::jthread([&both, config, frames] {
      const auto scope = enter_config_scope(config);
      both.arrive_and_wait();
      const auto expect_own = [&] {
        EXPECT_EQ(current_pipeline_config()->shared.minimum_frames, frames);
      };
      EXPECT_TRUE(parallel_for(
          20, {},
          [&](size_t) -> Result<> {
            expect_own();
            return {};
          },
          4));
      start_worker(expect_own).join();
      {
        const auto inner = enter_config_scope(load_pipeline_config(std::nullopt).value());
        EXPECT_EQ(current_pipeline_config()->shared.minimum_frames, 60u);
      }
      expect_own();
      both.arrive_and_wait();
    });
  };
  const std::jthread first = run(61), second = run(62);
  EXPECT_EQ(current_pipeline_config()->shared.minimum_frames, 60u);
}

}  // namespace
}  // namespace torvane::presets
