// A binary file of a model in memory, read from front to back.
#pragma once

#include <cstring>
#include <string>

#include "base/result.h"

namespace colmap {

class ModelFile {
 public:
  ModelFile() = default;
  static torvane::Result<ModelFile> read(const torvane::Path& path);
  torvane::Result<> write(const torvane::Path& path) const;

  // Past the end there are only zeros, and complete() turns false.
  template <class T>
  T take() {
    T value{};
    if (has(sizeof value)) std::memcpy(&value, &bytes_[place_], sizeof value);
    skip(1, sizeof value);
    return value;
  }
  void skip(uint64_t count, size_t size) {
    complete_ = complete_ && count <= (bytes_.size() - place_) / size;
    if (complete_) place_ += count * size;
  }
  bool complete() const { return complete_; }
  size_t place() const { return place_; }

  template <class... Ts>
  void append(const Ts&... values) {
    (bytes_.append(reinterpret_cast<const char*>(&values), sizeof values), ...);
  }
  template <class T>
  void replace(size_t place, const T& value) {
    std::memcpy(&bytes_[place], &value, sizeof value);
  }

 private:
  bool has(size_t size) const { return complete_ && size <= bytes_.size() - place_; }

  std::string bytes_;
  size_t place_ = 0;
  bool complete_ = true;
};

}  // namespace colmap
