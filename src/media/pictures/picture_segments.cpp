#include "media/pictures/picture_segments.h"

#include <zlib.h>

#include <utility>

namespace torvane::media {
namespace {

constexpr std::string_view kPngSignature = "\x89PNG\r\n\x1a\n";

std::unexpected<Error> ended_too_soon() {
  return fail(Error::io(IoKind::kUnexpectedEof, "unexpected end of file"));
}

}  // namespace

Error unsupported_panorama_folder_error() {
  return Error::of(
      Error::Kind::kInvalidVideo,
      "不支持此文件夹的全景格式。请使用同尺寸、已拼接、单目、完整 360°×180° 的 2:1 ERP "
      "图片。");
}

std::optional<std::string> inflated(std::string_view compressed, uint64_t limit) {
  std::string text(limit + 1, '\0');
  uLongf size = text.size();
  const int status =
      uncompress(reinterpret_cast<Bytef*>(text.data()), &size,
                 reinterpret_cast<const Bytef*>(compressed.data()), compressed.size());
  if (status != Z_OK || size > limit) return std::nullopt;
  text.resize(size);
  return text;
}

Result<SegmentReader> SegmentReader::open(const Path& path) {
  platform::File file = TRY(platform::File::open(path));
  const platform::FileStatus status = TRY(file.status());
  SegmentReader reader(std::move(file), status);
  const std::string_view signature(TRY(reader.take(8)), 8);
  if (signature == kPngSignature) {
    reader.format_ = Format::kPng;
  } else if (signature.starts_with("\xFF\xD8")) {
    reader.position_ = 2;
  } else {
    return fail(unsupported_panorama_folder_error());
  }
  return reader;
}

bool is_cut_off(const Path& picture) {
  const auto whole = [&]() -> Result<bool> {
    SegmentReader reader = TRY(SegmentReader::open(picture));
    // The small picture in a photo's metadata has an end, too.
    const bool is_jpeg = reader.format() == SegmentReader::Format::kJpeg;
    for (int i = 0; is_jpeg && i < kMaxHeaderSegments; ++i) {
      const auto segment = reader.next();
      if (reader.ended_early()) return false;
      if (TRY(segment).last) break;
    }
    return reader.has_end();
  }();
  return whole ? !*whole : whole.error().io_kind() == IoKind::kUnexpectedEof;
}

Result<Segment> SegmentReader::next() {
  return format_ == Format::kJpeg ? next_jpeg() : next_png();
}

Result<Segment> SegmentReader::next_jpeg() {
  if (*TRY(take(1)) != '\xFF') return fail(unsupported_panorama_folder_error());
  uint8_t marker;
  do {
    marker = *TRY(take(1));
  } while (marker == 0xFF);  // fill bytes
  if (marker == 0xD9 || marker == 0xDA) return Segment{.type = marker, .last = true};
  if (marker == 0x01 || (marker >= 0xD0 && marker <= 0xD7)) return Segment{.type = marker};

  const uint32_t length = big_endian_16(TRY(take(2)));
  if (length < 2) return fail(unsupported_panorama_folder_error());
  const Segment segment{.type = marker, .offset = position_, .size = length - 2};
  TRY(skip(segment.size));
  return segment;
}

Result<Segment> SegmentReader::next_png() {
  while (true) {
    const char* head = TRY(take(8));
    const Segment segment{.type = big_endian_32(head + 4),
                          .offset = position_,
                          .size = big_endian_32(head),
                          .last = big_endian_32(head + 4) == png_type("IEND")};
    TRY(skip(segment.size + uint64_t{4}));
    if (segment.type != png_type("IDAT") || !std::exchange(has_pixels_, true)) return segment;
  }
}

Result<std::string> SegmentReader::data(const Segment& segment) const {
  std::string data(segment.size, '\0');
  if (TRY(file_.read_at(segment.offset, data)) != data.size()) return ended_too_soon();
  return data;
}

Result<bool> SegmentReader::checksum_holds(const Segment& chunk, std::string_view data) const {
  // The checksum covers the four letters before the data too.
  const char letters[] = {static_cast<char>(chunk.type >> 24), static_cast<char>(chunk.type >> 16),
                          static_cast<char>(chunk.type >> 8), static_cast<char>(chunk.type)};
  const auto add = [](uLong checksum, std::string_view bytes) {
    return crc32_z(checksum, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
  };
  std::array<char, 4> stored;
  if (TRY(file_.read_at(chunk.offset + chunk.size, stored)) != stored.size())
    return ended_too_soon();
  return add(add(0, {letters, 4}), data) == big_endian_32(stored.data());
}

Result<bool> SegmentReader::has_end() const {
  constexpr uint64_t kPart = 65'536;
  const std::string_view mark = format_ == Format::kPng ? "IEND\xAE\x42\x60\x82" : "\xFF\xD9";
  std::string part;
  for (uint64_t end = status_.size; end >= position_ + mark.size();) {
    const uint64_t begin = end - std::min(end - position_, kPart);
    part.resize(end - begin);
    if (TRY(file_.read_at(begin, part)) != part.size()) return ended_too_soon();
    if (part.contains(mark)) return true;
    if (begin == position_) return false;
    end = begin + mark.size() - 1;  // it may lie across the border
  }
  return false;
}

Result<bool> SegmentReader::unchanged() const {
  return TRY(file_.status()).is_unchanged_since(status_);
}

Result<const char*> SegmentReader::take(size_t count) {
  if (position_ < window_begin_ || position_ + count > window_begin_ + window_size_) {
    window_begin_ = position_;
    window_size_ = TRY(file_.read_at(position_, window_));
    if (window_size_ < count) return ended_too_soon();
  }
  const char* taken = window_.data() + (position_ - window_begin_);
  position_ += count;
  return taken;
}

Result<> SegmentReader::skip(uint64_t count) {
  ended_early_ = count > status_.size - std::min(status_.size, position_);
  if (ended_early_) return fail(unsupported_panorama_folder_error());
  position_ += count;
  return {};
}

}  // namespace torvane::media
