#include "media/pictures/orientation.h"

#include "media/pictures/picture_segments.h"

namespace torvane::media {
namespace {

// 1 when the block has no such tag.
Result<uint8_t> read_png_exif_orientation_strict(std::string_view block) {
  constexpr uint32_t kOrientation = 274, kShort = 3;
  constexpr size_t kHeaderSize = 8, kEntrySize = 12;
  const auto refuse = [] { return fail(unsupported_panorama_folder_error()); };
  if (block.size() < kHeaderSize) return refuse();
  const bool is_little_endian = block.starts_with("II");
  const auto number = [&](size_t offset, size_t size) {
    uint32_t value = 0;
    for (size_t i = 0; i < size; ++i)
      value = value << 8 | uint8_t(block[offset + (is_little_endian ? size - 1 - i : i)]);
    return value;
  };
  if (!(is_little_endian || block.starts_with("MM")) || number(2, 2) != 42) return refuse();
  const size_t directory = number(4, 4);
  if (block.size() < directory + 2) return refuse();
  const size_t count = number(directory, 2);
  if (block.size() < directory + 2 + count * kEntrySize) return refuse();
  for (size_t i = 0; i < count; ++i) {
    const size_t entry = directory + 2 + i * kEntrySize;
    if (number(entry, 2) != kOrientation) continue;
    const uint32_t value = number(entry + 8, 2);
    if (number(entry + 2, 2) != kShort || number(entry + 4, 4) != 1 || value < 1 || value > 8)
      return refuse();
    return value;
  }
  return 1;
}

}  // namespace

Result<uint8_t> resolve_image_orientation(const ImageProjectionInfo& image) {
  SegmentReader reader = TRY(SegmentReader::open(image.path));
  if (reader.format() == SegmentReader::Format::kJpeg) return image.exif_orientation;
  std::optional<uint8_t> found;
  for (int i = 0; i < kMaxHeaderSegments; ++i) {
    const Segment chunk = TRY(reader.next());
    if (chunk.last) return found.value_or(1);
    if (chunk.type != png_type("eXIf")) continue;
    const std::string block = TRY(reader.data(chunk));
    const uint8_t orientation = TRY(read_png_exif_orientation_strict(block));
    if (found && found != orientation) break;
    found = orientation;
  }
  return fail(unsupported_panorama_folder_error());
}

Picture upright(Picture stored, uint8_t orientation) {
  if (orientation <= 1) return stored;
  Picture shown{.size = turned(stored.size, orientation),
                .channels = stored.channels,
                .sample_bytes = stored.sample_bytes};
  shown.samples.resize(stored.samples.size());
  const bool from_right =
      orientation == 2 || orientation == 3 || orientation == 7 || orientation == 8;
  const bool from_below =
      orientation == 3 || orientation == 4 || orientation == 6 || orientation == 7;
  const size_t pixel = size_t{stored.row_bytes()} / stored.size.width;
  uint8_t* to = shown.samples.data();
  for (uint32_t y = 0; y < shown.size.height; ++y) {
    for (uint32_t x = 0; x < shown.size.width; ++x, to += pixel) {
      const size_t column = orientation < 5 ? x : y, row = orientation < 5 ? y : x;
      const size_t from_x = from_right ? stored.size.width - 1 - column : column;
      const size_t from_y = from_below ? stored.size.height - 1 - row : row;
      std::copy_n(stored.samples.data() + from_y * stored.row_bytes() + from_x * pixel, pixel, to);
    }
  }
  return shown;
}

}  // namespace torvane::media
