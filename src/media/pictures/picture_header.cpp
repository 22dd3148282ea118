#include "media/pictures/picture_header.h"

#include "media/pictures/picture_segments.h"

namespace torvane::media {
namespace {

using namespace std::string_view_literals;
using Kind = MetadataBlock::Kind;

constexpr uint64_t kMetadataBudget = 65'536;

constexpr std::string_view kExifPrefix = "Exif\0\0"sv;
constexpr std::string_view kXmpPrefix = "http://ns.adobe.com/xap/1.0/\0"sv;
constexpr std::string_view kExtendedXmpPrefix = "http://ns.adobe.com/xmp/extension/"sv;

// C4, C8 and CC lie in the range of the frame headers but are none.
bool is_jpeg_frame(uint32_t marker) {
  return marker >= 0xC0 && marker <= 0xCF && marker != 0xC4 && marker != 0xC8 && marker != 0xCC;
}

class HeaderReader {
 public:
  explicit HeaderReader(PictureHeader& header) : header_(header) {}

  Result<> read(const Path& path) {
    SegmentReader reader = TRY(SegmentReader::open(path));
    const bool is_png = reader.format() == SegmentReader::Format::kPng;
    for (int i = 0; i < kMaxHeaderSegments; ++i) {
      const Segment segment = TRY(reader.next());
      if (segment.last) {
        header_.complete = true;
        return {};
      }
      TRY(is_png ? png_chunk(reader, segment) : jpeg_segment(reader, segment));
    }
    return {};
  }

 private:
  Result<> jpeg_segment(const SegmentReader& reader, const Segment& segment) {
    if (is_jpeg_frame(segment.type)) {
      const std::string frame = TRY(reader.data(segment));
      if (frame.size() < 6) return fail(unsupported_panorama_folder_error());
      header_.size = {.width = big_endian_16(&frame[3]), .height = big_endian_16(&frame[1])};
      header_.has_inks = frame[5] == 4;
    } else if (segment.type == 0xE1) {
      const std::optional<std::string> data = TRY(metadata(reader, segment));
      if (!data || data->starts_with(kExtendedXmpPrefix)) {
        add(Kind::kUnread);
      } else if (data->starts_with(kExifPrefix)) {
        add(Kind::kExif, data->substr(kExifPrefix.size()));
      } else if (data->starts_with(kXmpPrefix)) {
        add(Kind::kXmp, data->substr(kXmpPrefix.size()));
      }
    }
    return {};
  }

  Result<> png_chunk(const SegmentReader& reader, const Segment& chunk) {
    switch (chunk.type) {
      case png_type("IHDR"): {
        if (chunk.size != 13) return fail(unsupported_panorama_folder_error());
        const std::string data = TRY(reader.data(chunk));
        header_.size = {.width = big_endian_32(&data[0]), .height = big_endian_32(&data[4])};
        const char colour_type = data[9];
        header_.has_alpha |= colour_type == 4 || colour_type == 6;
        return {};
      }
      case png_type("tRNS"):
        header_.has_alpha = true;
        return {};
      case png_type("eXIf"):
      case png_type("iTXt"):
        break;
      default:
        return {};
    }

    const std::optional<std::string> data = TRY(metadata(reader, chunk));
    if (!data) {
      add(Kind::kUnread);
      return {};
    }
    const size_t known = header_.metadata.size();
    if (chunk.type == png_type("eXIf")) {
      add(Kind::kExif, data->starts_with(kExifPrefix) ? data->substr(kExifPrefix.size()) : *data);
    } else if (data->starts_with(kXmpKeyword)) {
      international_text(*data);
    }
    if (header_.metadata.size() > known)
      header_.metadata.back().intact = TRY(reader.checksum_holds(chunk, *data));
    return {};
  }

  // keyword \0 compressed? method language \0 translated keyword \0 text
  void international_text(std::string_view data) {
    const size_t language = kXmpKeyword.size() + 2;
    const size_t translated = data.find('\0', language);
    const size_t end = translated == data.npos ? data.npos : data.find('\0', translated + 1);
    if (end == data.npos || data[language - 1] != 0) return add(Kind::kUnread);
    const std::string_view text = data.substr(end + 1);
    const char compressed = data[language - 2];
    if (compressed == 0) return add(Kind::kXmp, std::string(text));
    std::optional<std::string> plain;
    if (compressed == 1) plain = inflated(text, budget_);
    if (!plain) return add(Kind::kUnread);
    budget_ -= plain->size();
    add(Kind::kXmp, *std::move(plain));
  }

  // Nothing when it is more than may still be read.
  Result<std::optional<std::string>> metadata(const SegmentReader& reader, const Segment& segment) {
    if (segment.size > budget_) return std::nullopt;
    budget_ -= segment.size;
    return TRY(reader.data(segment));
  }

  void add(Kind kind, std::string bytes = {}) {
    header_.metadata.push_back({.kind = kind, .bytes = std::move(bytes)});
  }

  PictureHeader& header_;
  uint64_t budget_ = kMetadataBudget;
};

}  // namespace

PictureHeader read_picture_header(const Path& path) {
  PictureHeader header;
  if (auto read = HeaderReader(header).read(path); !read) header.failure = std::move(read).error();
  return header;
}

}  // namespace torvane::media
