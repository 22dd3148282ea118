#include "reconstruction/colmap/position_priors.h"

#include "reconstruction/colmap/test_database.h"

namespace torvane::reconstruction {
namespace {

class PositionPriors : public ColmapTest {
 protected:
  PositionPriors() { write_database(small_scene(), database); }
  const Path database = folder / "database.db";
};

TEST_F(PositionPriors, AreReplaced) {
  EXPECT_EQ(failure(write_position_priors(database, {})), "GPS position-prior schema");
  change_database(database,
                  "CREATE TABLE pose_priors(corr_data_id INTEGER, corr_sensor_id INTEGER,"
                  " corr_sensor_type INTEGER, position BLOB, position_covariance BLOB,"
                  " coordinate_system INTEGER);"
                  "INSERT INTO pose_priors(corr_data_id) VALUES(9)");
  EXPECT_EQ(write_position_priors(database, {{"right.jpg", {1.5, -2, 300}, 2, 3},
                                             {"elsewhere.jpg", {1, 1, 1}, 1, 1},
                                             {"left 1.jpg", {0, 0, 0}, 1, 1}}),
            2u);
  const auto connection = SqliteDatabase::open_writable(database).value();
  auto row = connection.query("SELECT * FROM pose_priors").value();
  ASSERT_EQ(row.next(), true);
  EXPECT_EQ(row.integer(0), 2);
  EXPECT_EQ(row.integer(1), 1);
  EXPECT_EQ(row.integer(2), 0);
  EXPECT_EQ(row.integer(5), 1);
  ASSERT_EQ(row.type(3), SqliteQuery::Type::kBytes);
  const auto bytes = [](const auto& numbers) {
    return std::string_view(reinterpret_cast<const char*>(numbers.data()), sizeof numbers);
  };
  EXPECT_EQ(row.bytes(3), bytes(std::array<double, 3>{1.5, -2, 300}));
  EXPECT_EQ(row.bytes(4), bytes(std::array<double, 9>{4, 0, 0, 0, 4, 0, 0, 0, 9}));
  EXPECT_EQ(row.next(), true);
  EXPECT_EQ(row.next(), false);
}

TEST_F(PositionPriors, FailuresTellWhereTheyComeFrom) {
  write("broken.db", "this is no database, whatever it is called, and never was one");
  EXPECT_EQ(failure(write_position_priors(folder / "broken.db", {})),
            "GPS database: file is not a database");
}

}  // namespace
}  // namespace torvane::reconstruction
