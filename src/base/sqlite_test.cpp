#include "base/sqlite.h"

#include <unistd.h>

namespace torvane {
namespace {

class Sqlite : public testing::Test {
 protected:
  Sqlite() { std::filesystem::create_directory(folder); }
  ~Sqlite() override { std::filesystem::remove_all(folder); }

  // A name that an address could misread.
  const Path folder =
      std::filesystem::temp_directory_path() / ("torvane sqlite?50%25#" + std::to_string(getpid()));
  const Path path = folder / "database.db";
};

TEST_F(Sqlite, GivesRowsAsTheyWereWritten) {
  {
    const auto database = SqliteDatabase::open_writable(path).value();
    ASSERT_TRUE(
        database.execute("CREATE TABLE t(name, value); INSERT INTO t VALUES "
                         "('a', 1), ('b', NULL), ('c', x'000102'), ('', 0.5)"));
  }
  const auto database = SqliteDatabase::open_immutable(path).value();
  EXPECT_FALSE(database.execute("DELETE FROM t"));
  auto query = database.query("SELECT value FROM t WHERE name = ?").value();
  query.bind(1, "a");
  ASSERT_EQ(query.next(), true);
  EXPECT_EQ(query.integer(0), 1);
  EXPECT_EQ(query.next(), false);
  query.bind(1, "b");
  ASSERT_EQ(query.next(), true);
  EXPECT_EQ(query.integer(0), std::nullopt);
  EXPECT_EQ(query.text(0), std::nullopt);
  query.bind(1, "c");
  ASSERT_EQ(query.next(), true);
  EXPECT_EQ(query.bytes(0), std::string_view("\0\1\2", 3));
  query.bind(1, "");
  ASSERT_EQ(query.next(), true);
  EXPECT_EQ(query.real(0), 0.5);
}

TEST_F(Sqlite, CopiesAWholeDatabaseOverAnother) {
  const auto source = SqliteDatabase::open_writable(path).value();
  ASSERT_TRUE(
      source.execute("PRAGMA journal_mode=WAL; CREATE TABLE t AS WITH RECURSIVE n(x) AS "
                     "(SELECT 1 UNION ALL SELECT x + 1 FROM n LIMIT 100000) SELECT x FROM n"));
  const Path copy = folder / "copy.db";
  ASSERT_TRUE(SqliteDatabase::open_writable(copy).value().execute("CREATE TABLE old(x)"));
  {
    const auto target = SqliteDatabase::open_writable(copy).value();
    ASSERT_TRUE(source.copy_to(target));
    EXPECT_FALSE(target.query("SELECT x FROM old"));
    {
      auto sum = target.query("SELECT SUM(x) FROM t").value();
      ASSERT_EQ(sum.next(), true);
      EXPECT_EQ(sum.integer(0), 5'000'050'000);
    }
    const auto writer = SqliteDatabase::open_writable(copy).value();
    ASSERT_TRUE(writer.execute("BEGIN IMMEDIATE"));
    const auto held = source.copy_to(target);
    EXPECT_EQ(held.error().io_kind(), IoKind::kWouldBlock) << held.error().text();
  }
  CancelToken cancel;
  cancel.cancel();
  EXPECT_TRUE(
      source.copy_to(SqliteDatabase::open_writable(copy).value(), cancel).error().is_cancelled());
}

TEST_F(Sqlite, TrustsNothingInADatabaseFromOutside) {
  ASSERT_TRUE(SqliteDatabase::open_writable(path).value().execute(
      "CREATE TABLE t(a, b, c, d, huge AS (hex(zeroblob(100000)))); INSERT INTO t VALUES "
      "(300, -1, 'x', CAST(x'ff' AS TEXT));"
      "CREATE VIEW endless AS WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x FROM n) "
      "SELECT x FROM n; CREATE VIRTUAL TABLE program USING fts5(x)"));
  const auto database = SqliteDatabase::open_immutable(path).value();
  auto row = database.query("SELECT a, b, c, d FROM t").value();
  ASSERT_EQ(row.next(), true);
  EXPECT_EQ(row.checked_number<uint16_t>(0), 300);
  EXPECT_FALSE(row.checked_number<uint8_t>(0));
  EXPECT_EQ(row.checked_number<int>(1), -1);
  EXPECT_FALSE(row.checked_number<uint64_t>(1));
  EXPECT_FALSE(row.checked_number<int>(2));
  EXPECT_EQ(row.checked_text(2), "x");
  EXPECT_FALSE(row.checked_text(0));
  EXPECT_FALSE(row.checked_text(3));

  EXPECT_FALSE(database.query("SELECT x FROM endless"));
  EXPECT_FALSE(database.query("SELECT x FROM program"));
  EXPECT_FALSE(database.query("SELECT huge FROM t").value().next());
}

TEST_F(Sqlite, ACancelEndsALongSearch) {
  const auto database = SqliteDatabase::open_writable(path).value();
  auto endless = database
                     .query(
                         "WITH RECURSIVE n(x) AS (SELECT 1 UNION ALL SELECT x + 1 FROM n) "
                         "SELECT x FROM n WHERE x < 0")
                     .value();
  const CancelToken cancel;
  const std::jthread user([&] {
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
    cancel.cancel();
  });
  EXPECT_TRUE(endless.next(cancel).error().is_cancelled());
}

TEST_F(Sqlite, TellsABrokenDatabaseFromOneThatIsHeld) {
  const auto writer = SqliteDatabase::open_writable(path).value();
  ASSERT_TRUE(writer.execute("CREATE TABLE t(a); BEGIN EXCLUSIVE"));
  const auto reader = SqliteDatabase::open_writable(path).value();
  EXPECT_EQ(reader.query("SELECT a FROM t").error().io_kind(), IoKind::kWouldBlock);
  ASSERT_TRUE(writer.execute("COMMIT"));
  EXPECT_EQ(reader.query("SELECT b FROM t").error().detail(), "no such column: b");
  EXPECT_EQ(SqliteDatabase::open_immutable(folder / "none").error().kind(), Error::Kind::kIo);
}

}  // namespace
}  // namespace torvane
