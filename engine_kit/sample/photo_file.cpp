#include "photo_file.h"

#include <libexif/exif-data.h>

#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <cstring>
// After cstdio, which it needs.
#include <jpeglib.h>

namespace sample {
namespace {

constexpr ExifLong kFine = 10000;  // parts of a second of arc

// libexif has them as plain numbers.
constexpr ExifTag gps_tag(int number) { return static_cast<ExifTag>(number); }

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
  void byte(ExifIfd ifd, ExifTag tag, int value) {
    *room(ifd, tag, EXIF_FORMAT_BYTE, 1) = static_cast<unsigned char>(value);
  }
  void ratios(ExifIfd ifd, ExifTag tag, std::initializer_list<ExifRational> values) {
    unsigned char* place = room(ifd, tag, EXIF_FORMAT_RATIONAL, values.size());
    for (const ExifRational value : values) {
      exif_set_rational(place, EXIF_BYTE_ORDER_INTEL, value);
      place += exif_format_get_size(EXIF_FORMAT_RATIONAL);
    }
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

// Degrees, minutes and seconds.
void coordinate(ExifBlock& exif, ExifTag tag, ExifTag direction_tag, double degrees,
                const char* directions) {
  exif.text(EXIF_IFD_GPS, direction_tag, std::string(1, directions[degrees < 0]));
  const auto parts = static_cast<uint64_t>(std::llround(std::abs(degrees) * 3600 * kFine));
  exif.ratios(EXIF_IFD_GPS, tag,
              {{static_cast<ExifLong>(parts / kFine / 3600), 1},
               {static_cast<ExifLong>(parts / kFine / 60 % 60), 1},
               {static_cast<ExifLong>(parts % (60 * kFine)), kFine}});
}

void add_gps(ExifBlock& exif, const GpsFix& fix) {
  const auto metres = [](double value) {
    return ExifRational{static_cast<ExifLong>(std::llround(std::abs(value) * 1000)), 1000};
  };
  coordinate(exif, gps_tag(EXIF_TAG_GPS_LATITUDE), gps_tag(EXIF_TAG_GPS_LATITUDE_REF), fix.latitude,
             "NS");
  coordinate(exif, gps_tag(EXIF_TAG_GPS_LONGITUDE), gps_tag(EXIF_TAG_GPS_LONGITUDE_REF),
             fix.longitude, "EW");
  exif.byte(EXIF_IFD_GPS, gps_tag(EXIF_TAG_GPS_ALTITUDE_REF), fix.altitude < 0);
  exif.ratios(EXIF_IFD_GPS, gps_tag(EXIF_TAG_GPS_ALTITUDE), {metres(fix.altitude)});
  exif.text(EXIF_IFD_GPS, gps_tag(EXIF_TAG_GPS_MAP_DATUM), "WGS-84");
  exif.ratios(EXIF_IFD_GPS, gps_tag(EXIF_TAG_GPS_H_POSITIONING_ERROR), {metres(fix.error)});
}

std::vector<uint8_t> exif_block(const Camera& camera, const std::string& time,
                                const std::optional<GpsFix>& gps) {
  ExifBlock exif;
  exif.text(EXIF_IFD_0, EXIF_TAG_MAKE, "Sample");
  exif.text(EXIF_IFD_0, EXIF_TAG_MODEL, camera.is_panorama() ? "Sample 360" : "Sample Phone");
  exif.text(EXIF_IFD_0, EXIF_TAG_DATE_TIME, time);
  exif.number(EXIF_IFD_0, EXIF_TAG_ORIENTATION, 1);
  exif.text(EXIF_IFD_EXIF, EXIF_TAG_DATE_TIME_ORIGINAL, time);
  exif.ratios(EXIF_IFD_EXIF, EXIF_TAG_EXPOSURE_TIME, {{1, 120}});
  exif.ratios(EXIF_IFD_EXIF, EXIF_TAG_FNUMBER, {{18, 10}});
  exif.number(EXIF_IFD_EXIF, EXIF_TAG_ISO_SPEED_RATINGS, 100);
  if (!camera.is_panorama()) {
    exif.ratios(EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH, {{43, 10}});
    const float longer_edge = static_cast<float>(std::max(camera.size.width, camera.size.height));
    exif.number(EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH_IN_35MM_FILM,
                static_cast<int>(std::lround(camera.focal_length * 36 / longer_edge)));
  }
  exif.number(EXIF_IFD_EXIF, EXIF_TAG_PIXEL_X_DIMENSION, camera.size.width);
  exif.number(EXIF_IFD_EXIF, EXIF_TAG_PIXEL_Y_DIMENSION, camera.size.height);
  if (gps) add_gps(exif, *gps);
  return exif.bytes();
}

// Photo Sphere metadata.
std::string panorama_block(Size size) {
  return std::string("http://ns.adobe.com/xap/1.0/") + '\0' +
         fmt::format(
             "<?xpacket begin='\uFEFF' id='W5M0MpCehiHzreSzNTczkc9d'?>"
             "<x:xmpmeta xmlns:x='adobe:ns:meta/'>"
             "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'>"
             "<rdf:Description rdf:about='' xmlns:GPano='http://ns.google.com/photos/1.0/panorama/'"
             " GPano:ProjectionType='equirectangular' GPano:UsePanoramaViewer='True'"
             " GPano:FullPanoWidthPixels='{0}' GPano:FullPanoHeightPixels='{1}'"
             " GPano:CroppedAreaImageWidthPixels='{0}' GPano:CroppedAreaImageHeightPixels='{1}'"
             " GPano:CroppedAreaLeftPixels='0' GPano:CroppedAreaTopPixels='0'/>"
             "</rdf:RDF></x:xmpmeta><?xpacket end='w'?>",
             size.width, size.height);
}

}  // namespace

torvane::Result<> write_photo(const torvane::Path& file, const std::vector<uint8_t>& pixels,
                              const Camera& camera, const std::string& time,
                              const std::optional<GpsFix>& gps) {
  std::FILE* output = std::fopen(file.c_str(), "wb");
  if (!output) return torvane::fail(fmt::format("{} can't be written", file.native()));
  jpeg_compress_struct jpeg{};
  jpeg_error_mgr errors{};
  jpeg.err = jpeg_std_error(&errors);  // ends the program on an error
  jpeg_create_compress(&jpeg);
  jpeg_stdio_dest(&jpeg, output);
  jpeg.image_width = camera.size.width;
  jpeg.image_height = camera.size.height;
  jpeg.input_components = 3;
  jpeg.in_color_space = JCS_RGB;
  jpeg_set_defaults(&jpeg);
  jpeg_set_quality(&jpeg, 92, TRUE);
  jpeg.write_JFIF_header = FALSE;
  jpeg_start_compress(&jpeg, TRUE);
  const auto add_block = [&](const auto& block) {
    jpeg_write_marker(&jpeg, JPEG_APP0 + 1, reinterpret_cast<const JOCTET*>(block.data()),
                      static_cast<unsigned int>(block.size()));
  };
  add_block(exif_block(camera, time, gps));
  if (camera.is_panorama()) add_block(panorama_block(camera.size));
  while (jpeg.next_scanline < jpeg.image_height) {
    auto* row = const_cast<JSAMPROW>(&pixels[jpeg.next_scanline * size_t{3} * camera.size.width]);
    jpeg_write_scanlines(&jpeg, &row, 1);
  }
  jpeg_finish_compress(&jpeg);
  jpeg_destroy_compress(&jpeg);
  if (std::fclose(output) != 0)
    return torvane::fail(fmt::format("{} can't be written", file.native()));
  return {};
}

}  // namespace sample
