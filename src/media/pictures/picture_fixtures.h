// Small pictures for tests, made byte by byte so that every part can be wrong.
#pragma once

#include <zlib.h>

#include <jpeglib.h>
#include <cstdio>

#include "media/pictures/picture_header.h"
#include "platform/temporary_folder.h"

namespace torvane::media::fixtures {

inline std::string big_endian(uint64_t value, int bytes) {
  std::string text;
  while (bytes-- > 0) text += static_cast<char>(value >> (8 * bytes));
  return text;
}

// ---- EXIF

struct Tag {
  uint16_t tag, type;
  uint32_t count;
  std::string value;  // big-endian
};
inline Tag short_tag(uint16_t tag, uint16_t value) { return {tag, 3, 1, big_endian(value, 2)}; }
inline Tag byte_tag(uint16_t tag, uint8_t value) { return {tag, 1, 1, big_endian(value, 1)}; }
inline Tag text_tag(uint16_t tag, std::string text) {
  text += '\0';
  return {tag, 2, static_cast<uint32_t>(text.size()), text};
}
inline Tag rational_tag(uint16_t tag, std::vector<std::pair<uint32_t, uint32_t>> values) {
  std::string bytes;
  for (const auto& [above, below] : values) bytes += big_endian(above, 4) + big_endian(below, 4);
  return {tag, 5, static_cast<uint32_t>(values.size()), bytes};
}

// One directory that begins at the offset.
inline std::string directory(uint32_t offset, const std::vector<Tag>& tags) {
  std::string entries = big_endian(tags.size(), 2), values;
  const uint32_t values_begin = offset + 2 + 12 * tags.size() + 4;
  for (const Tag& tag : tags) {
    entries += big_endian(tag.tag, 2) + big_endian(tag.type, 2) + big_endian(tag.count, 4);
    if (tag.value.size() <= 4) {
      entries += tag.value + std::string(4 - tag.value.size(), '\0');
    } else {
      entries += big_endian(values_begin + values.size(), 4);
      values += tag.value;
    }
  }
  return entries + big_endian(0, 4) + values;
}

enum class ExifDirectory : uint16_t { kCamera = 0x8769, kGps = 0x8825 };

inline std::string exif(const std::vector<Tag>& tags, const std::vector<Tag>& inner = {},
                        ExifDirectory kind = ExifDirectory::kGps) {
  std::vector<Tag> first = tags;
  uint32_t inner_begin = 0;
  if (!inner.empty()) {
    first.push_back({static_cast<uint16_t>(kind), 4, 1, big_endian(0, 4)});
    inner_begin = 8 + directory(8, first).size();
    first.back().value = big_endian(inner_begin, 4);
  }
  std::string block = std::string("MM\0\x2A", 4) + big_endian(8, 4) + directory(8, first);
  if (!inner.empty()) block += directory(inner_begin, inner);
  return block;
}
inline std::string camera_exif(const std::vector<Tag>& tags) {
  return exif({}, tags, ExifDirectory::kCamera);
}
inline std::string focal_length_on_film(uint16_t millimetres) {
  return camera_exif({short_tag(0xA405, millimetres)});
}
inline std::string orientation(uint16_t value) { return exif({short_tag(0x112, value)}); }

// As cameras that are set to Adobe RGB write it.
inline std::string adobe_rgb() {
  const auto at = [](uint16_t tag, uint32_t offset) {
    return Tag{tag, 4, 1, big_endian(offset, 4)};
  };
  constexpr uint32_t kExif = 26, kInteroperability = 56;
  return std::string("MM\0\x2A", 4) + big_endian(8, 4) + directory(8, {at(0x8769, kExif)}) +
         directory(kExif, {short_tag(0xA001, 0xFFFF), at(0xA005, kInteroperability)}) +
         directory(kInteroperability, {text_tag(1, "R03")});
}

// ---- Colour profiles

// That of sRGB, or one in which the first of the three numbers is green and the second red.
inline std::string colour_profile(bool green_comes_first) {
  const auto fixed = [](std::initializer_list<double> values) {
    std::string bytes;
    for (const double value : values)
      bytes += big_endian(static_cast<uint32_t>(std::lround(value * 65536)), 4);
    return bytes;
  };
  const std::string zeros(4, '\0'), xyz = "XYZ " + zeros;
  const std::string red = xyz + fixed({0.4361, 0.2225, 0.0139}),
                    green = xyz + fixed({0.3851, 0.7169, 0.0971}),
                    blue = xyz + fixed({0.1431, 0.0606, 0.7141}),
                    white = xyz + fixed({0.9642, 1, 0.8249}),
                    curve = "para" + zeros + std::string("\0\3\0\0", 4) +
                            fixed({2.4, 1 / 1.055, 0.055 / 1.055, 1 / 12.92, 0.04045});
  const std::pair<const char*, const std::string&> tags[] = {
      {"wtpt", white},
      {"rXYZ", green_comes_first ? green : red},
      {"gXYZ", green_comes_first ? red : green},
      {"bXYZ", blue},
      {"rTRC", curve},
      {"gTRC", curve},
      {"bTRC", curve}};
  constexpr uint32_t kHeader = 128;
  std::string table = big_endian(std::size(tags), 4), data;
  for (const auto& [name, value] : tags) {
    const uint32_t begin = kHeader + 4 + 12 * std::size(tags) + data.size();
    table += name + big_endian(begin, 4) + big_endian(value.size(), 4);
    data += value;
  }
  std::string profile = big_endian(kHeader + table.size() + data.size(), 4) + zeros +
                        std::string("\x04\x30\0\0", 4) + "mntrRGB XYZ " + std::string(12, '\0') +
                        "acsp";
  profile.resize(68);
  profile += fixed({0.9642, 1, 0.8249});
  profile.resize(kHeader);
  return profile + table + data;
}

// ---- XMP

inline std::string xmp(std::string_view attributes) {
  return fmt::format(
      "<?xpacket begin='' id='W5M0MpCehiHzreSzNTczkc9d'?><x:xmpmeta xmlns:x='adobe:ns:meta/'>"
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#'><rdf:Description "
      "xmlns:GPano='http://ns.google.com/photos/1.0/panorama/' "
      "xmlns:exif='http://ns.adobe.com/exif/1.0/' xmlns:tiff='http://ns.adobe.com/tiff/1.0/' "
      "{}/></rdf:RDF></x:xmpmeta><?xpacket end='w'?>",
      attributes);
}
inline std::string full_panorama(uint32_t width, uint32_t height, std::string_view left = "0",
                                 std::string_view projection = "equirectangular") {
  return fmt::format(
      "GPano:ProjectionType='{3}' GPano:CroppedAreaLeftPixels='{2}' GPano:CroppedAreaTopPixels='0' "
      "GPano:CroppedAreaImageWidthPixels='{0}' GPano:CroppedAreaImageHeightPixels='{1}' "
      "GPano:FullPanoWidthPixels='{0}' GPano:FullPanoHeightPixels='{1}'",
      width, height, left, projection);
}

// ---- JPEG

inline std::string segment(uint8_t marker, std::string_view data) {
  return std::string("\xFF") + static_cast<char>(marker) + big_endian(data.size() + 2, 2) +
         std::string(data);
}
inline std::string exif_segment(std::string_view block) {
  return segment(0xE1, std::string("Exif\0\0", 6) + std::string(block));
}
inline std::string xmp_segment(std::string_view packet) {
  return segment(0xE1, std::string("http://ns.adobe.com/xap/1.0/\0", 29) + std::string(packet));
}

inline std::string profile_segment(std::string_view profile, int number = 1, int count = 1) {
  return segment(0xE2, std::string("ICC_PROFILE\0", 12) + static_cast<char>(number) +
                           static_cast<char>(count) + std::string(profile));
}

// A real picture with more segments behind its first two bytes. Four components are CMYK.
inline std::string jpeg(PictureSize size, std::string_view segments = {}, int components = 3,
                        bool progressive = false) {
  jpeg_error_mgr errors;
  jpeg_compress_struct compress;
  compress.err = jpeg_std_error(&errors);
  jpeg_create_compress(&compress);
  unsigned char* bytes = nullptr;
  unsigned long count = 0;
  jpeg_mem_dest(&compress, &bytes, &count);
  compress.image_width = size.width;
  compress.image_height = size.height;
  compress.input_components = components;
  compress.in_color_space = components == 4 ? JCS_CMYK : components == 1 ? JCS_GRAYSCALE : JCS_RGB;
  jpeg_set_defaults(&compress);
  if (progressive) jpeg_simple_progression(&compress);
  jpeg_start_compress(&compress, TRUE);
  std::vector<JSAMPLE> row(size_t{size.width} * components, 0x60);
  JSAMPROW rows[] = {row.data()};
  while (compress.next_scanline < size.height) jpeg_write_scanlines(&compress, rows, 1);
  jpeg_finish_compress(&compress);
  jpeg_destroy_compress(&compress);
  std::string picture(reinterpret_cast<char*>(bytes), count);
  free(bytes);
  return picture.insert(2, segments);
}

// ---- PNG

inline std::string chunk(std::string_view type, std::string_view data) {
  const std::string body = std::string(type) + std::string(data);
  const auto checksum = crc32_z(0, reinterpret_cast<const Bytef*>(body.data()), body.size());
  return big_endian(data.size(), 4) + body + big_endian(checksum, 4);
}
inline std::string deflated(std::string_view data) {
  std::string packed(compressBound(data.size()), '\0');
  uLongf size = packed.size();
  compress(reinterpret_cast<Bytef*>(packed.data()), &size,
           reinterpret_cast<const Bytef*>(data.data()), data.size());
  packed.resize(size);
  return packed;
}
inline std::string xmp_chunk(std::string_view packet, bool compressed = false) {
  return chunk("iTXt", std::string("XML:com.adobe.xmp\0", 18) + (compressed ? '\1' : '\0') +
                           std::string(3, '\0') +
                           (compressed ? deflated(packet) : std::string(packet)));
}

inline std::string profile_chunk(std::string_view profile) {
  return chunk("iCCP", std::string("any\0\0", 5) + deflated(profile));
}

// One colour type and depth; `row` is one row's packed samples. The chunks come before the pixels.
inline std::string png(PictureSize size, int depth, int colour_type, std::string_view row,
                       std::string_view chunks = {}) {
  std::string rows;
  for (uint32_t y = 0; y < size.height; ++y) rows += '\0' + std::string(row);
  return "\x89PNG\r\n\x1a\n" +
         chunk("IHDR", big_endian(size.width, 4) + big_endian(size.height, 4) +
                           static_cast<char>(depth) + static_cast<char>(colour_type) +
                           std::string(3, '\0')) +
         std::string(chunks) + chunk("IDAT", deflated(rows)) + chunk("IEND", "");
}
// RGB with 8 bits and a colour of its own.
inline std::string png(PictureSize size, std::string_view chunks = {}, char shade = 0x60) {
  return png(size, 8, 2, std::string(size_t{size.width} * 3, shade), chunks);
}

// ---- MP4

// The video becomes one of a phone that was held upright: its first track is shown turned
// clockwise.
inline void turn_video(const Path& video) {
  const std::string zero = big_endian(0, 4), one = big_endian(0x10000, 4),
                    last = big_endian(0x40000000, 4), minus_one = big_endian(0xffff0000, 4);
  const std::string level = one + zero + zero + zero + one + zero + zero + zero + last;
  std::string file = platform::read_file(video).value();
  file.replace(file.find(level, file.find("tkhd")), level.size(),
               zero + one + zero + minus_one + zero + zero + zero + zero + last);
  (void)platform::remove_file(video);
  (void)platform::write_new_file(video, file);
}

}  // namespace torvane::media::fixtures
