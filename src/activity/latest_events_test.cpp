#include "activity/latest_events.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "activity/journal.h"
#include "json/json.h"
#include "platform/random.h"
#include "platform/temporary_folder.h"

namespace torvane::activity {
namespace {

class LatestEvents : public testing::Test {
 protected:
  LatestEvents() { EXPECT_TRUE(platform::create_folders(folder / "logs")); }

  struct Lines {
    uint64_t events = 2;
    std::string more = "";  // among them
    bool footer = true;
  };
  // The journal of a run that began so many seconds after the first one.
  Uuid write(int second, const Lines& lines, std::optional<Uuid> project = {}) {
    const RunHeader run = {.task_id = task,
                           .run_id = platform::random_uuid(),
                           .project_id = project.value_or(query.project_id),
                           .started_at = Time() + std::chrono::seconds(second)};
    std::string text = *json::compact_text(run) + '\n';
    for (uint64_t i = 1; i <= lines.events; ++i)
      text += *json::compact_text(PipelineEvent{
                  .task_id = task,
                  .run_id = run.run_id,
                  .sequence = i,
                  .message = fmt::format("step {} of {}", i, (folder / "a.mp4").string())}) +
              '\n';
    text += lines.more;
    if (lines.footer)
      text += *json::compact_text(RunFooter{.run_id = run.run_id, .complete = true}) + '\n';
    EXPECT_TRUE(platform::write_new_file(
        folder / "logs" / ("activity-" + run.run_id.text() + ".log"), text));
    return run.run_id;
  }
  LatestActivityEvents load() { return load_latest_activity_events(query)->value(); }

  const platform::TemporaryFolder temporary;
  const Path folder = *platform::real_path(temporary.path());
  const Uuid task = platform::random_uuid();
  JournalQuery query = {
      .project_folder = folder, .project_id = platform::random_uuid(), .private_paths = {folder}};
};

TEST_F(LatestEvents, AreThoseOfTheNewestRun) {
  EXPECT_EQ(load_latest_activity_events(query)->has_value(), false);
  const Uuid first = write(1, {.events = 1});
  write(2, {.events = 600});
  write(3, {}, platform::random_uuid());
  const auto latest = load();
  EXPECT_TRUE(latest.journal_persisted);
  ASSERT_EQ(latest.events.size(), 500u);
  EXPECT_EQ(latest.events[0].sequence, 101u);
  EXPECT_THAT(latest.events[0].message, testing::Not(testing::HasSubstr(folder.string())));
  query.run_id = first;
  EXPECT_EQ(load().events.size(), 1u);
  write(2, {});
  query.run_id.reset();
  EXPECT_TRUE(load().events.empty()) << "nobody knows which one is the newest";
}

TEST_F(LatestEvents, TellWhetherAnyIsMissing) {
  write(1, {.footer = false});
  EXPECT_FALSE(load().journal_persisted);
  write(2, {.more = "{\"half\n"});
  const auto damaged = load();
  EXPECT_FALSE(damaged.journal_persisted);
  EXPECT_EQ(damaged.events.size(), 2u);
}

TEST_F(LatestEvents, AreReadFromTheEndOfALongJournal) {
  write(1, {.events = 5000});
  const auto latest = load();
  EXPECT_EQ(latest.events.back().sequence, 5000u);
  EXPECT_TRUE(latest.journal_persisted);
}

TEST_F(LatestEvents, AreNotReadThroughLinks) {
  std::filesystem::rename(folder / "logs", folder / "elsewhere");
  std::filesystem::create_symlink("elsewhere", folder / "logs");
  EXPECT_EQ(load_latest_activity_events(query).error().code, "LOG_ACCESS_DENIED");
}

}  // namespace
}  // namespace torvane::activity
