#include "activity/registered_log.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/temporary_folder.h"

namespace torvane::activity {
namespace {

using testing::ElementsAre;
using testing::Key;

class RegisteredLogs : public testing::Test {
 protected:
  RegisteredLogs() { std::filesystem::create_directories(logs / "sub"); }

  RegisteredLog describe(const Path& file, uint64_t start = 0) {
    const auto log = describe_log_file(logs, file, start);
    EXPECT_TRUE(log) << log.error().text();
    return log.value_or(RegisteredLog{});
  }
  void write(const Path& file, std::string_view text) {
    (void)platform::remove_file(file);
    ASSERT_TRUE(platform::write_new_file(file, text));
  }

  platform::TemporaryFolder temporary;
  const Path logs = *platform::real_path(temporary.path()) / "project/logs";
  RunLogs run;
};

TEST_F(RegisteredLogs, HaveOneEntryForEachFile) {
  write(logs / "colmap.log", "0123456789");
  write(logs / "sub/colmap.log", "");
  register_run_log(run, describe(logs / "colmap.log", 10));
  register_run_log(run, describe(logs / "sub/colmap.log"));
  EXPECT_THAT(run, ElementsAre(Key("colmap"), Key("colmap-ce1d4491f4d2")));

  run["colmap"].end = 12;
  register_run_log(run, describe(logs / "colmap.log", 50));
  EXPECT_EQ(run.size(), 2u);
  EXPECT_EQ(run["colmap"].start, 10u);
  EXPECT_EQ(run["colmap"].end, 12u);

  run["colmap"].file_id = "64512:" + run["colmap"].file_id;  // of an earlier version
  register_run_log(run, describe(logs / "colmap.log", 50));
  EXPECT_EQ(run["colmap"].start, 10u);

  RegisteredLog replaced = describe(logs / "colmap.log", 50);
  replaced.file_id = "another";
  register_run_log(run, replaced);
  EXPECT_EQ(run["colmap"], replaced);
}

TEST_F(RegisteredLogs, EndWithTheirRun) {
  write(logs / "colmap.log", "of this run");
  register_run_log(run, describe(logs / "colmap.log"));
  close_run_logs(run);
  EXPECT_EQ(run["colmap"].end, 11u);
  ASSERT_TRUE(platform::File::append(logs / "colmap.log")->write("of the next"));
  close_run_logs(run);
  EXPECT_EQ(run["colmap"].end, 11u);
}

TEST_F(RegisteredLogs, AreOnlyWhatTheProjectHolds) {
  write(logs / (std::string(64, 'a') + ".log"), "");
  describe(logs / (std::string(64, 'a') + ".log"));
  write(logs / (std::string(65, 'a') + ".log"), "");
  EXPECT_EQ(describe_log_file(logs, logs / (std::string(65, 'a') + ".log"), 0).error().code,
            "INVALID_LOG_SOURCE");
  write(logs / "caf\xE9.log", "");
  EXPECT_EQ(describe_log_file(logs, logs / "caf\xE9.log", 0).error().code, "INVALID_LOG_SOURCE");
  EXPECT_EQ(describe_log_file(logs, logs / "missing.log", 0).error().code, "IO_ERROR");

  write(temporary.path() / "secret", "");
  std::filesystem::create_symlink(temporary.path() / "secret", logs / "link.log");
  EXPECT_EQ(describe_log_file(logs, logs / "link.log", 0).error().message, "日志文件不属于该任务");

  write(logs / "colmap.log", "");
  const RegisteredLog log = describe(logs / "colmap.log");
  std::filesystem::rename(logs, temporary.path() / "moved");
  std::filesystem::create_symlink(temporary.path() / "moved", logs);
  EXPECT_EQ(describe_log_file(logs, logs / "colmap.log", 0).error().message, "日志目录不属于项目");
  EXPECT_EQ(open_registered_log(log.root, log.path).error().message, "登记的日志目录身份发生变化");
}

TEST_F(RegisteredLogs, ShowTheirEnd) {
  write(logs / "colmap.log", "earlier\none\ntwo\nthree\nlater\n");
  const RegisteredLog log = describe(logs / "colmap.log", 8);
  const auto tail = [&](uint64_t end, uint64_t bytes, size_t lines) {
    const auto found = read_registered_log_tail(log, end, bytes, lines);
    return found ? found->text + (found->truncated ? " (more)" : "") : "nothing";
  };
  EXPECT_EQ(tail(22, 100, 9), "one\ntwo\nthree");
  EXPECT_EQ(tail(22, 100, 2), "two\nthree (more)");
  EXPECT_EQ(tail(22, 12, 9), "two\nthree (more)");
  EXPECT_EQ(tail(22, 3, 9), " (more)");
  for (const auto& [end, bytes, lines] : {std::tuple(7, 9, 9), {22, 0, 9}, {22, 9, 0}, {99, 9, 9}})
    EXPECT_EQ(tail(end, bytes, lines), "nothing");
  write(logs / "colmap.log", "another file of some length");
  EXPECT_EQ(tail(22, 100, 9), "nothing");

  write(logs / "names.log", "Rosa \xFF\xFF\nend\n");  // longer in UTF-8
  const auto whole_lines = read_registered_log_tail(describe(logs / "names.log"), 12, 12, 9);
  EXPECT_EQ(whole_lines->text, "end");
  EXPECT_TRUE(whole_lines->truncated);
}

}  // namespace
}  // namespace torvane::activity
