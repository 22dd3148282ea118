#include "media/pictures/jpeg_codec.h"

#include <csetjmp>
#include <cstdio>
#include <cstdlib>
#include <memory>
#include <span>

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

// What is left of white light by colour and black. Stored as Photoshop does it, 255 is no ink.
void mix_inks(const JSAMPLE* inks, bool photoshop, int channels, std::span<uint8_t> colours) {
  for (size_t i = 0; i < colours.size(); i += channels, inks += 4) {
    const auto light = [&](int ink) { return photoshop ? inks[ink] : 255 - inks[ink]; };
    for (int colour = 0; colour < 3; ++colour) colours[i + colour] = light(colour) * light(3) / 255;
    if (channels == 4) colours[i + 3] = 255;
  }
}

// In a fraction of its size, as the library can read it. The library leaves by a jump when
// something is wrong: nothing here may need a destructor.
bool decode(std::string_view bytes, unsigned int fraction, Errors& errors, Picture& picture) {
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
  jpeg.mem->max_memory_to_use = 2 * kPictureMemoryLimit;
  jpeg_mem_src(&jpeg, reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size());
  jpeg_read_header(&jpeg, TRUE);
  const bool has_inks = jpeg.num_components == 4;
  jpeg.out_color_space = has_inks ? JCS_CMYK : picture.channels == 4 ? JCS_EXT_RGBA : JCS_RGB;
  jpeg.scale_denom = fraction;
  jpeg_calc_output_dimensions(&jpeg);
  picture.size = {.width = jpeg.output_width, .height = jpeg.output_height};
  if (picture.row_bytes() * picture.size.height > kPictureMemoryLimit)
    ERREXIT(&jpeg, JERR_OUT_OF_MEMORY);
  picture.samples.resize(picture.row_bytes() * picture.size.height);
  jpeg_start_decompress(&jpeg);
  JSAMPARRAY inks = jpeg.mem->alloc_sarray(reinterpret_cast<j_common_ptr>(&jpeg), JPOOL_IMAGE,
                                           jpeg.output_width * 4, 1);
  while (jpeg.output_scanline < jpeg.output_height) {
    JSAMPROW colours = picture.samples.data() + jpeg.output_scanline * picture.row_bytes();
    jpeg_read_scanlines(&jpeg, has_inks ? inks : &colours, 1);
    if (has_inks)
      mix_inks(*inks, jpeg.saw_Adobe_marker, picture.channels, {colours, picture.row_bytes()});
  }
  jpeg_finish_decompress(&jpeg);
  jpeg_destroy_decompress(&jpeg);
  return true;
}

// Left by the same jump. The library gives the memory, also when it has failed.
bool encode(const Picture& picture, Errors& errors, unsigned char*& bytes, unsigned long& size) {
  jpeg_compress_struct jpeg;
  jpeg.err = jpeg_std_error(&errors);
  errors.error_exit = leave;
  jpeg_create_compress(&jpeg);
  if (setjmp(errors.leave) != 0) {
    jpeg_destroy_compress(&jpeg);
    return false;
  }
  jpeg_mem_dest(&jpeg, &bytes, &size);
  jpeg.image_width = picture.size.width;
  jpeg.image_height = picture.size.height;
  jpeg.input_components = 3;
  jpeg.in_color_space = JCS_RGB;
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, 97, TRUE);
  jpeg.write_JFIF_header = FALSE;  // EXIF's block takes its place
  jpeg_start_compress(&jpeg, TRUE);
  while (jpeg.next_scanline < jpeg.image_height) {
    auto* row = const_cast<JSAMPROW>(&picture.samples[jpeg.next_scanline * picture.row_bytes()]);
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  return true;
}

std::unexpected<Error> failure(const Errors& errors) {
  const bool too_large =
      errors.msg_code == JERR_OUT_OF_MEMORY || errors.msg_code == JERR_NO_BACKING_STORE;
  return fail(too_large ? Error::io(IoKind::kOutOfMemory, kPictureTooLarge)
                        : Error::io(IoKind::kInvalidData, errors.text));
}

}  // namespace

Result<Picture> decode_jpeg(std::string_view bytes, int channels) {
  Errors errors;
  Picture picture{.channels = channels};
  if (!decode(bytes, 1, errors, picture)) return failure(errors);
  return picture;
}

Result<> check_jpeg(std::string_view bytes) {
  Errors errors;
  Picture small{.channels = 3};
  if (!decode(bytes, 8, errors, small)) return failure(errors);
  return {};
}

Result<std::string> encode_jpeg(const Picture& picture, std::string_view exif) {
  Errors errors;
  unsigned char* memory = nullptr;
  unsigned long size = 0;
  const bool encoded = encode(picture, errors, memory, size);
  const std::unique_ptr<unsigned char, decltype(&std::free)> owner(memory, std::free);
  if (!encoded) return failure(errors);
  std::string bytes(reinterpret_cast<const char*>(memory), size);
  if (exif.empty()) return bytes;
  const std::string block = std::string("Exif\0\0", 6).append(exif);
  const size_t length = block.size() + 2;
  if (length > UINT16_MAX) return bytes;  // no JPEG has had it
  const char head[] = {'\xFF', '\xE1', static_cast<char>(length >> 8), static_cast<char>(length)};
  return bytes.insert(2, std::string(head, sizeof head) + block);
}

}  // namespace torvane::media
