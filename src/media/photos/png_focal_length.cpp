#include "media/photos/png_focal_length.h"

#include "base/numbers.h"
#include "base/sha256.h"
#include "base/text.h"
#include "engines/colmap/version.h"
#include "media/photos/focal_length.h"
#include "media/pictures/picture_segments.h"
#include "media/pictures/xmp.h"

namespace torvane::media {
namespace {

using Properties = std::map<std::string, std::string>;

// True when exactly one XMP packet, before the pixels, may say something about the camera.
Result<bool> speaks_by_xmp_alone(const Path& picture) {
  SegmentReader reader = TRY(SegmentReader::open(picture));
  if (reader.format() != SegmentReader::Format::kPng) return false;
  uint64_t budget = 65'536;  // bytes of text
  bool has_header = false, has_packet = false, has_pixels = false;
  for (int i = 0; i < kMaxHeaderSegments; ++i) {
    const Segment chunk = TRY(reader.next());
    if (std::exchange(has_header, true) == (chunk.type == png_type("IHDR"))) return false;
    if (chunk.type == png_type("IDAT")) has_pixels = true;
    if (chunk.type == png_type("eXIf")) return false;
    const bool is_text = chunk.type == png_type("tEXt") || chunk.type == png_type("zTXt") ||
                         chunk.type == png_type("iTXt");
    if (!is_text && !chunk.last && chunk.type != png_type("IHDR")) continue;

    if (chunk.size > budget) return false;
    budget -= chunk.size;
    const std::string data = TRY(reader.data(chunk));
    if (!TRY(reader.checksum_holds(chunk, data))) return false;
    if (chunk.last) {
      const bool is_end = chunk.size == 0 && chunk.offset + 4 == reader.file_status().size;
      return is_end && has_pixels && has_packet;
    }
    if (!is_text) continue;
    const size_t end = data.find('\0');
    const std::string keyword = data.substr(0, end);
    if (end == data.npos || !is_utf8(keyword) || keyword == "Raw profile type exif" ||
        lower_ascii(keyword).contains("focal") || equal_ignoring_case(keyword, "orientation"))
      return false;
    if (keyword.c_str() != kXmpKeyword.substr(0, kXmpKeyword.size() - 1)) continue;
    if (chunk.type != png_type("iTXt") || has_pixels || std::exchange(has_packet, true))
      return false;
  }
  return false;
}

// Nothing when the packet is damaged or says two things of one property.
std::optional<Properties> camera_properties(const PictureHeader& header) {
  if (header.metadata.size() != 1 || header.metadata[0].kind != MetadataBlock::Kind::kXmp)
    return std::nullopt;
  constexpr std::string_view kNamespaces[] = {"http://ns.adobe.com/tiff/1.0/",
                                              "http://ns.adobe.com/exif/1.0/"};
  const XmpProperties packet = read_xmp(header.metadata[0].bytes, kNamespaces);
  if (!packet.well_formed) return std::nullopt;
  Properties properties;
  for (const auto& [name, value] : packet.values) {
    const std::string text(trim(value));
    if (properties.emplace(name, text).first->second != text) return std::nullopt;
  }
  return properties;
}

std::optional<std::string> find(const Properties& properties, const char* name) {
  const auto found = properties.find(name);
  return found == properties.end() ? std::nullopt : std::optional(found->second);
}

// The two properties say the picture's size, or are both missing.
bool size_fits(const Properties& properties, const char* width, const char* height,
               PictureSize size) {
  const auto w = find(properties, width), h = find(properties, height);
  if (!w && !h) return true;
  return w && h && parse_number<uint32_t>(*w) == size.width &&
         parse_number<uint32_t>(*h) == size.height;
}

struct Number {
  double value = 0;
  uint64_t divisor = 0;  // 0 for one that isn't written as a fraction
};

std::optional<Number> positive_number(std::string_view text) {
  const auto is_made_of = [](std::string_view digits, std::string_view allowed) {
    return !digits.empty() && digits.find_first_not_of(allowed) == digits.npos;
  };
  Number number;
  if (const size_t slash = text.find('/'); slash != text.npos) {
    const std::string_view above = text.substr(0, slash), below = trim(text.substr(slash + 1));
    const auto dividend = parse_number<uint64_t>(above), divisor = parse_number<uint64_t>(below);
    if (!is_made_of(above, "0123456789") || !dividend || !divisor || *divisor == 0)
      return std::nullopt;
    number = {static_cast<double>(*dividend) / static_cast<double>(*divisor), *divisor};
  } else {
    const auto value = parse_number<double>(text);
    if (!is_made_of(text, "0123456789.") || !value) return std::nullopt;
    number.value = *value;
  }
  return std::isfinite(number.value) && number.value > 0 ? std::optional(number) : std::nullopt;
}

std::optional<FocalRecord> focal_length(const PictureHeader& header) {
  const auto properties = camera_properties(header);
  if (!properties) return std::nullopt;
  const auto text = [&](const char* name) { return find(*properties, name); };
  const PictureSize size = header.size;
  if (text("FocalLengthIn35mmFilm") || text("Orientation").value_or("1") != "1" ||
      !(text("ImageWidth") || text("PixelXDimension")) ||
      !size_fits(*properties, "ImageWidth", "ImageLength", size) ||
      !size_fits(*properties, "PixelXDimension", "PixelYDimension", size))
    return std::nullopt;

  FocalRecord record{
      .raw_focal_length = text("FocalLength").value_or(""),
      .raw_x_resolution = text("FocalPlaneXResolution").value_or(""),
      .unit = parse_number<uint32_t>(text("FocalPlaneResolutionUnit").value_or("")).value_or(0)};
  const auto millimetres = positive_number(record.raw_focal_length);
  const auto resolution = positive_number(record.raw_x_resolution);
  const auto scale = units_per_millimetre(record.unit);
  if (!millimetres || !resolution || resolution->divisor <= 1 || !scale) return std::nullopt;
  const double pixels = millimetres->value * resolution->value * *scale;
  if (!is_possible_focal_length(pixels, size)) return std::nullopt;
  record.checkpoint = {.width = size.width,
                       .height = size.height,
                       .camera_params = {pixels, size.width / 2.0, size.height / 2.0, 0}};
  return record;
}

// Nothing when the file changes meanwhile.
std::optional<std::string> sha256_of_unchanged(const Path& file, const platform::FileStatus& before,
                                               const CancelToken& cancel) {
  auto digest = sha256_file(file, cancel);
  const auto after = platform::file_status(file);
  if (!digest || !after || !after->is_untouched_since(before)) return std::nullopt;
  return *std::move(digest);
}

}  // namespace

std::optional<FocalRecord> read_png_focal_length(const std::string& name, const Path& picture) {
  if (lower_ascii(picture.extension().native()) != ".png") return std::nullopt;
  const auto before = platform::file_status(picture);
  if (!before || !speaks_by_xmp_alone(picture).value_or(false)) return std::nullopt;
  auto record = focal_length(read_picture_header(picture));
  auto sha256 = sha256_of_unchanged(picture, *before, {});
  if (!record || !sha256) return std::nullopt;
  record->checkpoint.image_name = name;
  record->checkpoint.sha256 = *std::move(sha256);
  return record;
}

std::optional<FocalRecord> read_working_image_focal_length(const std::string& name,
                                                           const WorkingImages& images,
                                                           const CancelToken& cancel) {
  const Path frame = images.frames / name, working_image = images.colmap_images / name;
  const auto frame_before = platform::file_status(frame);
  const auto image_before = platform::file_status(working_image);
  if (!frame_before || !image_before) return std::nullopt;
  auto record = read_png_focal_length(name, frame);
  if (!record || !verify_colmap_image_matches_frame(frame, working_image,
                                                    mask_path(images.masks, frame), cancel))
    return std::nullopt;
  auto sha256 = sha256_of_unchanged(working_image, *image_before, cancel);
  const auto frame_after = platform::file_status(frame);
  if (!sha256 || !frame_after || !frame_after->is_untouched_since(*frame_before))
    return std::nullopt;
  record->checkpoint.sha256 = *std::move(sha256);
  return record;
}

std::optional<FocalRecord> find_focal_length_for_colmap(const Path& colmap,
                                                        const WorkingImages& images,
                                                        const engines::ImageNames& names,
                                                        const CancelToken& cancel) {
  const auto first = engines::select_first_focal_image(images.colmap_images, names, colmap);
  if (!first || !engines::runs_known_colmap_build(colmap, cancel)) return std::nullopt;
  return read_working_image_focal_length(*first, images, cancel);
}

}  // namespace torvane::media
