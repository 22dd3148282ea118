#include "media/pictures/jpeg_codec.h"

#include <csetjmp>
#include <cstdio>

#include <jpeglib.h>

#include <jerror.h>  // needs jpeglib.h

namespace torvane::media {
namespace {

// Photos that come into view step by step have some ten. Each goes over the whole picture, however
// few bytes it has.
constexpr int kMostScans = 100;

struct Errors : jpeg_error_mgr {
  std::jmp_buf leave;
  char text[JMSG_LENGTH_MAX] = {};
};

[[noreturn]] void leave(j_common_ptr jpeg) {
  auto* errors = static_cast<Errors*>(jpeg->err);
  errors->format_message(jpeg, errors->text);
  std::longjmp(errors->leave, 1);
}

// The library leaves by a jump when something is wrong: nothing here may need a destructor.
bool decode(std::string_view bytes, Errors& errors, Picture& picture) {
  jpeg_decompress_struct jpeg;
  jpeg.err = jpeg_std_error(&errors);
  errors.error_exit = leave;
  // It would fill with grey what is missing at the end.
  errors.emit_message = [](j_common_ptr info, int) {
    if (info->err->msg_code == JWRN_HIT_MARKER || info->err->msg_code == JWRN_JPEG_EOF) leave(info);
  };
  jpeg_create_decompress(&jpeg);
  jpeg_progress_mgr progress = {};
  progress.progress_monitor = [](j_common_ptr info) {
    const int scan = reinterpret_cast<j_decompress_ptr>(info)->input_scan_number;
    if (scan > kMostScans) ERREXIT1(info, JERR_BAD_SCAN_SCRIPT, scan);
  };
  jpeg.progress = &progress;
  if (setjmp(errors.leave) != 0) {
    jpeg_destroy_decompress(&jpeg);
    return false;
  }
  jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
  jpeg_read_header(&jpeg, TRUE);
  jpeg.out_color_space = picture.channels == 4 ? JCS_EXT_RGBA : JCS_RGB;
  picture.size = {.width = jpeg.image_width, .height = jpeg.image_height};
  if (picture.row_bytes() * picture.size.height > kPictureMemoryLimit)
    ERREXIT(&jpeg, JERR_OUT_OF_MEMORY);
  picture.samples.resize(picture.row_bytes() * picture.size.height);
  jpeg_start_decompress(&jpeg);
  while (jpeg.output_scanline < jpeg.output_height) {
    JSAMPROW row = picture.samples.data() + jpeg.output_scanline * picture.row_bytes();
    jpeg_read_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_decompress(&jpeg);
  jpeg_destroy_decompress(&jpeg);
  return true;
}

}  // namespace

Result<Picture> decode_jpeg(std::string_view bytes, int channels) {
  Errors errors;
  Picture picture{.channels = channels};
  if (!decode(bytes, errors, picture)) return fail(errors.text);
  return picture;
}

}  // namespace torvane::media
