#include "reconstruction/mapping/model_selection.h"

#include "json/json.h"
#include "json/record.h"
#include "media/working_files.h"
#include "platform/file_digest.h"
#include "platform/files.h"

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
  for (const char* name : {"cameras.bin", "images.bin", "points3D.bin"}) {
    auto digest = TRY(platform::digest_file(model / name, cancel));
    files.push_back({.name = name, .bytes = digest.size, .sha256 = std::move(digest.sha256)});
  }
  return files;
}

// Takes the first number that no model has.
Result<std::string> create_model_folder(const Path& output) {
  for (uint32_t number = 0;; ++number) {
    std::string name = std::to_string(number);
    std::error_code error;
    if (std::filesystem::create_directory(output / name, error)) return name;
    if (error) return fail(Error::io(error.value()).with_context("path=" + shown(output / name)));
  }
}

}  // namespace

Result<std::optional<MapperModel>> read_selected_model(const Path& output,
                                                       const CancelToken& cancel) {
  const auto text = platform::read_file(output / kRecordName, kLargestRecord);
  if (!text && text.error().is_not_found()) return std::nullopt;
  const auto selection = TRY(json::read<Selection>(TRY(text)));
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
  const std::string name = TRY(create_model_folder(output));
  for (const std::string& file : TRY(platform::list_folder(model.folder)))
    TRY(platform::copy_new(model.folder / file, output / name / file, cancel));

  const auto copy = TRY(inspect_mapper_model(output / name));
  if (!copy || !copy->is_valid() || copy->registered_images != model.registered_images ||
      copy->points != model.points)
    return fail("Selected Mapper initialization changed before admission");
  const auto files = TRY(identify(copy->folder, cancel));
  const Selection selection{.model = name, .files = files};
  return media::write_working_file(output / kRecordName, TRY(json::compact_text(selection)));
}

}  // namespace torvane::reconstruction
