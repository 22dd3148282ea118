#include "media/pictures/picture_codec.h"

#include "media/pictures/jpeg_codec.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/transparency.h"

namespace torvane::media {

namespace {

bool is_png(std::string_view bytes) { return bytes.starts_with('\x89'); }

}  // namespace

Result<Picture> decode_picture(std::string_view bytes) {
  return is_png(bytes) ? decode_png(bytes) : decode_jpeg(bytes);
}

Result<Picture> decode_rgba_picture(std::string_view bytes) {
  if (!is_png(bytes)) return decode_jpeg(bytes, 4);
  return as_rgba(TRY(decode_png(bytes)));
}

}  // namespace torvane::media
