#include "media/files_identity.h"

#include "base/failure_name.h"
#include "base/sha256.h"
#include "media/accepted_files.h"
#include "platform/files.h"

namespace torvane::media {
namespace {

// Also of a photo that is dated before 1970.
auto nanoseconds(const platform::FileStatus& file) {
  return static_cast<unsigned __int128>(file.modified.time_since_epoch().count());
}

}  // namespace

Result<std::string> compute_files_identity(std::string_view kind, const std::vector<Path>& files) {
  Sha256 digest;
  digest.add(kind);
  for (const Path& file : files) {
    const Path real = TRY(platform::real_path(file));
    const platform::FileStatus status = TRY(platform::file_status(real));
    if (!status.is_regular()) return fail(Error::unsupported_path(file));
    digest.add_text(real.native());
    digest.add_number(status.size);
    digest.add_number(nanoseconds(status));
  }
  return digest.hex();
}

Result<std::string> compute_image_folder_identity(const Path& folder) {
  const Path real = TRY(platform::real_path(folder));
  return compute_files_identity("folder", TRY(read_dir_sorted(real)));
}

Result<std::string> compute_input_source_identity(const Path& folder) {
  const Path real = TRY(platform::real_path(folder));
  Sha256 digest;
  digest.add(real.native());
  for (const Path& file : TRY(read_dir_sorted(real))) {
    const auto status = TRY(platform::file_status(file));
    digest.add_text(file.filename().native());
    digest.add_number(status.size);
    digest.add_number(nanoseconds(status));
  }
  return digest.hex();
}

Error material_changed_error() {
  return named(FailureName::kChangedCaptures,
               Error::message("素材文件已发生变化，请重新分析后再生成"));
}

}  // namespace torvane::media
