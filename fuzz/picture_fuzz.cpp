// All that is read from a photo before it is used, on a file of any content.
#include "media/photos/gps_fix.h"
#include "media/pictures/orientation.h"
#include "media/pictures/picture_codec.h"
#include "media/pictures/png_camera_metadata.h"
#include "media/pictures/transparency.h"
#include "media/pictures/visible_pixels.h"
#include "platform/temporary_folder.h"

using namespace torvane;
using namespace torvane::media;

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const platform::TemporaryFolder folder;
  static const Path photo = folder.path() / "photo";
  (void)platform::remove_file(photo);
  (void)platform::write_new_file(photo, {reinterpret_cast<const char*>(data), size});

  (void)read_gps_metadata(photo);
  const auto info = read_image_projection_info(photo);
  // Larger ones only take time.
  if (!info || uint64_t{info->stored_size.width} * info->stored_size.height > 1 << 20) return 0;
  (void)count_visible_pixels(photo, 16);
  (void)resolve_image_orientation(*info);
  if (const auto picture = decode_rgba_picture({reinterpret_cast<const char*>(data), size}))
    (void)upright(*picture, info->exif_orientation);
  if (const auto picture = read_png(photo)) {
    const auto metadata = read_png_camera_metadata(photo, picture->size);
    if (metadata) (void)encode_png(flattened_over_black(*picture).value(), *metadata);
    (void)alpha_mask(*picture);
  }
  return 0;
}
