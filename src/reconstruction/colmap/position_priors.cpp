#include "reconstruction/colmap/position_priors.h"

#include <map>

#include "base/sqlite.h"

namespace torvane::reconstruction {
namespace {

struct ImageIds {
  int64_t image = 0, camera = 0;
};

template <size_t N>
std::string_view bytes_of(const std::array<double, N>& values) {
  return {reinterpret_cast<const char*>(values.data()), sizeof values};
}

// COLMAP before version 4 kept its priors otherwise, or had none.
Result<> check_schema(const SqliteDatabase& database) {
  auto row = TRY(database.query(
      "SELECT COUNT(*) FROM pragma_table_info('pose_priors') WHERE name IN ('corr_data_id',"
      "'corr_sensor_id','corr_sensor_type','position','position_covariance','coordinate_system')"));
  TRY(row.next());
  if (row.integer(0) != 6) return fail("GPS position-prior schema");
  return {};
}

Result<std::map<std::string, ImageIds, std::less<>>> read_images(const SqliteDatabase& database) {
  std::map<std::string, ImageIds, std::less<>> images;
  auto row = TRY(database.query("SELECT name,image_id,camera_id FROM images"));
  while (TRY(row.next())) {
    const std::string name(TRY(row.checked_text(0)));
    ImageIds& ids = images[name];
    ids.image = TRY(row.checked_number<int64_t>(1));
    ids.camera = TRY(row.checked_number<int64_t>(2));
  }
  return images;
}

Result<uint64_t> replace_priors(const Path& path, const std::vector<PositionPrior>& priors) {
  const auto database = TRY(SqliteDatabase::open_writable(path));
  TRY(check_schema(database));
  const auto images = TRY(read_images(database));
  // Undone with the connection where something fails.
  TRY(database.execute("BEGIN; DELETE FROM pose_priors"));
  constexpr const char* kCartesian = "1";
  auto insert = TRY(database.query(fmt::format(
      "INSERT INTO pose_priors(corr_data_id,corr_sensor_id,corr_sensor_type,position,"
      "position_covariance,coordinate_system) VALUES(?,?,0,CAST(? AS BLOB),CAST(? AS BLOB),{})",
      kCartesian)));
  uint64_t written = 0;
  for (const PositionPrior& prior : priors) {
    const auto image = images.find(prior.image);
    if (image == images.end()) continue;
    const double h = prior.horizontal_std, v = prior.vertical_std;
    const std::array<double, 9> covariance = {h * h, 0, 0, 0, h * h, 0, 0, 0, v * v};
    insert.bind(1, image->second.image);
    insert.bind(2, image->second.camera);
    insert.bind(3, bytes_of(prior.position));
    insert.bind(4, bytes_of(covariance));
    TRY(insert.next());
    ++written;
  }
  TRY(database.execute("COMMIT"));
  return written;
}

}  // namespace

Result<uint64_t> write_position_priors(const Path& database,
                                       const std::vector<PositionPrior>& priors) {
  auto written = replace_priors(database, priors);
  if (written || written.error().kind() == Error::Kind::kProcessFailed) return written;
  const Error& error = written.error();
  return fail(
      Error::io(error.io_kind().value_or(IoKind::kInvalidData), "GPS database: " + error.detail()));
}

}  // namespace torvane::reconstruction
