#include "reconstruction/mapping/caspar_inputs.h"

#include "base/text.h"
#include "reconstruction/colmap/database.h"
#include "reconstruction/colmap/file_readers.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/mapping/name_list.h"

namespace torvane::reconstruction {
namespace {

// The images that the mapper will use, with the ids of their cameras.
using Selection = std::map<std::string, int64_t, std::less<>>;

bool is_supported(std::optional<int64_t> model) {
  return model == static_cast<int>(ColmapCameraModel::kPinhole) ||
         model == static_cast<int>(ColmapCameraModel::kSimpleRadial);
}

std::string model_name(std::optional<int64_t> model) {
  if (!model) return "unknown";
  const CameraModelLayout* layout = find_camera_model(static_cast<int32_t>(*model));
  return layout ? std::string(layout->name) : std::to_string(*model);
}

Result<Selection> select_images(const ColmapDatabase& database, const MapperCommand& command) {
  NameSet listed;
  if (command.image_list) {
    listed = TRY(read_name_list(*command.image_list, "Mapper"));
    if (listed.empty()) return fail("empty mapper image list");
  }
  Selection selection;
  auto image =
      TRY(database.query("SELECT images.name, images.camera_id, cameras.model "
                         "FROM images LEFT JOIN cameras USING(camera_id)"));
  while (TRY(image.next())) {
    const std::string_view name = TRY(image.text(0));
    if (command.image_list && !listed.contains(name)) continue;
    if (!selection.emplace(name, TRY(image.number<int64_t>(1))).second)
      return fail("duplicate mapper image names");
    const auto model = image.values().integer(2);
    if (!is_supported(model))
      return fail(
          fmt::format("Caspar does not support camera model {}; using all observations with Ceres",
                      model_name(model)));
  }
  if (selection.empty() || (command.image_list && selection.size() != listed.size()))
    return fail("mapper image/camera membership cannot be verified");
  return selection;
}

// Every rig of the model is one camera.
Result<> check_binary_rigs(const Path& rigs) {
  constexpr uint64_t kMostRigs = 100'000;
  BinaryReader file = TRY(BinaryReader::open(rigs));
  const auto count = TRY(file.take_number<uint64_t>());
  if (count > kMostRigs) return fail("invalid input-model rig count");
  for (uint64_t rig = 0; rig < count; ++rig) {
    TRY(file.skip(sizeof(uint32_t)));  // its id
    const auto sensors = TRY(file.take_number<uint32_t>());
    const auto reference_type = sensors == 1 ? TRY(file.take_number<int32_t>()) : -1;
    if (reference_type != 0)
      return fail("input-model non-reference rig sensors are not verified for Caspar");
    TRY(file.skip(sizeof(uint32_t)));  // the camera's id
  }
  if (file.left() != 0) return fail("invalid input-model rig data");
  return {};
}

Result<> check_text_rigs(const Path& rigs) {
  LineReader file = TRY(LineReader::open(rigs));
  while (const auto line = TRY(file.next_record())) {
    const auto fields = words(*line);
    if (fields.size() != 4 || fields[1] != "1" || fields[2] != "CAMERA")
      return fail("input-model rig capability is not verified for Caspar");
  }
  return {};
}

Result<> check_input_model(const Path& model) {
  for (const ColmapCameraRecord& camera : TRY(read_colmap_cameras(model)))
    if (!is_supported(static_cast<int>(camera.model_id)))
      return fail(
          fmt::format("Caspar does not support input-model camera {}", camera.layout().name));
  if (platform::path_exists(model / "rigs.bin")) return check_binary_rigs(model / "rigs.bin");
  if (platform::path_exists(model / "rigs.txt")) return check_text_rigs(model / "rigs.txt");
  if (platform::path_exists(model / "frames.bin") || platform::path_exists(model / "frames.txt"))
    return fail("input-model frames have no verifiable rig definition");
  return {};
}

Result<std::set<int64_t>> read_ids(const ColmapDatabase& database, std::string_view sql) {
  std::set<int64_t> ids;
  auto row = TRY(database.query(sql));
  while (TRY(row.next())) ids.insert(TRY(row.number<int64_t>(0)));
  return ids;
}

// In the database, too, every image was taken by one camera that is a rig of its own.
Result<> check_database_rigs(const ColmapDatabase& database, const Selection& selection) {
  const auto tables = TRY(read_ids(database,
                                   "SELECT COUNT(*) FROM sqlite_master WHERE type='table' AND "
                                   "name IN ('rigs','rig_sensors','frames','frame_data')"));
  if (!tables.contains(4))
    return fail("camera rig metadata is unavailable for Caspar verification");

  const auto other =
      TRY(read_ids(database, "SELECT sensor_id FROM rig_sensors WHERE sensor_type=0"));
  const auto reference =
      TRY(read_ids(database, "SELECT ref_sensor_id FROM rigs WHERE ref_sensor_type=0"));
  for (const auto& [image, camera] : selection)
    if (other.contains(camera))
      return fail("non-reference rig sensor capability is not verified for Caspar");
  for (const auto& [image, camera] : selection)
    if (!reference.contains(camera))
      return fail("camera reference-sensor mapping cannot be verified for Caspar");

  size_t confirmed = 0;
  auto image = TRY(database.query(
      "SELECT images.name,images.camera_id,frame_data.sensor_id,rigs.ref_sensor_id,"
      "rigs.ref_sensor_type FROM images "
      "LEFT JOIN frame_data ON frame_data.data_id=images.image_id AND frame_data.sensor_type=0 "
      "LEFT JOIN frames USING(frame_id) LEFT JOIN rigs USING(rig_id)"));
  while (TRY(image.next())) {
    if (!selection.contains(TRY(image.text(0)))) continue;
    const SqliteQuery& row = image.values();
    const auto camera = row.integer(1);
    if (row.integer(2) != camera || row.integer(3) != camera || row.integer(4) != 0)
      return fail("image reference-frame mapping cannot be verified for Caspar");
    ++confirmed;
  }
  if (confirmed != selection.size())
    return fail("incomplete image reference-frame mapping for Caspar");
  return {};
}

}  // namespace

Result<> check_caspar_mapper_inputs(const MapperCommand& command) {
  const auto database = TRY(ColmapDatabase::open_immutable(command.database));
  const Selection selection = TRY(select_images(database, command));
  if (command.input_model) TRY(check_input_model(*command.input_model));
  return check_database_rigs(database, selection);
}

}  // namespace torvane::reconstruction
