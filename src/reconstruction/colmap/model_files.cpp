#include "reconstruction/colmap/model_files.h"

#include "base/text.h"
#include "platform/files.h"
#include "reconstruction/colmap/validation_error.h"

namespace torvane::reconstruction {

Result<std::vector<Path>> locate_colmap_model_files(const Path& model) {
  const char* extension = platform::is_file(model / "cameras.bin") ? ".bin" : ".txt";
  const auto path_of = [&](const char* name) { return model / (std::string(name) + extension); };

  std::vector<Path> files;
  for (const char* name : {"cameras", "images", "points3D"}) {
    files.push_back(path_of(name));
    const auto status = platform::link_status(files.back());
    if (!status || !status->is_regular())
      return damaged("可复用 COLMAP 模型缺少文件：" + shown(files.back()));
  }

  const auto rigs = platform::link_status(path_of("rigs"));
  const auto frames = platform::link_status(path_of("frames"));
  if (!rigs && !frames) return files;
  if ((rigs && !rigs->is_regular()) || (frames && !frames->is_regular()))
    return damaged("可复用 COLMAP 4.x 模型包含不安全的 rigs.bin 或 frames.bin");
  if (!rigs || !frames) return damaged("可复用 COLMAP 4.x 模型的 rigs.bin 与 frames.bin 不完整");
  files.push_back(path_of("rigs"));
  files.push_back(path_of("frames"));
  return files;
}

Result<std::string> hash_sparse_model_files(const Path& model, const CancelToken& cancel) {
  std::vector<Path> files;
  for (const char* name : kBinaryModelFiles) files.push_back(model / name);
  if (!std::ranges::all_of(files, platform::is_file)) files = TRY(locate_colmap_model_files(model));
  Sha256 digest;
  for (const Path& file : files) digest.add(TRY(sha256_file(file, cancel)));
  return digest.hex();
}

Result<> hash_legacy_identity_input(Sha256& identity, std::string_view role, std::string_view name,
                                    const Path& file, const CancelToken& cancel) {
  const auto status = TRY(platform::link_status(file));
  if (!status.is_regular())
    return imported_colmap_validation_error("legacy identity input is not a regular file");
  identity.add_text(role);
  identity.add_text(name);
  identity.add_number(status.size);
  return identity.add_file(file, cancel);
}

bool is_safe_image_name(std::string_view name) {
  return name.find_first_of("\n\r") == std::string_view::npos &&
         std::ranges::all_of(split(name, '/'), is_plain_component);
}

Result<Path> resolve_contained_file(const Path& folder, std::string_view name) {
  if (!is_safe_image_name(name)) return colmap_data_mismatch_error();
  const Path base = TRY(platform::real_path(folder));
  Path file = TRY(platform::real_path(base / name));
  if (!is_inside(file, base) || !platform::is_file(file)) return colmap_data_mismatch_error();
  return file;
}

}  // namespace torvane::reconstruction
