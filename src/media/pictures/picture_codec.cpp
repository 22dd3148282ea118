#include "media/pictures/picture_codec.h"

#include "media/pictures/jpeg_codec.h"
#include "media/pictures/picture_error.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/transparency.h"
#include "platform/files.h"

namespace torvane::media {

bool is_png(std::string_view bytes) { return bytes.starts_with('\x89'); }

Result<Picture> decode_picture(std::string_view bytes) {
  return is_png(bytes) ? decode_png(bytes) : decode_jpeg(bytes);
}

Result<Picture> decode_rgba_picture(std::string_view bytes) {
  if (!is_png(bytes)) return decode_jpeg(bytes, 4);
  return as_rgba(TRY(decode_png(bytes)));
}

Result<> check_picture(const Path& path) {
  const auto bytes = platform::read_file(path, kPictureMemoryLimit);
  if (!bytes) return {};  // whoever needs it says why
  Result<> read;
  if (!is_png(*bytes)) {
    read = check_jpeg(*bytes);
  } else if (auto picture = decode_png(*bytes); !picture) {
    read = fail(std::move(picture).error());
  }
  if (read || read.error().io_kind() != IoKind::kInvalidData) return {};
  return fail(picture_error(FailureName::kDamagedPicture, "图片解码失败", path, read.error()));
}

}  // namespace torvane::media
