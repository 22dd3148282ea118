#include "imports/model_scan.h"

#include <ranges>

#include "base/text.h"
#include "imports/model_files.h"
#include "pipeline/inputs/capture_screening.h"
#include "platform/files.h"
#include "platform/random.h"

namespace torvane::imports {
namespace {

constexpr size_t kMostEntries = 20'000;
constexpr int kDeepest = 4;

Result<std::vector<Path>> files_below(const Path& folder, const CancelToken& cancel) {
  std::vector<Path> files;
  std::vector<std::pair<Path, int>> waiting = {{folder, 0}};
  size_t entries = 0;
  while (!waiting.empty()) {
    const auto [current, depth] = waiting.back();
    waiting.pop_back();
    TRY(cancel.check());
    for (const std::string& name : TRY(platform::list_folder(current))) {
      if (++entries > kMostEntries) return fail("导入目录超过 20,000 个条目的安全扫描上限");
      const auto status = TRY(platform::link_status(current / name));
      if (status.is_folder() && depth < kDeepest) waiting.emplace_back(current / name, depth + 1);
      if (status.is_regular()) files.push_back(current / name);
    }
  }
  std::ranges::sort(files);
  return files;
}

Result<> look_at(FoundModel& model) {
  model.file_size = model.total_size = TRY(platform::file_status(model.path)).size;
  model.files = TRY(collect_sog_files(model.path));
  for (const Path& part : model.files | std::views::drop(1))
    model.total_size += TRY(platform::file_status(part)).size;
  if (model.format == GaussianFileFormat::kPly) {
    const auto splats = reconstruction::SplatFile::open(model.path);
    if (splats) {
      model.splat_count = splats->header().vertex_count;
      model.direct_ply = splats->size() == splats->records_end();
      model.file_size = splats->records_end();  // decoders refuse what follows
    } else {
      // Whatever else a PLY may be, the page finds out.
      model.format = GaussianFileFormat::kCompressedPly;
    }
  }
  return {};
}

bool is_sog_of_several_files(const Path& file) {
  return equal_ignoring_case(file.filename().native(), "meta.json");
}

std::string name_for(const Path& picked) {
  const std::string name = shown_model(picked).stem().native();
  return name.empty() || !is_utf8(name) ? "imported-gaussian" : name;
}

}  // namespace

std::optional<GaussianFileFormat> format_of(const Path& file) {
  using enum GaussianFileFormat;
  if (is_sog_of_several_files(file)) return kSog;
  const std::string ending = lower_ascii(file.extension().native());
  if (ending == ".ply") return kPly;
  if (ending == ".sog") return kSog;
  if (ending == ".spz") return kSpz;
  if (ending == ".splat") return kSplat;
  if (ending == ".ksplat") return kKsplat;
  return std::nullopt;
}

Path shown_model(const Path& file) {
  const Path folder = file.parent_path().filename();
  return is_sog_of_several_files(file) && !folder.empty() ? Path(folder.native() + ".sog")
                                                          : file.filename();
}

Result<FoundModels> scan_for_models(const Path& picked, const CancelToken& cancel) {
  const Path path = TRY(platform::real_path(picked));
  const auto status = TRY(platform::file_status(path));
  if (!status.is_regular() && !status.is_folder()) return fail(Error::unsupported_path(path));
  const std::vector<Path> files =
      status.is_folder() ? TRY(files_below(path, cancel)) : std::vector{path};
  FoundModels found{.suggested_name = name_for(path)};
  for (const Path& file : files) {
    const auto format = format_of(file);
    if (!format) continue;
    FoundModel model{.id = platform::random_uuid(), .path = file, .format = *format};
    if (const auto looked = look_at(model); !looked) {
      if (status.is_regular()) return fail(looked.error());
      model.problem = looked.error();
    }
    found.models.push_back(std::move(model));
  }
  if (!found.models.empty()) return found;
  for (const Path& file : files)
    if (pipeline::probe_colmap_data(file).value_or(false))
      return fail(Error::of(Error::Kind::kColmapDisabled));
  return fail(Error::of(Error::Kind::kUnsupportedInput).about(path));
}

}  // namespace torvane::imports
