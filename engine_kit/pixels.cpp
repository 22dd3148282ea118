#include "pixels.h"

#include <jpeglib.h>
#include <png.h>

#include <jerror.h>  // needs jpeglib.h

#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <functional>
#include <memory>

namespace kit {
namespace {

using torvane::Error;
using torvane::fail;
using torvane::Path;
using torvane::Result;

// A damaged header must not claim all memory.
constexpr uint64_t kMostPixels = 1 << 28;
constexpr int kPackedQuality = 95;
constexpr char kTooLarge[] = "the picture is too large";

struct Close {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, Close>;

struct JpegFailure : jpeg_error_mgr {
  std::jmp_buf leave;
  char text[JMSG_LENGTH_MAX];
};

void jump_on_failure(jpeg_common_struct& jpeg, JpegFailure& failure) {
  jpeg.err = jpeg_std_error(&failure);
  failure.error_exit = [](j_common_ptr info) {
    auto* self = static_cast<JpegFailure*>(info->err);
    info->err->format_message(info, self->text);
    std::longjmp(self->leave, 1);
  };
  failure.output_message = [](j_common_ptr) {};
}

// The library reports a failure by a jump, so nothing in these functions may need a destructor.
bool read_jpeg(const std::function<void(j_decompress_ptr)>& set_source, Needed needed,
               Pixels& pixels, JpegFailure& failure) {
  jpeg_decompress_struct jpeg;
  jump_on_failure(reinterpret_cast<jpeg_common_struct&>(jpeg), failure);
  // The library would go on and make the rest of a picture grey that was cut off.
  failure.emit_message = [](j_common_ptr info, int) {
    if (info->err->msg_code == JWRN_HIT_MARKER) info->err->error_exit(info);
  };
  jpeg_create_decompress(&jpeg);
  if (setjmp(failure.leave)) {
    jpeg_destroy_decompress(&jpeg);
    return false;
  }
  set_source(&jpeg);
  jpeg_read_header(&jpeg, TRUE);
  if (uint64_t(jpeg.image_width) * jpeg.image_height > kMostPixels) {
    std::memcpy(failure.text, kTooLarge, sizeof kTooLarge);
    jpeg_destroy_decompress(&jpeg);
    return false;
  }
  const auto suffices = [&](unsigned part) {
    return int(jpeg.image_width / part) >= needed.width &&
           int(jpeg.image_height / part) >= needed.height;
  };
  while (jpeg.scale_denom < 8 && suffices(2 * jpeg.scale_denom)) jpeg.scale_denom *= 2;
  jpeg.out_color_space = JCS_EXT_RGBA;
  jpeg_start_decompress(&jpeg);
  pixels.width = int(jpeg.output_width), pixels.height = int(jpeg.output_height);
  pixels.values.resize(size_t(jpeg.output_width) * jpeg.output_height * 4);
  while (jpeg.output_scanline < jpeg.output_height) {
    JSAMPROW row = pixels.values.data() + size_t(jpeg.output_scanline) * jpeg.output_width * 4;
    jpeg_read_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_decompress(&jpeg);
  jpeg_destroy_decompress(&jpeg);
  return true;
}

Result<Pixels> read_jpeg(const std::function<void(j_decompress_ptr)>& set_source,
                         Needed needed = {}) {
  Pixels pixels;
  JpegFailure failure;
  if (!read_jpeg(set_source, needed, pixels, failure)) return fail(std::string(failure.text));
  return pixels;
}

// The bytes are the caller's to free; after a failure nobody knows where they are.
bool write_jpeg(const Pixels& pixels, unsigned char*& bytes, unsigned long& size,
                JpegFailure& failure) {
  jpeg_compress_struct jpeg;
  jump_on_failure(reinterpret_cast<jpeg_common_struct&>(jpeg), failure);
  jpeg_create_compress(&jpeg);
  if (setjmp(failure.leave)) {
    jpeg_destroy_compress(&jpeg);
    return false;
  }
  jpeg_mem_dest(&jpeg, &bytes, &size);
  jpeg.image_width = unsigned(pixels.width), jpeg.image_height = unsigned(pixels.height);
  jpeg.input_components = 4;
  jpeg.in_color_space = JCS_EXT_RGBA;
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, kPackedQuality, TRUE);
  jpeg.comp_info[0].h_samp_factor = jpeg.comp_info[0].v_samp_factor = 1;  // colours in full
  jpeg_start_compress(&jpeg, TRUE);
  while (jpeg.next_scanline < jpeg.image_height) {
    JSAMPROW row = const_cast<uint8_t*>(pixels.values.data()) +
                   size_t(jpeg.next_scanline) * jpeg.image_width * 4;
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  return true;
}

Result<Pixels> read_png(std::FILE* file) {
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  Pixels pixels;
  if (png_image_begin_read_from_stdio(&png, file)) {
    if (uint64_t(png.width) * png.height > kMostPixels) {
      png_image_free(&png);
      return fail(kTooLarge);
    }
    pixels.has_alpha = png.format & PNG_FORMAT_FLAG_ALPHA;
    png.format = PNG_FORMAT_RGBA;
    png.flags |= PNG_IMAGE_FLAG_16BIT_sRGB;  // unless the file says otherwise
    pixels.width = int(png.width), pixels.height = int(png.height);
    pixels.values.resize(PNG_IMAGE_SIZE(png));
    png_image_finish_read(&png, nullptr, pixels.values.data(), 0, nullptr);
  }
  if (PNG_IMAGE_FAILED(png)) return fail(std::string(png.message));
  return pixels;
}

}  // namespace

Result<Pixels> read_pixels(const Path& path, Needed needed) {
  const File file(std::fopen(path.c_str(), "rb"));
  if (!file) return fail(Error::io(errno));
  const int first = std::fgetc(file.get());
  std::rewind(file.get());
  if (first == 0x89) return read_png(file.get());
  if (first != 0xff) return fail("neither a JPEG nor a PNG picture");
  return read_jpeg([&](j_decompress_ptr jpeg) { jpeg_stdio_src(jpeg, file.get()); }, needed);
}

Result<std::vector<uint8_t>> pack(const Pixels& pixels) {
  unsigned char* bytes = nullptr;
  unsigned long size = 0;
  JpegFailure failure;
  if (!write_jpeg(pixels, bytes, size, failure)) return fail(std::string(failure.text));
  std::vector<uint8_t> packed(bytes, bytes + size);
  std::free(bytes);
  return packed;
}

Result<Pixels> unpack(std::span<const uint8_t> packed) {
  return read_jpeg(
      [&](j_decompress_ptr jpeg) { jpeg_mem_src(jpeg, packed.data(), packed.size()); });
}

Result<> write_png(const Path& path, const Pixels& pixels) {
  png_image png{};
  png.version = PNG_IMAGE_VERSION;
  png.width = png_uint_32(pixels.width), png.height = png_uint_32(pixels.height);
  png.format = PNG_FORMAT_RGBA;
  png.flags = PNG_IMAGE_FLAG_FAST;
  if (!png_image_write_to_file(&png, path.c_str(), 0, pixels.values.data(), 0, nullptr)) {
    return fail(std::string(png.message));
  }
  return {};
}

}  // namespace kit
