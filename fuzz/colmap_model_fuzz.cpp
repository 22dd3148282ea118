// The files of a COLMAP model, with any content: cameras, images and points stand one after the
// other in the input, between lines "----", and are read as binary and as text.
#include <cstdlib>

#include "base/log.h"
#include "platform/temporary_folder.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

using namespace torvane;
using namespace torvane::reconstruction;

namespace {

constexpr std::string_view kSeparator = "\n----\n";

std::array<std::string_view, 3> parts_of(std::string_view input) {
  std::array<std::string_view, 3> parts;
  for (std::string_view& part : parts) {
    part = input.substr(0, input.find(kSeparator));
    input.remove_prefix(std::min(input.size(), part.size() + kSeparator.size()));
  }
  return parts;
}

void replace(const Path& path, std::string_view bytes) {
  (void)platform::remove_file(path);
  (void)platform::write_new_file(path, bytes);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const platform::TemporaryFolder folder;
  static const Path binary = folder.path() / "binary", text = folder.path() / "text";
  static const Path written = folder.path() / "written";
  static const bool made = platform::create_folders(binary) && platform::create_folders(text);
  if (!made) std::abort();
  log::set_filter("off");  // every refusal has its line

  const auto parts = parts_of({reinterpret_cast<const char*>(data), size});
  const char* names[] = {"cameras", "images", "points3D"};
  for (size_t i = 0; i < 3; ++i) {
    replace(binary / (std::string(names[i]) + ".bin"), parts[i]);
    replace(text / (std::string(names[i]) + ".txt"), parts[i]);
  }

  for (const Path& model : {binary, text}) {
    (void)read_colmap_cameras(model);
    (void)read_colmap_image_poses(model);
    (void)for_each_colmap_image(model, Observations::kRead, [](auto&) { return Result<>(); });
    (void)for_each_colmap_point(model, [](auto&) { return Result<>(); });
    const auto loaded = load_validated_sparse_model(model);
    if (!loaded) continue;
    // What is written is what was read.
    if (!write_colmap_model_binary(*loaded, written)) std::abort();
    if (model == binary && platform::read_file(written / "images.bin").value() != parts[1])
      std::abort();
    if (!load_validated_sparse_model(written)) std::abort();
  }
  return 0;
}
