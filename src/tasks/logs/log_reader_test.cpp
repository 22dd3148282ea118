#include "tasks/logs/log_reader.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "activity/journal.h"
#include "json/json.h"
#include "platform/random.h"
#include "platform/temporary_folder.h"
#include "tasks/logs/cursor.h"

namespace torvane::tasks {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

class LogPages : public testing::Test {
 protected:
  LogPages() {
    EXPECT_TRUE(platform::create_folders(logs));
    task.runs = {{.run_id = *task.run_id}};
    task.status = TaskStatus::kFailed;
  }

  void add(const std::string& name, std::string_view text) {
    const Path path = logs / (name + ".log");
    ASSERT_TRUE(platform::write_new_file(path, text));
    activity::register_run_log(task.runs[0].logs, *activity::describe_log_file(logs, path, 0));
  }
  void append(const std::string& name, std::string_view text) {
    ASSERT_TRUE(platform::File::append(logs / (name + ".log"))->write(text));
  }
  LogPage read(std::optional<uint64_t> bytes = {}, std::optional<uint64_t> lines = {}) {
    const LogRequest request = {
        .task_id = task.task_id, .cursor = cursor, .tail_lines = lines, .max_bytes = bytes};
    const auto page = read_run_logs(task, request);
    EXPECT_TRUE(page) << page.error().text();
    if (!page) return {};
    cursor = page->next_cursor;
    return *page;
  }
  static std::string text(const LogPage& page) {
    std::string text;
    for (const LogEntry& entry : page.entries) text += entry.text;
    return text;
  }
  std::string code(const LogRequest& request) {
    const auto page = read_run_logs(task, request);
    return page ? "" : page.error().code;
  }

