// The tags of one EXIF block.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace torvane::media {

class Exif {
 public:
  // The block begins with the byte order. A damaged one has the tags that could be read.
  explicit Exif(std::string_view block);

  // 1 to 8; 1 when it is not stated or is no orientation. From 5 on a viewer shows the picture's
  // height as its width.
  uint8_t orientation() const;
  // In place of sRGB.
  bool has_adobe_rgb() const;

  // In millimetres; `on_film` is that of a lens which shows the same on 35 mm film.
  std::optional<double> focal_length() const;
  std::optional<uint32_t> focal_length_on_film() const;
  // Pixels in each unit of the sensor's width.
  std::optional<double> sensor_resolution() const;
  uint32_t sensor_resolution_unit() const;

  // Tags of the GPS directory; nothing when the tag is missing or of another type.
  bool has_gps(uint16_t tag) const;
  std::optional<std::string> gps_text(uint16_t tag) const;
  std::optional<uint32_t> gps_unsigned(uint16_t tag) const;
  // All must have a denominator other than 0.
  std::optional<std::vector<double>> gps_rationals(uint16_t tag) const;

 private:
  std::shared_ptr<void> data_;
};

}  // namespace torvane::media
