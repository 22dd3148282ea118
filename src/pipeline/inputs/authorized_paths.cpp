#include "pipeline/inputs/authorized_paths.h"

#include "base/failure_name.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"

namespace torvane::pipeline {

ServiceResult<Path> authorize_material_path(const Path& path, const AuthorizedRoots& roots) {
  if (!path.is_absolute())
    return fail("INVALID_PATH", Error::message("这不是绝对路径").about(path));
  auto real = platform::real_path(path);
  if (!real)
    return fail("INVALID_PATH",
                with_cause(real.error(), Error::message("输入不存在或不可访问")).about(path));
  const auto holds = [&](const Path& root) {
    return platform::real_path(root) == root && is_inside(*real, root);
  };
  if (!std::ranges::any_of(roots, holds))
    return fail("PATH_NOT_AUTHORIZED", "素材路径不在设置中授权的目录内");
  return *std::move(real);
}

ServiceResult<> list_authorized_directory(const Path& folder, const AuthorizedRoots& roots) {
  const Path real = TRY(authorize_material_path(folder, roots));
  for (const std::string& name : TRY(platform::list_folder(real)))
    TRY(authorize_material_path(real / name, roots));
  return {};
}

ServiceResult<> authorize_request_paths(const GenerationInputs& inputs,
                                        const AuthorizedRoots& roots) {
  // Before anything is read: the files of a reconstruction name its pictures.
  if (const auto* colmap = std::get_if<ReconstructionInput>(&inputs.value))
    TRY(list_authorized_directory(colmap->input.model, roots));
  // Before anything is looked for: nobody learns from a refusal whether a file elsewhere exists.
  if (const auto* captures = std::get_if<CaptureInputs>(&inputs.value))
    for (const CaptureInput& item : captures->items)
      for (const Path& path : given_paths(item.source)) TRY(authorize_material_path(path, roots));
  for (const Path& path : TRY(list_distinct_paths(inputs))) {
    if (platform::is_folder(path)) {
      TRY(list_authorized_directory(path, roots));
    } else {
      TRY(authorize_material_path(path, roots));
    }
  }
  return {};
}

Result<> authorize_run_inputs(const GenerationInputs& inputs, const process::RunContext& run) {
  if (!run.authorized_roots) return {};
  const auto authorized = authorize_request_paths(inputs, *run.authorized_roots);
  if (authorized) return {};
  return fail(authorized.error().as_error());
}

}  // namespace torvane::pipeline
