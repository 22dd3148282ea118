#include "phone_link/pairing_code.h"

#include <openssl/crypto.h>

#include "base/base64.h"
#include "platform/random.h"

namespace torvane::phone_link {

std::string new_secret() {
  std::array<uint8_t, 32> bytes;
  platform::fill_random(bytes);
  std::string text = base64({reinterpret_cast<const char*>(bytes.data()), bytes.size()});
  std::ranges::replace(text, '+', '-');
  std::ranges::replace(text, '/', '_');
  text.erase(text.find('='));
  return text;
}

bool is_same_secret(std::string_view a, std::string_view b) {
  return a.size() == b.size() && CRYPTO_memcmp(a.data(), b.data(), a.size()) == 0;
}

void PairingCode::renew() {
  std::lock_guard lock(mutex_);
  value_ = new_secret();
  made_ = clock_();
}

void PairingCode::forget() {
  std::lock_guard lock(mutex_);
  value_.clear();
}

std::optional<PairingCode::Shown> PairingCode::shown() const {
  std::lock_guard lock(mutex_);
  return current();
}

bool PairingCode::use(std::string_view value) {
  std::lock_guard lock(mutex_);
  const auto code = current();
  if (!code || !is_same_secret(code->value, value)) return false;
  value_.clear();
  return true;
}

std::optional<PairingCode::Shown> PairingCode::current() const {
  constexpr std::chrono::seconds kLifetime(300);
  const auto age = clock_() - made_;
  if (value_.empty() || age >= kLifetime) return std::nullopt;
  return Shown{value_, std::chrono::floor<std::chrono::seconds>(kLifetime - age)};
}

}  // namespace torvane::phone_link
