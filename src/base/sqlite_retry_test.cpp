#include "base/sqlite_retry.h"

namespace torvane {
namespace {

using namespace std::chrono_literals;

TEST(SqliteRetry, EndsAfterTwoSecondsOrACancel) {
  const auto now = std::chrono::steady_clock::now();
  EXPECT_EQ(wait_for_sqlite_retry(now + 1h, {}), true) << "with time to spare on a busy machine";
  EXPECT_GE(std::chrono::steady_clock::now() - now, 25ms);
  EXPECT_EQ(wait_for_sqlite_retry(now - 2s, {}), false);
  const CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(wait_for_sqlite_retry(now - 2s, cancelled).error().is_cancelled());
}

TEST(SqliteRetry, TellsABrokenDatabaseFromOneThatIsHeld) {
  EXPECT_TRUE(means_unusable_file(Error::damaged("database disk image is malformed")));
  EXPECT_TRUE(means_unusable_file(Error::unsupported_path("a").with_context("b")));
  EXPECT_TRUE(means_unusable_file(Error::io(ENOENT)));
  EXPECT_FALSE(means_unusable_file(Error::io(EACCES)));
  EXPECT_FALSE(means_unusable_file(Error::io(IoKind::kWouldBlock, "held")));
  EXPECT_FALSE(means_unusable_file(Error::cancelled()));
  EXPECT_FALSE(means_unusable_file(Error::message("std::bad_alloc")));
}

}  // namespace
}  // namespace torvane
