#include "activity/journal.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/text.h"
#include "json/json.h"
#include "json/record_cases.h"
#include "platform/temporary_folder.h"

namespace torvane::activity {
namespace {

using testing::EndsWith;
using testing::HasSubstr;

class Journal : public testing::Test {
 protected:
  Journal() { std::filesystem::create_directory(project); }

  static PipelineEvent event(std::string message, EventKind kind = EventKind::kLog) {
    return {.sequence = 1, .kind = kind, .message = std::move(message)};
  }
  void start() { journal.start(project, header); }
  std::vector<std::string> written() {
    const std::string text = platform::read_file(file).value_or("");
    const auto parts = lines(text);
    return {parts.begin(), parts.end()};
  }

  platform::TemporaryFolder temporary;
  const Path project = temporary.path() / "project";
  const RunHeader header{.task_id = Uuid{{1}}, .run_id = Uuid{{2}}, .started_at = Time{}};
  const Path file = project / "logs/activity-02000000-0000-0000-0000-000000000000.log";
  ActivityJournal journal;
};

TEST_F(Journal, HoldsAllEventsOfItsRun) {
  journal.record(event("before there is a project"));
  start();
  start();
  journal.record(event("after"));
  journal.record(event("not kept", EventKind::kRuntime));
  const auto registered = journal.close();
  journal.record(event("too late"));

  ASSERT_TRUE(registered);
  EXPECT_EQ(registered->path, *platform::real_path(file));
  EXPECT_EQ(registered->end, platform::file_status(file)->size);
  EXPECT_TRUE(registered->activity && registered->activity_complete);
  const auto kept = written();
  ASSERT_EQ(kept.size(), 4u);
  EXPECT_EQ(kept[0], R"({"activityVersion":1,"taskId":"01000000-0000-0000-0000-000000000000",)"
                     R"("runId":"02000000-0000-0000-0000-000000000000","projectId":null,)"
                     R"("startedAt":"1970-01-01T00:00:00Z"})");
  EXPECT_EQ(json::read<PipelineEvent>(kept[1])->message, "before there is a project");
  EXPECT_EQ(json::read<PipelineEvent>(kept[2])->message, "after");
  EXPECT_EQ(kept[3], R"({"activityClosed":true,"runId":"02000000-0000-0000-0000-000000000000",)"
                     R"("complete":true})");
}

TEST_F(Journal, SaysWhenEventsAreMissing) {
  const auto last_line_after = [&](const std::vector<std::string>& messages) {
    ActivityJournal crowded;
    for (const std::string& message : messages) crowded.record(event(message));
    (void)platform::remove_file(file);
    crowded.start(project, header);
    EXPECT_FALSE(crowded.close()->activity_complete);
    return fmt::format("{} lines, {}", written().size(), written().back());
  };
  const std::string end = R"("complete":false})";
  EXPECT_THAT(last_line_after(std::vector<std::string>(257, "x")),
              AllOf(HasSubstr("258 lines"), EndsWith(end)));
  EXPECT_THAT(last_line_after({"x", std::string(70000, 'x')}),
              AllOf(HasSubstr("3 lines"), EndsWith(end)));
  EXPECT_THAT(last_line_after(std::vector<std::string>(9, std::string(60000, 'x'))),
              AllOf(HasSubstr("10 lines"), EndsWith(end)));
}

TEST_F(Journal, NeverTouchesWhatIsNotItsOwn) {
  std::filesystem::create_directory(temporary.path() / "elsewhere");
  std::filesystem::create_symlink(temporary.path() / "elsewhere", project / "logs");
  start();
  EXPECT_FALSE(journal.close());
  EXPECT_TRUE(std::filesystem::is_empty(temporary.path() / "elsewhere"));

  std::filesystem::remove(project / "logs");
  std::filesystem::create_directory(project / "logs");
  ASSERT_TRUE(platform::write_new_file(file, "an earlier one"));
  ActivityJournal second;
  second.start(project, header);
  EXPECT_FALSE(second.close());
  EXPECT_EQ(platform::read_file(file), "an earlier one");

  EXPECT_FALSE(ActivityJournal().close()) << "a run without a project has no journal";
}

TEST(JournalRecords, KnowTheirMembersOnly) {
  constexpr std::string_view footer =
      R"({"activityClosed": true, "runId": "02000000-0000-0000-0000-000000000000",
          "complete": false})";
  json::check_record<RunFooter>(
      {{footer, footer},
       {R"({"activityClosed": true, "complete": false})", "missing field `runId`"},
       {R"({"more": 1})", "unknown field `more`"}});
  json::check_record<RunHeader>({{R"({"more": 1})", "unknown field `more`"}});
}

}  // namespace
}  // namespace torvane::activity
