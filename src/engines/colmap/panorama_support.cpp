#include "engines/colmap/panorama_support.h"

#include <cerrno>

#include "engines/colmap/cli_family.h"
#include "engines/colmap/version.h"
#include "engines/probe.h"
#include "platform/temporary_folder.h"

namespace torvane::engines {
namespace {

// No help text names the cameras. But with an unknown one COLMAP doesn't even look into a folder
// without pictures.
Result<bool> accepts_camera(const Path& colmap, const std::string& options,
                            const CancelToken& cancel) {
  const platform::TemporaryFolder temporary;
  const Path& folder = temporary.path();
  const Path pictures = folder / "pictures";
  TRY(platform::create_folders(pictures));
  // Without room for its database COLMAP fails as with an unknown camera.
  constexpr size_t kRoom = 1 << 20;
  if (const auto room = platform::write_new_file(folder / "room", std::string(kRoom, ' ')); !room)
    return fail(Error::io(room.error().os_error().value_or(EIO), folder.parent_path()));
  const auto output = TRY(run_probe(
      {.executable = colmap,
       .arguments = {"feature_extractor", "--database_path", folder / "database.db", "--image_path",
                     pictures, "--ImageReader.camera_model", "EQUIRECTANGULAR",
                     "--ImageReader.camera_params", "64,32", options + ".use_gpu", "0"}},
      cancel));
  return output.success();
}

}  // namespace

Result<> check_panorama_support(const EnginePaths& engines, const CancelToken& cancel) {
  const std::string options = extraction_options(TRY(colmap_cli_family(engines.colmap, cancel)));
  if (TRY(accepts_camera(engines.colmap, options, cancel))) return {};
  return fail(
      Error::of(Error::Kind::kUnsupportedEngineVersion,
                fmt::format("已安装的 COLMAP 不支持全景相机（EQUIRECTANGULAR），无法处理全景素材。"
                            "请安装 COLMAP {} 或更高版本。",
                            kColmapVersion)));
}

}  // namespace torvane::engines
