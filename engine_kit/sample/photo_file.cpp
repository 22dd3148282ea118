#include "photo_file.h"

#include <libexif/exif-data.h>

#include <cstdio>
#include <cstdlib>
#include <cstring>
// After cstdio, which it needs.
#include <jpeglib.h>

namespace sample {
namespace {

class ExifBlock {
 public:
  ExifBlock() : data_(exif_data_new()) {
    exif_data_set_option(data_, EXIF_DATA_OPTION_FOLLOW_SPECIFICATION);
    exif_data_set_data_type(data_, EXIF_DATA_TYPE_COMPRESSED);
    exif_data_set_byte_order(data_, EXIF_BYTE_ORDER_INTEL);
    exif_data_fix(data_);
  }
  ~ExifBlock() { exif_data_unref(data_); }
  ExifBlock(const ExifBlock&) = delete;
  ExifBlock& operator=(const ExifBlock&) = delete;

  void text(ExifIfd ifd, ExifTag tag, const std::string& value) {
    std::memcpy(room(ifd, tag, EXIF_FORMAT_ASCII, value.size() + 1), value.c_str(),
                value.size() + 1);
  }
  void number(ExifIfd ifd, ExifTag tag, int value) {
    exif_set_short(room(ifd, tag, EXIF_FORMAT_SHORT, 1), EXIF_BYTE_ORDER_INTEL,
                   static_cast<ExifShort>(value));
  }
  void ratio(ExifIfd ifd, ExifTag tag, ExifRational value) {
    exif_set_rational(room(ifd, tag, EXIF_FORMAT_RATIONAL, 1), EXIF_BYTE_ORDER_INTEL, value);
  }

  std::vector<uint8_t> bytes() const {
    unsigned char* saved = nullptr;
    unsigned int size = 0;
    exif_data_save_data(data_, &saved, &size);
    std::vector<uint8_t> bytes(saved, saved + size);
    std::free(saved);
    return bytes;
  }

 private:
  unsigned char* room(ExifIfd ifd, ExifTag tag, ExifFormat format, size_t components) {
    ExifContent* content = data_->ifd[ifd];
    if (ExifEntry* old = exif_content_get_entry(content, tag))
      exif_content_remove_entry(content, old);
    ExifEntry* entry = exif_entry_new();
    entry->tag = tag;
    entry->format = format;
    entry->components = components;
    entry->size = static_cast<unsigned int>(components * exif_format_get_size(format));
    // libexif frees the value with its own allocator, which is malloc's.
    entry->data = static_cast<unsigned char*>(std::calloc(entry->size, 1));
    exif_content_add_entry(content, entry);
    exif_entry_unref(entry);
    return entry->data;
  }

  ExifData* data_;
};

std::vector<uint8_t> phone_notes(int width, int height, int focal_length_in_35mm,
                                 const std::string& time) {
  ExifBlock exif;
  exif.text(EXIF_IFD_0, EXIF_TAG_MAKE, "Sample");
  exif.text(EXIF_IFD_0, EXIF_TAG_MODEL, "Sample Phone");
  exif.text(EXIF_IFD_0, EXIF_TAG_DATE_TIME, time);
  exif.number(EXIF_IFD_0, EXIF_TAG_ORIENTATION, 1);
  exif.text(EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL, time);
  exif.ratio(EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME, {1, 120});
  exif.ratio(EXIF_IFD_EXIF, EXIF_TAG_FNUMBER, {18, 10});
  exif.number(EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, 100);
  exif.ratio(EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH, {43, 10});
  exif.number(EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH_IN_35MM_FILM, focal_length_in_35mm);
  exif.number(EXIF_IFD_EXIF, EXIF_TAG_PIXEL_X_DIMENSION, width);
  exif.number(EXIF_IFD_EXIF, EXIF_TAG_PIXEL_Y_DIMENSION, height);
  return exif.bytes();
}

}  // namespace

bool write_photo(const std::filesystem::path& file, const std::vector<uint8_t>& pixels, int width,
                 int height, int focal_length_in_35mm, const std::string& time) {
  std::FILE* output = std::fopen(file.c_str(), "wb");
  if (!output) return false;
  jpeg_compress_struct jpeg{};
  jpeg_error_mgr errors{};
  jpeg.err = jpeg_std_error(&errors);  // ends the program on an error
  jpeg_create_compress(&jpeg);
  jpeg_stdio_dest(&jpeg, output);
  jpeg.image_width = width;
  jpeg.image_height = height;
  jpeg.input_components = 3;
  jpeg.in_color_space = JCS_RGB;
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, 92, TRUE);
  jpeg.write_JFIF_header = FALSE;
  jpeg_start_compress(&jpeg, TRUE);
  const std::vector<uint8_t> notes = phone_notes(width, height, focal_length_in_35mm, time);
  jpeg_write_marker(&jpeg, JPEG_APP0 + 1, notes.data(), static_cast<unsigned int>(notes.size()));
  while (jpeg.next_scanline < jpeg.image_height) {
    auto* row = const_cast<JSAMPROW>(&pixels[jpeg.next_scanline * size_t{3} * width]);
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  return std::fclose(output) == 0;
}

}  // namespace sample
