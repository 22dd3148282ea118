// The two ways in which the files of a COLMAP model are read, from the start to the end and through
// a small buffer.
#pragma once

#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "platform/files.h"

namespace torvane::reconstruction {

// What a file lacks that ends too soon.
std::unexpected<Error> model_ended_early_error();

// Little-endian numbers. All that is asked for lies inside the file, or the call fails.
class BinaryReader {
 public:
  static Result<BinaryReader> open(const Path& path);

  uint64_t left() const { return size_ - position_; }
  // Fails when the file can't hold this many records of at least this size.
  Result<> check_count(uint64_t count, size_t least_size) const;

  // At most 64 KiB. The bytes are good until the next call.
  Result<const char*> take(size_t count);
  template <class T>
  Result<T> take_number() {
    T value;
    std::memcpy(&value, TRY(take(sizeof value)), sizeof value);
    return value;
  }
  // Replaces the list. T is laid out like the record in the file.
  template <class T>
  Result<> take_list(uint64_t count, std::vector<T>& list) {
    TRY(check_count(count, sizeof(T)));
    list.resize(count);
    return take_into({reinterpret_cast<char*>(list.data()), count * sizeof(T)});
  }
  Result<> skip(uint64_t count);
  // Up to a zero byte; none when more bytes stand before it.
  Result<std::optional<std::string>> take_text(size_t most);

 private:
  BinaryReader(platform::File file, uint64_t size) : file_(std::move(file)), size_(size) {}
  Result<> take_into(std::span<char> bytes);

  platform::File file_;
  uint64_t size_, position_ = 0;

  // The part of the file that was read last.
  std::string window_ = std::string(1 << 16, '\0');
  uint64_t window_begin_ = 0, window_size_ = 0;
};

// Lines without their ends.
class LineReader {
 public:
  static Result<LineReader> open(const Path& path);

  // None at the end of the file. The line is good until the next call. One of more than 16 MiB
  // fails: no model has it.
  Result<std::optional<std::string_view>> next();
  // The next line that is neither empty nor a comment, trimmed.
  Result<std::optional<std::string_view>> next_record();

 private:
  explicit LineReader(platform::File file) : file_(std::move(file)) {}

  platform::File file_;
  std::string buffer_;
  size_t begin_ = 0;  // of what was not given yet
  bool at_end_ = false;
};

}  // namespace torvane::reconstruction
