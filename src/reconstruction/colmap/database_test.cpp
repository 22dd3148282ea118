#include "reconstruction/colmap/database_check.h"
#include "reconstruction/colmap/database_fingerprint.h"
#include "reconstruction/colmap/test_database.h"

namespace torvane::reconstruction {
namespace {

constexpr const char* kUnavailable = "Generation artifact is missing, changed, or inconsistent";
constexpr const char* kPending = "COLMAP database has pending sidecar writes";

class ColmapDatabaseTest : public ColmapTest {
 protected:
  Result<ColmapDatabaseFingerprint> fingerprint(const CancelToken& cancel = {}) {
    return fingerprint_colmap_database(ColmapDatabase::open_immutable(path).value(), cancel);
  }
  // What is wrong after this change. The next call begins anew.
  std::string fingerprint_after(const std::string& sql) {
    write_database(small_scene(), path);
    change_database(path, sql);
    return failure(fingerprint());
  }
  const Path path = folder / "database.db";
};

TEST_F(ColmapDatabaseTest, FingerprintTellsTheContent) {
  const std::array<float, 2> keypoint = {1, 2};
  change_database(path, std::string(kTables) +
                            "INSERT INTO cameras VALUES(1,1,640,480);"
                            "INSERT INTO images VALUES(1,'a.jpg',1);"
                            "INSERT INTO descriptors VALUES(1,1,128,zeroblob(128));"
                            "INSERT INTO keypoints VALUES(1,1,2," +
                            hex_of(keypoint) + ")");
  EXPECT_EQ(fingerprint()->features_fingerprint,
            "53c7d3450401d1f41e17e4bdc0123afc6e26a59134fd3d5c1cc3f444d40ec30f");

  write_database(small_scene(), path);
  const auto first = fingerprint().value();
  EXPECT_EQ(first.image_count(), 2u);
  EXPECT_EQ(first.total_matches, 1u);
  EXPECT_EQ(first.images_by_name.at("right.jpg"), (DatabaseImage{2, 1}));
  EXPECT_TRUE(first.matches_fingerprint.starts_with("artifact-matches-v2:"));

  const auto changed = [&](const char* sql) {
    write_database(small_scene(), path);
    change_database(path, sql);
    const auto now = fingerprint().value();
    return std::pair(now.features_fingerprint != first.features_fingerprint,
                     now.matches_fingerprint != first.matches_fingerprint);
  };
  EXPECT_EQ(changed("VACUUM"), std::pair(false, false));
  EXPECT_EQ(changed("CREATE TABLE pose_priors(image_id INTEGER)"), std::pair(false, true));
  EXPECT_EQ(changed("DROP TABLE rigs"), std::pair(false, true));
  EXPECT_EQ(changed("UPDATE two_view_geometries SET config=3"), std::pair(false, true));
  EXPECT_EQ(changed("UPDATE images SET name='middle.jpg' WHERE image_id=2"), std::pair(true, true));

  CancelToken cancelled;
  cancelled.cancel();
  EXPECT_TRUE(fingerprint(cancelled).error().is_cancelled());
}

TEST_F(ColmapDatabaseTest, FingerprintRefusesWhatDoesNotFitTogether) {
  for (const char* sql : {
           "DELETE FROM images",
           "UPDATE images SET name='' WHERE image_id=1",
           "UPDATE images SET camera_id=2",
           "DELETE FROM keypoints WHERE image_id=1",
           "DELETE FROM descriptors WHERE image_id=1",
           "INSERT INTO keypoints VALUES(3,0,2,NULL); INSERT INTO descriptors VALUES(3,0,128,NULL)",
           "DROP TABLE keypoints; CREATE TABLE keypoints AS SELECT 1 image_id,0 rows,2 cols,NULL "
           "data"
           " FROM images",  // both of one image
           "UPDATE keypoints SET cols=3",
           "UPDATE keypoints SET rows=-1",
           "UPDATE keypoints SET rows=4611686018427387904",
           "UPDATE descriptors SET cols=64, rows=2*rows",
           "UPDATE descriptors SET data=zeroblob(length(data)-1)",
           "INSERT INTO matches VALUES(2147483650,0,2,NULL)",  // with the unknown image 3
           "INSERT INTO matches VALUES(2147483648,0,2,NULL)",  // of an image with itself
           "INSERT INTO matches VALUES(-5,0,2,NULL)",
           "UPDATE matches SET data=NULL",
           "UPDATE two_view_geometries SET data=x'0300000000000000'",
           "UPDATE two_view_geometries SET data=x'0000000002000000'",
           "UPDATE two_view_geometries SET pair_id=4294967295",  // images 2 and 1
           "UPDATE two_view_geometries SET config=9e999",
       })
    EXPECT_EQ(fingerprint_after(sql), kUnavailable) << sql;
  EXPECT_EQ(fingerprint_after("UPDATE matches SET rows=0, data=NULL;"
                              "UPDATE two_view_geometries SET rows=0, cols=0, data=NULL"),
            "no failure");

  EXPECT_EQ(fingerprint_after("DROP TABLE matches"),
            "COLMAP database validation failed: no such table: matches");
  EXPECT_EQ(fingerprint_after("UPDATE images SET name=x'ff' WHERE image_id=1"),
            "COLMAP database validation failed: Invalid column type at index: 1");
  write("database.db", "SQLite format 3");
  EXPECT_EQ(failure(fingerprint()), "COLMAP database validation failed: file is not a database");
  EXPECT_TRUE(ColmapDatabase::open_immutable(folder / "none").error().is_not_found());
}

TEST_F(ColmapDatabaseTest, NoticesThatOthersWrite) {
  write_database(small_scene(), path);
  const std::string zeros(8, '\0');
  const std::tuple<const char*, std::string, bool> sidecars[] = {
      {"database.db-wal", "", true},
      {"database.db-wal", zeros, false},
      {"database.db-journal", "", true},
      {"database.db-journal", "x", false},
      {"database.db-journal", zeros + "rest", true},
      {"database.db-journal", "1" + zeros, false}};
  for (const auto& [name, content, accepted] : sidecars) {
    write(name, content);
    EXPECT_EQ(failure(fingerprint_colmap_database_stable(path)), accepted ? "no failure" : kPending)
        << name;
    // Changes on their way are no "no" that could be remembered.
    const auto fits = database_fits_imported_model(path, small_scene());
    EXPECT_EQ(failure(fits), accepted ? "no failure" : kPending) << name;
    ASSERT_TRUE(platform::remove_file(folder / name));
  }
  ASSERT_TRUE(platform::create_folders(folder / "database.db-wal"));
  EXPECT_EQ(fingerprint_colmap_database_stable(path).error().io_kind(), IoKind::kWouldBlock);
  ASSERT_TRUE(platform::remove_tree(folder / "database.db-wal"));

  // What is known of it holds as long as nobody has written, whatever the file's time says.
  const auto identity = [&](DatabasePart upto) {
    const auto found = fingerprint_colmap_database_stable(path, {}, upto).value();
    return std::pair(found.features_fingerprint, found.matches_fingerprint);
  };
  const auto features = identity(DatabasePart::kFeatures), all = identity(DatabasePart::kMatches);
  EXPECT_EQ(features.first, all.first);
  EXPECT_THAT(all.second, testing::StartsWith("artifact-matches-v2:"));
  const auto time = std::filesystem::last_write_time(path);
  change_database(path, "UPDATE two_view_geometries SET config=3");
  std::filesystem::last_write_time(path, time);
  EXPECT_EQ(identity(DatabasePart::kMatches).first, all.first);
  EXPECT_NE(identity(DatabasePart::kMatches).second, all.second);
}

TEST_F(ColmapDatabaseTest, AgreesWithTheModelMadeFromIt) {
  const ColmapSparseModel model = small_scene();
  using enum DatabaseUse;
  // A database after this change still holds the model's features, and can take more images.
  const std::tuple<const char*, bool, bool> cases[] = {
      {"", true, true},
      {"INSERT INTO images VALUES(3,'c.jpg',1); INSERT INTO cameras VALUES(7,1,9,9,NULL)", true,
       true},
      {"UPDATE cameras SET width=641", false, false},
      {"UPDATE cameras SET model=2", false, false},
      {"UPDATE images SET name='Right.jpg' WHERE image_id=2", false, false},
      {"UPDATE images SET image_id=3 WHERE image_id=2", false, false},
      {"UPDATE keypoints SET cols=3, rows=2 WHERE image_id=1", false, false},
      {"DELETE FROM keypoints WHERE image_id=2", false, false},
      {"UPDATE descriptors SET cols=64", true, false},
      {"UPDATE descriptors SET data=zeroblob(length(data)-1)", true, false},
      {"UPDATE frame_data SET frame_id=3 WHERE frame_id=2; INSERT INTO frames VALUES(3,1)", true,
       false},
      {"INSERT INTO frame_data VALUES(1,9,2,1)", true, false},
      {"INSERT INTO rig_sensors VALUES(1,2,0)", true, false},
      {"UPDATE rigs SET ref_sensor_type=1", true, false},
      {"DELETE FROM rigs", true, false},
      {"UPDATE frames SET rig_id=2", true, false},
      {"DROP TABLE frames", true, false},
  };
  for (const auto& [sql, features, more_images] : cases) {
    write_database(model, path);
    change_database(path, sql);
    const auto database = ColmapDatabase::open_immutable(path).value();
    const auto checked = check_sparse_model_against_database(database, model, kFeatures);
    EXPECT_EQ(checked.has_value(), features) << sql;
    EXPECT_EQ(database_fits_imported_model(path, model), more_images) << sql;
  }
  EXPECT_EQ(database_fits_imported_model(folder / "none", model), false);

  const std::pair<double, bool> shifts[] = {{0.0009, true}, {0.0011, false}, {NAN, false}};
  write_database(model, path);
  for (const auto& [shift, same] : shifts) {
    ColmapSparseModel moved = model;
    moved.images[1].observations[0].y += shift;
    EXPECT_EQ(database_fits_imported_model(path, moved), same) << shift;
  }
}

}  // namespace
}  // namespace torvane::reconstruction
