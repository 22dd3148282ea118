#include "media/photos/gps_fix.h"

#include <cmath>

#include "base/numbers.h"
#include "base/text.h"
#include "base/threads.h"
#include "json/record.h"
#include "media/accepted_files.h"
#include "media/pictures/exif.h"
#include "media/pictures/picture_header.h"
#include "media/pictures/xmp.h"
#include "platform/files.h"

namespace torvane::media {

JSON_RECORD(GpsFix, required("latitude", &GpsFix::latitude),
            required("longitude", &GpsFix::longitude), nullable("altitude", &GpsFix::altitude),
            required("horizontalStd", &GpsFix::horizontal_std),
            required("verticalStd", &GpsFix::vertical_std));

namespace {

constexpr std::string_view kExifNamespace[] = {"http://ns.adobe.com/exif/1.0/"};

constexpr double kUnknownError = 10;  // metres
constexpr double kVerticalStd = 20;
constexpr size_t kSamples = 16;
constexpr size_t kThreads = 4;

// Tags of EXIF's GPS directory.
constexpr uint16_t kLatitudeRef = 1, kLatitude = 2, kLongitudeRef = 3, kLongitude = 4,
                   kAltitudeRef = 5, kAltitude = 6, kMapDatum = 18, kPositioningError = 31;

struct Axis {
  double limit;
  char positive, negative;
};
constexpr Axis kNorthSouth{90, 'N', 'S'}, kEastWest{180, 'E', 'W'};

bool is_wgs84(std::string_view datum) {
  const std::string name = lower_ascii(trim(datum));
  return name == "wgs84" || name == "wgs-84" || name == "wgs 84";
}

std::optional<double> finite(std::string_view text) {
  const auto value = parse_number<double>(trim(text));
  return value && std::isfinite(*value) ? value : std::nullopt;
}

// "17.25" or "69/4".
std::optional<double> number(std::string_view text) {
  const size_t slash = text.find('/');
  if (slash == text.npos) return finite(text);
  const auto above = finite(text.substr(0, slash)), below = finite(text.substr(slash + 1));
  if (!above || !below || *below == 0 || !std::isfinite(*above / *below)) return std::nullopt;
  return *above / *below;
}

// Degrees, minutes and seconds between commas, the last one with a fraction, and perhaps the letter
// of a direction.
std::optional<double> coordinate(std::string_view text, const Axis& axis) {
  text = trim(text);
  const char direction = text.empty() ? '\0' : text.back();
  const bool has_direction = direction == axis.positive || direction == axis.negative;
  if (has_direction) text.remove_suffix(1);

  const std::vector<std::string_view> parts = split(text, ',');
  if (parts.size() > 3) return std::nullopt;
  double value = 0;
  for (size_t i = 0; i < parts.size(); ++i) {
    const auto part = number(parts[i]);
    if (!part) return std::nullopt;
    const bool may_be_negative = parts.size() == 1 && !has_direction;
    if ((*part < 0 && !may_be_negative) || (i > 0 && *part >= 60)) return std::nullopt;
    value += *part / std::pow(60, i);
  }
  if (direction == axis.negative) value = -value;
  return std::abs(value) <= axis.limit ? std::optional(value) : std::nullopt;
}

std::optional<GpsFix> checked(std::optional<double> latitude, std::optional<double> longitude,
                              std::optional<double> altitude, std::optional<double> error) {
  if (!latitude || !longitude) return std::nullopt;
  if (altitude && !(*altitude >= -12'000 && *altitude <= 100'000)) return std::nullopt;
  if (!error || *error <= 0) error = kUnknownError;
  return GpsFix{.latitude = *latitude,
                .longitude = *longitude,
                .altitude = altitude,
                .horizontal_std = std::clamp(*error, 0.1, 1000.0),
                .vertical_std = kVerticalStd};
}

std::optional<GpsFix> exif_fix(std::string_view block) {
  const Exif exif(block);
  if (const auto datum = exif.gps_text(kMapDatum); datum && !is_wgs84(*datum)) return std::nullopt;

  const auto rational = [&](uint16_t tag) -> std::optional<double> {
    const auto values = exif.gps_rationals(tag);
    return values && values->size() == 1 ? std::optional(values->front()) : std::nullopt;
  };
  std::optional<double> altitude;
  if (exif.has_gps(kAltitude)) {
    altitude = rational(kAltitude);
    const auto below = exif.gps_unsigned(kAltitudeRef);
    if (!altitude || !below || *below > 1) return std::nullopt;
    if (*below == 1) altitude = -*altitude;
  }

  const auto position = [&](uint16_t tag, uint16_t ref_tag,
                            const Axis& axis) -> std::optional<double> {
    const auto values = exif.gps_rationals(tag);
    const auto reference = exif.gps_text(ref_tag);
    if (!values || values->size() != 3 || !reference) return std::nullopt;
    return coordinate(
        fmt::format("{},{},{}{}", (*values)[0], (*values)[1], (*values)[2], *reference), axis);
  };
  return checked(position(kLatitude, kLatitudeRef, kNorthSouth),
                 position(kLongitude, kLongitudeRef, kEastWest), altitude,
                 rational(kPositioningError));
}

std::optional<GpsFix> xmp_fix(std::string_view packet) {
  const XmpProperties found = read_xmp(packet, kExifNamespace);
  if (!found.well_formed) return std::nullopt;
  const auto value = [&](std::string_view name) -> std::optional<std::string_view> {
    for (const auto& [key, text] : found.values)
      if (key == name) return text;
    return std::nullopt;
  };
  if (const auto datum = value("GPSMapDatum"); datum && !is_wgs84(*datum)) return std::nullopt;

  std::optional<double> altitude;
  if (const auto text = value("GPSAltitude")) {
    altitude = number(*text);
    const auto below = value("GPSAltitudeRef");
    if (!altitude || *altitude < 0 || (below != "0" && below != "1")) return std::nullopt;
    if (below == "1") altitude = -*altitude;
  }
  return checked(coordinate(value("GPSLatitude").value_or(""), kNorthSouth),
                 coordinate(value("GPSLongitude").value_or(""), kEastWest), altitude,
                 number(value("GPSHPositioningError").value_or("")));
}

// Two blocks of one photo have to say the same.
bool merge(GpsFix& fix, const GpsFix& other) {
  if (std::abs(fix.latitude - other.latitude) > 1e-7 ||
      std::abs(fix.longitude - other.longitude) > 1e-7)
    return false;
  if (fix.altitude && other.altitude && std::abs(*fix.altitude - *other.altitude) > 0.1)
    return false;
  if (!fix.altitude) fix.altitude = other.altitude;
  fix.horizontal_std = std::max(fix.horizontal_std, other.horizontal_std);
  return true;
}

}  // namespace

std::optional<GpsFix> read_gps_metadata(const Path& path) {
  std::optional<GpsFix> fix;
  for (const MetadataBlock& block : read_picture_header(path).metadata) {
    // What follows can't be trusted to be all there is.
    if (block.kind == MetadataBlock::Kind::kUnread || !block.intact) break;
    const auto found =
        block.kind == MetadataBlock::Kind::kExif ? exif_fix(block.bytes) : xmp_fix(block.bytes);
    if (!found) continue;
    if (!fix) {
      fix = found;
    } else if (!merge(*fix, *found)) {
      return std::nullopt;
    }
  }
  return fix;
}

std::vector<GpsFix> sample_gps_fixes(const std::vector<Path>& paths) {
  const size_t samples = std::min(paths.size(), kSamples);
  std::vector<std::optional<GpsFix>> found(samples);
  const auto look = [&](size_t i) -> Result<> {
    const size_t position = samples == 1 ? 0 : i * (paths.size() - 1) / (samples - 1);
    found[i] = read_gps_metadata(paths[position]);
    return {};
  };
  (void)parallel_for(samples, {}, look, kThreads);
  std::vector<GpsFix> fixes;
  for (const auto& fix : found)
    if (fix) fixes.push_back(*fix);
  return fixes;
}

bool read_gps_metadata_parallel(const std::vector<Path>& paths) {
  return !sample_gps_fixes(paths).empty();
}

std::optional<bool> folder_has_gps(const Path& folder, const Path& expected) {
  const auto images = read_dir_sorted(expected);
  if (!images) return std::nullopt;
  const bool found = read_gps_metadata_parallel(*images);
  if (platform::real_path(folder) != expected) return std::nullopt;
  return found;
}

}  // namespace torvane::media
