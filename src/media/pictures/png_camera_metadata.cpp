#include "media/pictures/png_camera_metadata.h"

#include "media/pictures/picture_segments.h"

namespace torvane::media {
namespace {

using namespace std::string_view_literals;

std::unexpected<Error> invalid(std::string text = "Invalid PNG camera metadata") {
  return fail(Error::io(IoKind::kInvalidData, std::move(text)));
}

// The system's fault, not the content's.
bool is_unreadable(const Error& error) {
  const auto kind = error.io_kind();
  return kind && kind != IoKind::kUnexpectedEof && kind != IoKind::kInvalidData;
}

// The data after its checksum has been compared.
Result<std::string> checked_data(const SegmentReader& reader, const Segment& chunk) {
  if (chunk.size > kPictureMemoryLimit) return invalid();
  std::string data = TRY(reader.data(chunk));
  if (!TRY(reader.checksum_holds(chunk, data))) return invalid();
  return data;
}

Result<bool> is_xmp(const SegmentReader& reader, Segment chunk) {
  if (chunk.type != png_type("iTXt") || chunk.size < kXmpKeyword.size()) return false;
  chunk.size = kXmpKeyword.size();
  return TRY(reader.data(chunk)) == kXmpKeyword;
}

Result<std::vector<PngChunk>> read_chunks(SegmentReader& reader, PictureSize size,
                                          const CancelToken& cancel) {
  const Segment header = TRY(reader.next());
  if (header.type != png_type("IHDR") || header.size != 13) return invalid();
  const std::string facts = TRY(checked_data(reader, header));
  if (size != PictureSize{.width = big_endian_32(&facts[0]), .height = big_endian_32(&facts[4])})
    return {};

  std::vector<PngChunk> kept;
  bool has_pixels = false;
  while (true) {
    TRY(cancel.check());
    const Segment chunk = TRY(reader.next());
    if (chunk.type == png_type("IHDR")) return invalid();
    if (chunk.type == png_type("IDAT")) has_pixels = true;
    if (chunk.type == png_type("eXIf")) {
      std::string data = TRY(checked_data(reader, chunk));
      kept.push_back({.type = "eXIf", .data = std::move(data)});
    } else if (TRY(is_xmp(reader, chunk))) {
      std::string data = TRY(checked_data(reader, chunk));
      kept.push_back({.type = "iTXt", .data = std::move(data)});
    } else if (chunk.last) {
      const uint64_t end = chunk.offset + 4;
      if (chunk.size != 0 || !has_pixels || end != reader.file_status().size) return invalid();
      TRY(checked_data(reader, chunk));
      return kept;
    }
  }
}

}  // namespace

Result<std::vector<PngChunk>> read_png_camera_metadata(const Path& source, PictureSize size,
                                                       const CancelToken& cancel) {
  TRY(cancel.check());
  auto reader = SegmentReader::open(source);
  if (!reader && is_unreadable(reader.error())) return fail(reader.error());
  if (!reader || reader->format() != SegmentReader::Format::kPng) return {};

  auto chunks = read_chunks(*reader, size, cancel);
  if (chunks && !TRY(reader->unchanged()))
    return invalid("PNG changed while preserving camera metadata");
  if (chunks || chunks.error().is_cancelled() || is_unreadable(chunks.error())) return chunks;
  return invalid();
}

}  // namespace torvane::media
