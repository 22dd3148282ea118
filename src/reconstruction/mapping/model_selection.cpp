#include "reconstruction/mapping/model_selection.h"

#include "json/file.h"
#include "json/record.h"
#include "media/working_files.h"
#include "platform/file_digest.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::reconstruction {
namespace {

constexpr const char* kRecordName = "kestrano-initialization-selection.json";
constexpr uint64_t kLargestRecord = 16'384;
constexpr uint32_t kVersion = 1;

struct ModelFile {
  std::string name;
  uint64_t bytes = 0;
  std::string sha256;

  bool operator==(const ModelFile&) const = default;
  static const json::Type& json();
};
JSON_RECORD(ModelFile, required("name", &ModelFile::name), required("bytes", &ModelFile::bytes),
            required("sha256", &ModelFile::sha256));

struct Selection {
  uint32_t version = kVersion;
  std::string model;  // name of its folder
  std::vector<ModelFile> files;
  static const json::Type& json();
};
JSON_RECORD(Selection, required("version", &Selection::version),
            required("model", &Selection::model), required("files", &Selection::files));

Result<std::vector<ModelFile>> identify(const Path& model, const CancelToken& cancel) {
  std::vector<ModelFile> files;
  for (const char* name : kBinaryModelFiles) {
    auto digest = platform::digest_file(model / name, cancel);
    if (!digest && digest.error().io_kind() == IoKind::kInvalidData)
      return fail("Selected Mapper initialization changed during validation");
    if (!digest) return fail(digest.error());
    files.push_back({.name = name, .bytes = digest->size, .sha256 = std::move(digest->sha256)});
  }
  return files;
}

// The copy is found to be the model that it was made from.
Result<std::vector<ModelFile>> copy_model(const MapperModel& model, const Path& folder,
                                          const CancelToken& cancel) {
  TRY(platform::create_folders(folder));
  for (const std::string& file : TRY(platform::list_folder(model.folder)))
    TRY(platform::copy_new(model.folder / file, folder / file, cancel));
  const auto copy = TRY(inspect_mapper_model(folder));
  if (!copy || !copy->is_valid() || copy->registered_images != model.registered_images ||
      copy->points != model.points)
    return fail("Selected Mapper initialization changed before admission");
  return identify(folder, cancel);
}

// The first number that no model has.
std::string free_name(const Path& output) {
  uint32_t number = 0;
  while (platform::path_exists(output / std::to_string(number))) ++number;
  return std::to_string(number);
}

}  // namespace

Result<std::optional<MapperModel>> read_selected_model(const Path& output,
                                                       const CancelToken& cancel) {
  const Path record = output / kRecordName;
  const auto status = platform::link_status(record);
  if (!status && status.error().is_not_found()) return std::nullopt;
  if (!TRY(status).is_regular() || status->size > kLargestRecord)
    return fail(Error::unsupported_path(record));
  const auto selection = TRY(json::read_file<Selection>(record, kLargestRecord));
  if (selection.version != kVersion)
    return fail("Unsupported Mapper initialization selection version");
  const Path folder = output / selection.model;
  if (!is_plain_component(selection.model) || !TRY(platform::link_status(folder)).is_folder())
    return fail("Invalid selected Mapper initialization path");
  if (TRY(identify(folder, cancel)) != selection.files)
    return fail("Selected Mapper initialization identity no longer matches");
  auto model = TRY(inspect_mapper_model(folder));
  if (!model || !model->is_valid())
    return fail("Selected Mapper initialization is no longer valid");
  return model;
}

Result<> select_mapper_model(const MapperModel& model, const Path& output,
                             const CancelToken& cancel) {
  // A copy that was cut short must not be taken for a model.
  const Path unfinished = output / ".selected-model";
  TRY(platform::remove_tree(unfinished));
  const auto files = copy_model(model, unfinished, cancel);
  if (!files) {
    (void)platform::remove_tree(unfinished);
    return fail(files.error());
  }
  const Selection selection{.model = free_name(output), .files = *files};
  TRY(platform::rename_replacing(unfinished, output / selection.model));
  return media::write_working_file(output / kRecordName, TRY(json::compact_text(selection)));
}

}  // namespace torvane::reconstruction
