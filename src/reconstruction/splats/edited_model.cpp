#include "reconstruction/splats/edited_model.h"

#include "platform/random.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::reconstruction {
namespace {

constexpr std::string_view kPrefix = ".edit-", kSuffix = ".ply.tmp";

// What a killed program has left behind: nothing was written to it for an hour.
void remove_abandoned(const Path& folder) {
  const auto names = platform::list_folder(folder).value_or(std::vector<std::string>());
  for (const std::string& name : names) {
    if (!name.starts_with(kPrefix) || !name.ends_with(kSuffix)) continue;
    const auto status = platform::link_status(folder / name);
    if (status && status->is_regular() && status->modified < now() - std::chrono::hours(1))
      (void)platform::remove_file(folder / name);
  }
}

Result<ModelFile> install(const Path& temporary, const Path& target, uint64_t expected_count,
                          const CancelToken& cancel) {
  const TrainerOutput written = TRY(check_brush_output_ply(temporary));
  if (written.splat_count != expected_count)
    return fail(unsupported_ply_error("导出 PLY 的 Splat 数量校验失败"));
  TRY(cancel.check());
  TRY(platform::move_replacing(temporary, target));
  return ModelFile{
      .path = target, .file_size = written.file_size, .splat_count = written.splat_count};
}

}  // namespace

Result<ModelFile> write_edited_model(const Path& source, const Path& target,
                                     const ModelEdits& edits, const CancelToken& cancel,
                                     const SplatProgress& progress) {
  uint64_t total = 0;
  const auto finding = [&](uint64_t done, uint64_t count) {
    total = 2 * count;
    if (progress) progress(done, total);
  };
  const ExportView view = TRY(ExportView::open(source, edits, cancel, finding));
  const auto writing = [&](uint64_t done, uint64_t size) {
    if (progress) progress(total / 2 + total / 2 * (double(done) / size), total);
  };

  const Path folder = target.parent_path();
  remove_abandoned(folder);
  const Path temporary =
      folder / fmt::format("{}{}{}", kPrefix, platform::random_uuid().text(), kSuffix);
  TRY(view.write_new(temporary, cancel, writing));
  Result<ModelFile> installed = install(temporary, target, view.splat_count(), cancel);
  if (!installed) (void)platform::remove_file(temporary);
  return installed;
}

}  // namespace torvane::reconstruction
