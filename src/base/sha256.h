// SHA-256 as 64 lower-case hexadecimal digits, the form of every identity in the system.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "base/cancel_token.h"
#include "base/result.h"

namespace torvane {

// A digest over pieces.
class Sha256 {
 public:
  Sha256();
  ~Sha256();
  Sha256(Sha256&&) noexcept;
  Sha256& operator=(Sha256&&) noexcept;

  void add(std::string_view bytes);
  // Little-endian, as all numbers in identities are.
  template <class Number>
  void add_number(Number number) {
    add({reinterpret_cast<const char*>(&number), sizeof number});
  }
  // With its length as 64 bits before it, so that two texts can't run into each other.
  void add_text(std::string_view text) {
    add_number<uint64_t>(text.size());
    add(text);
  }
  // Reads in pieces of 64 KiB, looks at the token before each and tells how long it was. A missing
  // file is reported before a cancel.
  Result<> add_file(const Path& path, const CancelToken& cancel = {},
                    const std::function<void(size_t)>& was_read = {});
  // Ends the digest; call it once.
  std::string hex();

 private:
  struct State;
  std::unique_ptr<State> state_;
};

// In letters of either case.
bool is_sha256(std::string_view text);
std::string sha256_text(std::string_view bytes);
Result<std::string> sha256_file(const Path& path, const CancelToken& cancel = {},
                                const std::function<void(size_t)>& was_read = {});

}  // namespace torvane
