#include "reconstruction/colmap/file_readers.h"

#include "base/text.h"

namespace torvane::reconstruction {

std::unexpected<Error> model_ended_early_error() {
  return damaged("COLMAP 模型文件提前结束，内容可能已损坏");
}

Result<BinaryReader> BinaryReader::open(const Path& path) {
  platform::File file = TRY(platform::File::open(path));
  const uint64_t size = TRY(file.status()).size;
  return BinaryReader(std::move(file), size);
}

Result<> BinaryReader::check_count(uint64_t count, size_t least_size) const {
  if (count > left() / least_size) return model_ended_early_error();
  return {};
}

Result<const char*> BinaryReader::take(size_t count) {
  if (count > left()) return model_ended_early_error();
  if (position_ + count > window_begin_ + window_size_) {
    window_begin_ = position_;
    window_size_ = TRY(file_.read_at(position_, window_));
    if (window_size_ < count) return model_ended_early_error();
  }
  const char* taken = window_.data() + (position_ - window_begin_);
  position_ += count;
  return taken;
}

Result<> BinaryReader::take_into(std::span<char> bytes) {
  if (bytes.empty()) return {};
  if (bytes.size() <= window_.size()) {
    std::memcpy(bytes.data(), TRY(take(bytes.size())), bytes.size());
    return {};
  }
  if (TRY(file_.read_at(position_, bytes)) < bytes.size()) return model_ended_early_error();
  return skip(bytes.size());
}

Result<> BinaryReader::skip(uint64_t count) {
  if (count > left()) return model_ended_early_error();
  position_ += count;
  if (position_ > window_begin_ + window_size_) window_begin_ = position_, window_size_ = 0;
  return {};
}

Result<std::optional<std::string>> BinaryReader::take_text(size_t most) {
  std::string text;
  while (const char byte = *TRY(take(1))) {
    if (text.size() == most) return std::nullopt;
    text += byte;
  }
  return text;
}

Result<LineReader> LineReader::open(const Path& path) {
  return LineReader(TRY(platform::File::open(path)));
}

Result<std::optional<std::string_view>> LineReader::next() {
  constexpr size_t kPiece = 1 << 16, kLongest = 16 << 20;
  for (size_t searched = begin_;;) {
    const size_t end = buffer_.find('\n', searched);
    if (end != std::string::npos || at_end_) {
      if (begin_ == buffer_.size()) return std::nullopt;
      std::string_view line = std::string_view(buffer_).substr(begin_, end - begin_);
      begin_ = end == std::string::npos ? buffer_.size() : end + 1;
      if (line.ends_with('\r')) line.remove_suffix(1);
      return line;
    }
    buffer_.erase(0, begin_);
    begin_ = 0;
    searched = buffer_.size();
    if (searched > kLongest)
      return fail(Error::io(IoKind::kInvalidData, "a line of the COLMAP model is too long"));
    buffer_.resize(searched + kPiece);
    const size_t count = TRY(file_.read({buffer_.data() + searched, kPiece}));
    buffer_.resize(searched + count);
    at_end_ = count < kPiece;
  }
}

Result<std::optional<std::string_view>> LineReader::next_record() {
  while (const auto line = TRY(next())) {
    const std::string_view record = trim(*line);
    if (!record.empty() && !record.starts_with('#')) return record;
  }
  return std::nullopt;
}

}  // namespace torvane::reconstruction
