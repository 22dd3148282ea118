// Owns one file descriptor of the system.
#pragma once

#include <utility>

#include "base/result.h"

namespace torvane::platform {

class Descriptor {
 public:
  Descriptor() = default;
  explicit Descriptor(int number) : number_(number) {}
  Descriptor(Descriptor&& other) noexcept : number_(other.release()) {}
  Descriptor& operator=(Descriptor&& other) noexcept {
    std::swap(number_, other.number_);
    return *this;
  }
  ~Descriptor() { reset(); }

  int number() const { return number_; }
  bool is_open() const { return number_ != -1; }
  int release() { return std::exchange(number_, -1); }
  void reset();

 private:
  int number_ = -1;
};

struct Pipe {
  Descriptor read, write;
  static Result<Pipe> make();
};

// A program may be started with standard streams closed. The next file that is opened would take
// the number of one, and get what is meant for the user. Call it before any file is opened; using
// such a stream fails afterwards as before.
void keep_standard_streams();

}  // namespace torvane::platform
