#include "pipeline/recovery/private_file.h"

#include "platform/files.h"
#include "project/working_folders.h"

namespace torvane::pipeline {

std::unexpected<Error> unsafe_file_error(std::string_view message) {
  return fail(Error::io(IoKind::kPermissionDenied, std::string(message)));
}

Result<bool> check_private_file(const Path& root, const Path& file) {
  const auto status = platform::link_status(file);
  const bool exists = status.has_value();
  if (!exists && !status.error().is_not_found()) return fail(status.error());
  const auto place = project::resolve_in_project(root, exists ? file : file.parent_path());
  if (!place && place.error().io_kind()) return fail(place.error());
  if (!place || (exists && !status->is_regular()))
    return unsafe_file_error("Unsafe COLMAP database recovery path");
  std::error_code error;
  if (exists && std::filesystem::hard_link_count(file, error) > 1)
    return unsafe_file_error(
        "COLMAP database recovery requires a private file, not a hard-linked source snapshot");
  return exists;
}

}  // namespace torvane::pipeline