  const platform::TemporaryFolder temporary;
  const Path logs = *platform::real_path(temporary.path()) / "project/logs";
  TaskRecord task = {.task_id = platform::random_uuid(), .run_id = platform::random_uuid()};
  std::optional<std::string> cursor;
};

TEST_F(LogPages, BeginWithTheLastLines) {
  add("colmap", "a\nbb\nccc\n");
  LogPage page = read({}, 2);
  EXPECT_EQ(text(page), "bb\nccc\n");
  EXPECT_TRUE(page.truncated);
  EXPECT_FALSE(page.has_more);
  EXPECT_TRUE(read().entries.empty());
  cursor.reset();
  EXPECT_EQ(text(read(5)), "ccc\n");
}

TEST_F(LogPages, HoldBackTheLineThatIsBeingWritten) {
  task.status = TaskStatus::kRunning;
  add("colmap", "a\nbb");
  const LogPage page = read();
  EXPECT_EQ(text(page), "a\n");
  EXPECT_FALSE(page.has_more);
  append("colmap", "b\n");
  EXPECT_EQ(text(read()), "bbb\n");

  for (int i = 0; i < 501; ++i) append("colmap", "x\n");
  EXPECT_TRUE(read().has_more) << "a page has 500 lines";
  EXPECT_FALSE(read().has_more);
}

TEST_F(LogPages, ShowNoPartOfALine) {
  task.status = TaskStatus::kRunning;
  add("colmap", "abcdefgh");
  const LogPage page = read(4);
  EXPECT_EQ(text(page), "[REDACTED_PARTIAL_LINE]");
  EXPECT_TRUE(page.entries[0].partial_line);
  EXPECT_EQ(text(read()), "") << "the rest of it isn't shown either";
  append("colmap", "\nnext\n");
  EXPECT_EQ(text(read()), "[REDACTED_PARTIAL_LINE]\nnext\n");

  task.status = TaskStatus::kFailed;
  cursor.reset();
  append("colmap", "ccc");
  const LogPage end = read(5);
  EXPECT_EQ(text(end), "[REDACTED_PARTIAL_LINE]");
  EXPECT_FALSE(end.entries[0].partial_line);
}

TEST_F(LogPages, LoseNoLineBetweenThem) {
  task.status = TaskStatus::kRunning;
  add("colmap", "");
  read();
  std::string all;
  for (int i = 0; i < 10; ++i) all += fmt::format("line{}\n", i);
  append("colmap", all);
  task.status = TaskStatus::kCompleted;
  std::string seen;
  LogPage page;
  size_t pages = 0;
  do {
    page = read(9);
    seen += text(page);
  } while (++pages < 20 && page.has_more);
  EXPECT_EQ(seen, all);
  EXPECT_EQ(pages, 10u);
}

TEST_F(LogPages, ShareTheirRoomAmongTheSources) {
  add("a", "1\n2\n");
  add("b", "3\n");
  const LogPage page = read(4);
  EXPECT_EQ(text(page), "1\n2\n");
  EXPECT_THAT(page.available_sources, ElementsAre("a", "b"));
  EXPECT_TRUE(page.has_more && page.truncated);
  EXPECT_EQ(text(read(4)), "3\n");
}

TEST_F(LogPages, TellOfLogsThatAreGoneOrOthersNow) {
  add("a", "1\n");
  add("b", "2\n");
  add("c", "3\n");
  ASSERT_TRUE(platform::remove_file(logs / "a.log"));
  const LogPage missing = read();
  EXPECT_EQ(missing.reset_reason, "log_missing");
  EXPECT_EQ(text(missing), "2\n3\n");
  ASSERT_TRUE(platform::write_new_file(logs / "new", "another\n"));
  ASSERT_TRUE(platform::move_replacing(logs / "new", logs / "c.log"));
  cursor.reset();
  const LogPage replaced = read();
  EXPECT_EQ(replaced.reset_reason, "historical_log_replaced");
  EXPECT_EQ(text(replaced), "2\n");
}

TEST_F(LogPages, HaveTheSentencesOfTheJournal) {
  using activity::PipelineEvent;
  activity::ActivityJournal journal;
  journal.start(logs.parent_path(), {.task_id = task.task_id, .run_id = *task.run_id});
  journal.record(PipelineEvent{
      .task_id = task.task_id, .run_id = task.run_id, .sequence = 1, .message = "特征提取"});
  activity::register_run_log(task.runs[0].logs, *journal.close());
  const LogPage page = read();
  EXPECT_EQ(text(page), "特征提取\n");
  ASSERT_TRUE(page.activity_events);
  EXPECT_EQ(page.activity_events->size(), 1u);
  EXPECT_EQ(page.activity_journal_persisted, true);
}

TEST_F(LogPages, RefuseWhatIsNotTheRuns) {
  add("colmap", "a\n");
  const Uuid id = task.task_id, other = platform::random_uuid();
  const std::pair<LogRequest, const char*> cases[] = {
      {{.task_id = other}, "LOG_ACCESS_DENIED"},
      {{.task_id = id, .run_id = other}, "RUN_NOT_FOUND"},
      {{.task_id = id, .sources = {{"brush"}}}, "INVALID_LOG_SOURCE"},
      {{.task_id = id, .tail_lines = 0}, "INVALID_ARGUMENT"},
      {{.task_id = id, .tail_lines = 501}, "INVALID_ARGUMENT"},
      {{.task_id = id, .max_bytes = 131'073}, "INVALID_ARGUMENT"},
      {{.task_id = id, .tail_lines = 500, .max_bytes = 131'072}, ""},
      {{.task_id = id, .cursor = "abc"}, "INVALID_CURSOR"},
  };
  for (const auto& [request, expected] : cases) EXPECT_EQ(code(request), expected);
  append("colmap", "é");
  EXPECT_EQ(code({.task_id = id, .max_bytes = 1}), "LOG_WINDOW_TOO_SMALL");
}

TEST(LogCursors, AreShortAndKnownOnlyToThisProcess) {
  LogCursor cursor = {.task_id = *Uuid::parse("11111111-1111-4111-8111-111111111111"),
                      .run_id = *Uuid::parse("22222222-2222-4222-8222-222222222222"),
                      .sources = {"colmap"},
                      .all_sources = true};
  const std::string text = *sign_cursor(cursor);
  EXPECT_EQ(text.size(), 24u);
  EXPECT_EQ(*sign_cursor(cursor), text);
  EXPECT_EQ(verify_cursor(text)->task_id, cursor.task_id);

  const auto code = [](const auto& result) { return result ? "" : result.error().code; };
  std::string wrong = text;
  wrong[10] = wrong[10] == '1' ? '2' : '1';
  EXPECT_EQ(code(verify_cursor(wrong)), "CURSOR_INVALID_OR_EXPIRED");
  wrong[10] = 'g';
  EXPECT_EQ(code(verify_cursor(wrong)), "INVALID_CURSOR");

  LogSelection selection = {cursor.task_id, cursor.run_id, {"brush", "colmap"}, true};
  EXPECT_TRUE(check_cursor_binding(cursor, selection)) << "a new source belongs to all";
  selection.all_sources = false;
  EXPECT_EQ(code(check_cursor_binding(cursor, selection)), "CURSOR_MISMATCH");
  selection = {cursor.task_id, cursor.task_id, {"colmap"}, true};
  EXPECT_EQ(code(check_cursor_binding(cursor, selection)), "CURSOR_MISMATCH") << "another run";

  // Others read meanwhile; one that is in use isn't forgotten.
  const std::string unused = *sign_cursor({});
  for (size_t i = 0; i < kMostCursors; ++i) {
    cursor.sources = {std::to_string(i)};
    EXPECT_TRUE(sign_cursor(cursor) && verify_cursor(text));
  }
  EXPECT_EQ(code(verify_cursor(unused)), "CURSOR_INVALID_OR_EXPIRED");
}

}  // namespace
}  // namespace torvane::tasks
