#include "media/pictures/exif.h"

#include <libexif/exif-data.h>

namespace torvane::media {
namespace {

ExifEntry* find(const std::shared_ptr<void>& data, ExifIfd directory, int tag) {
  const auto* exif = static_cast<const ExifData*>(data.get());
  if (!exif) return nullptr;
  return exif_content_get_entry(exif->ifd[directory], static_cast<ExifTag>(tag));
}

ExifByteOrder byte_order(const ExifEntry* entry) {
  return exif_data_get_byte_order(entry->parent->parent);
}

std::optional<uint32_t> unsigned_value(const ExifEntry* entry) {
  if (!entry || entry->components != 1) return std::nullopt;
  switch (entry->format) {
    case EXIF_FORMAT_BYTE:
      return entry->data[0];
    case EXIF_FORMAT_SHORT:
      return exif_get_short(entry->data, byte_order(entry));
    case EXIF_FORMAT_LONG:
      return exif_get_long(entry->data, byte_order(entry));
    default:
      return std::nullopt;
  }
}

// All must have a denominator other than 0.
std::optional<std::vector<double>> rational_values(const ExifEntry* entry) {
  if (!entry || entry->format != EXIF_FORMAT_RATIONAL) return std::nullopt;
  std::vector<double> values;
  for (size_t offset = 0; offset + 8 <= entry->size; offset += 8) {
    const ExifRational value = exif_get_rational(entry->data + offset, byte_order(entry));
    if (value.denominator == 0) return std::nullopt;
    values.push_back(static_cast<double>(value.numerator) / value.denominator);
  }
  return values;
}

std::optional<double> rational_value(const ExifEntry* entry) {
  const auto values = rational_values(entry);
  return values && values->size() == 1 ? std::optional(values->front()) : std::nullopt;
}

}  // namespace

Exif::Exif(std::string_view block)
    : data_(exif_data_new(), [](void* data) {
        if (data) exif_data_unref(static_cast<ExifData*>(data));
      }) {
  if (!data_) return;
  auto* exif = static_cast<ExifData*>(data_.get());
  // As it is written: neither corrected nor without the tags that the library doesn't know.
  exif_data_unset_option(exif, EXIF_DATA_OPTION_FOLLOW_SPECIFICATION);
  exif_data_unset_option(exif, EXIF_DATA_OPTION_IGNORE_UNKNOWN_TAGS);
  std::string with_prefix("Exif\0\0", 6);
  with_prefix += block;
  exif_data_load_data(exif, reinterpret_cast<const unsigned char*>(with_prefix.data()),
                      with_prefix.size());
}

uint8_t Exif::orientation() const {
  const ExifEntry* entry = find(data_, EXIF_IFD_0, EXIF_TAG_ORIENTATION);
  if (!entry || entry->format != EXIF_FORMAT_SHORT) return 1;
  const uint32_t value = unsigned_value(entry).value_or(1);
  return value >= 1 && value <= 8 ? value : 1;
}

std::optional<double> Exif::focal_length() const {
  return rational_value(find(data_, EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH));
}
std::optional<uint32_t> Exif::focal_length_on_film() const {
  return unsigned_value(find(data_, EXIF_IFD_EXIF, EXIF_TAG_FOCAL_LENGTH_IN_35MM_FILM));
}
std::optional<double> Exif::sensor_resolution() const {
  return rational_value(find(data_, EXIF_IFD_EXIF, EXIF_TAG_FOCAL_PLANE_X_RESOLUTION));
}
uint32_t Exif::sensor_resolution_unit() const {
  return unsigned_value(find(data_, EXIF_IFD_EXIF, EXIF_TAG_FOCAL_PLANE_RESOLUTION_UNIT))
      .value_or(0);
}

bool Exif::has_adobe_rgb() const {
  constexpr uint32_t kNotSrgb = 0xFFFF;
  const ExifEntry* index = find(data_, EXIF_IFD_INTEROPERABILITY, EXIF_TAG_INTEROPERABILITY_INDEX);
  return unsigned_value(find(data_, EXIF_IFD_EXIF, EXIF_TAG_COLOR_SPACE)) == kNotSrgb && index &&
         index->size >= 3 && std::memcmp(index->data, "R03", 3) == 0;
}

bool Exif::has_gps(uint16_t tag) const { return find(data_, EXIF_IFD_GPS, tag) != nullptr; }

std::optional<std::string> Exif::gps_text(uint16_t tag) const {
  const ExifEntry* entry = find(data_, EXIF_IFD_GPS, tag);
  if (!entry || entry->format != EXIF_FORMAT_ASCII) return std::nullopt;
  std::string text(reinterpret_cast<const char*>(entry->data), entry->size);
  text.resize(std::min(text.size(), text.find('\0')));
  return text;
}

std::optional<uint32_t> Exif::gps_unsigned(uint16_t tag) const {
  return unsigned_value(find(data_, EXIF_IFD_GPS, tag));
}

std::optional<std::vector<double>> Exif::gps_rationals(uint16_t tag) const {
  return rational_values(find(data_, EXIF_IFD_GPS, tag));
}

}  // namespace torvane::media
