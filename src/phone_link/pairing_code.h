// The secret that a phone reads from the screen. It pairs one phone, and is good for five minutes.
#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>

namespace torvane::phone_link {

// 43 letters, digits, "-" and "_" that nobody can guess.
std::string new_secret();
// Takes as long for every text of the same length.
bool is_same_secret(std::string_view a, std::string_view b);

class PairingCode {
 public:
  using Instant = std::chrono::steady_clock::time_point;
  using Clock = std::function<Instant()>;
  explicit PairingCode(Clock clock = std::chrono::steady_clock::now) : clock_(std::move(clock)) {}

  // The code before it is good for nothing from now on.
  void renew();
  void forget();

  struct Shown {
    std::string value;
    std::chrono::seconds left;
  };
  // Nothing when there is none that a phone can still use.
  std::optional<Shown> shown() const;
  // Whether this is the code; then it is used up.
  bool use(std::string_view value);

 private:
  std::optional<Shown> current() const;

  const Clock clock_;
  mutable std::mutex mutex_;
  std::string value_;  // empty when there is none
  Instant made_;
};

}  // namespace torvane::phone_link
