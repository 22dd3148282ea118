// The one walk over the segments of a JPEG and the chunks of a PNG. What a segment means is for the
// callers: picture_header.h for sizes and metadata, png_camera_metadata.h for carrying it along.
#pragma once

#include <array>
#include <optional>
#include <string>

#include "base/result.h"
#include "platform/files.h"

namespace torvane::media {

// Longer walks are given up by whoever only wants to know something about a picture.
constexpr int kMaxHeaderSegments = 4096;

constexpr uint32_t big_endian_16(const char* bytes) {
  return static_cast<uint8_t>(bytes[0]) << 8 | static_cast<uint8_t>(bytes[1]);
}
constexpr uint32_t big_endian_32(const char* bytes) {
  return big_endian_16(bytes) << 16 | big_endian_16(bytes + 2);
}

// An iTXt chunk that begins so holds XMP.
constexpr std::string_view kXmpKeyword("XML:com.adobe.xmp\0", 18);

struct Segment {
  uint32_t type = 0;    // a JPEG marker's second byte, or png_type() of a chunk
  uint64_t offset = 0;  // of the data
  uint32_t size = 0;
  // Nothing about the picture follows: a JPEG's picture data begins, or a PNG ends.
  bool last = false;
};

constexpr uint32_t png_type(const char (&letters)[5]) { return big_endian_32(letters); }

// What is neither JPEG nor PNG, or is damaged, fails with the user's message of
// unsupported_panorama_folder_error(); a file that can't be read or ends too soon, as I/O.
class SegmentReader {
 public:
  enum class Format { kJpeg, kPng };

  static Result<SegmentReader> open(const Path& path);

  Format format() const { return format_; }
  const platform::FileStatus& file_status() const { return status_; }

  // Not to be called after the last segment. The data of the returned one lies inside the file. Of
  // a PNG's pixels, which can be in thousands of chunks, only the first one is returned.
  Result<Segment> next();
  // next() has failed because the file ends inside the segment.
  bool ended_early() const { return ended_early_; }
  Result<std::string> data(const Segment& segment) const;
  // A PNG chunk's data agrees with the checksum behind it.
  Result<bool> checksum_holds(const Segment& chunk, std::string_view data) const;
  // Behind the last segment read there is the mark with which such a picture ends. Cameras add more
  // to their photos, so it is looked for from the back.
  Result<bool> has_end() const;
  // The file has the size and time that it had when it was opened.
  Result<bool> unchanged() const;

 private:
  SegmentReader(platform::File file, platform::FileStatus status)
      : file_(std::move(file)), status_(status) {}

  Result<Segment> next_jpeg();
  Result<Segment> next_png();
  // Up to 8 bytes at the position, which moves behind them.
  Result<const char*> take(size_t count);
  Result<> skip(uint64_t count);

  platform::File file_;
  platform::FileStatus status_;
  Format format_ = Format::kJpeg;
  uint64_t position_ = 0;
  bool ended_early_ = false;
  bool has_pixels_ = false;  // of a PNG

  // The part of the file that was read last.
  std::array<char, 4096> window_;
  uint64_t window_begin_ = 0;
  size_t window_size_ = 0;
};

// What a PNG's chunk holds packed. Nothing where that is damaged or larger than the limit.
std::optional<std::string> inflated(std::string_view compressed, uint64_t limit);

// A copy that was broken off: the header may be whole, and COLMAP takes it, but the trainer
// doesn't.
bool is_cut_off(const Path& picture);

Error unsupported_panorama_folder_error();

}  // namespace torvane::media
