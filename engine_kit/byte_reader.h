// Reads a binary file: little-endian values one after another.
#pragma once

#include <cstdint>
#include <cstring>
#include <fstream>
#include <sstream>
#include <string>

#include "base/result.h"

namespace kit {

// Past the end everything is 0 and good() false.
class ByteReader {
 public:
  static torvane::Result<ByteReader> open(const torvane::Path& path) {
    std::ifstream file(path, std::ios::binary);
    std::ostringstream bytes;
    if (!file || !(bytes << file.rdbuf()))
      return torvane::fail(torvane::shown(path) + ": cannot read the file");
    ByteReader reader;
    reader.bytes_ = std::move(bytes).str();
    return reader;
  }

  template <class T>
  T take() {
    T value{};
    if (const char* from = skip(sizeof value)) std::memcpy(&value, from, sizeof value);
    return value;
  }
  std::string take_text() {
    std::string text(bytes_.c_str() + at_);
    skip(text.size() + 1);
    return text;
  }
  // For a list that follows: damaged counts must not lead to long loops.
  uint64_t take_count(size_t least_item_size) {
    const auto count = take<uint64_t>();
    if (count > (bytes_.size() - at_) / least_item_size) good_ = false;
    return good_ ? count : 0;
  }
  const char* skip(uint64_t size) {
    if (size > bytes_.size() - at_) good_ = false;
    if (!good_) return nullptr;
    at_ += size;
    return bytes_.data() + at_ - size;
  }

  bool good() const { return good_; }
  // Where the next value stands.
  size_t position() const { return at_; }
  const std::string& bytes() const { return bytes_; }

 private:
  std::string bytes_;
  size_t at_ = 0;
  bool good_ = true;
};

}  // namespace kit
