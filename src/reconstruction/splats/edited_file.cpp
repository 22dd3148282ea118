#include "reconstruction/splats/edited_file.h"

#include "platform/random.h"
#include "reconstruction/splats/trainer_output.h"

namespace torvane::reconstruction {
namespace {

constexpr std::string_view kPrefix = ".edit-", kSuffix = ".ply.tmp";

Result<ModelFile> install_model(const Path& temporary, const Path& target, uint64_t expected_count,
                                const CancelToken& cancel) {
  const TrainerOutput written = TRY(check_brush_output_ply(temporary));
  if (written.splat_count != expected_count)
    return fail(unsupported_ply_error("导出 PLY 的 Splat 数量校验失败"));
  TRY(cancel.check());
  TRY(platform::install(temporary, target));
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
  platform::remove_abandoned(folder, kPrefix, kSuffix);
  const Path temporary =
      folder / fmt::format("{}{}{}", kPrefix, platform::random_uuid().text(), kSuffix);
  TRY(view.write_new(temporary, cancel, writing));
  Result<ModelFile> installed = install_model(temporary, target, view.splat_count(), cancel);
  if (!installed) (void)platform::remove_file(temporary);
  return installed;
}

}  // namespace torvane::reconstruction
