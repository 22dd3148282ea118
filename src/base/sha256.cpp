#include "base/sha256.h"

#include <openssl/evp.h>

#include <array>
#include <cerrno>
#include <cstdio>
#include <new>

#include "base/numbers.h"

namespace torvane {

struct Sha256::State {
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  State() {
    if (!context || !EVP_DigestInit_ex(context, EVP_sha256(), nullptr)) throw std::bad_alloc();
  }
  ~State() { EVP_MD_CTX_free(context); }
};

Sha256::Sha256() : state_(std::make_unique<State>()) {}
Sha256::~Sha256() = default;
Sha256::Sha256(Sha256&&) noexcept = default;
Sha256& Sha256::operator=(Sha256&&) noexcept = default;

void Sha256::add(std::string_view bytes) {
  EVP_DigestUpdate(state_->context, bytes.data(), bytes.size());
}

Result<> Sha256::add_file(const Path& path, const CancelToken& cancel,
                          const std::function<void(size_t)>& was_read) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path.c_str(), "rbe"),
                                                             std::fclose);
  if (!file) return fail(Error::io(errno, path));
  std::setvbuf(file.get(), nullptr, _IONBF, 0);

  std::array<char, 65536> block;
  while (true) {
    TRY(cancel.check());
    const size_t read = std::fread(block.data(), 1, block.size(), file.get());
    add({block.data(), read});
    if (was_read) was_read(read);
    if (read == block.size()) continue;
    if (std::ferror(file.get())) return fail(Error::io(errno, path));
    return {};
  }
}

std::string Sha256::hex() {
  std::array<uint8_t, 32> digest;
  EVP_DigestFinal_ex(state_->context, digest.data(), nullptr);
  std::string text;
  for (uint8_t byte : digest) append_hex(text, byte);
  return text;
}

bool is_sha256(std::string_view text) {
  return text.size() == 64 && std::ranges::all_of(text, [](char c) { return hex_digit(c) >= 0; });
}

std::string sha256_text(std::string_view bytes) {
  Sha256 digest;
  digest.add(bytes);
  return digest.hex();
}

Result<std::string> sha256_file(const Path& path, const CancelToken& cancel,
                                const std::function<void(size_t)>& was_read) {
  Sha256 digest;
  TRY(digest.add_file(path, cancel, was_read));
  return digest.hex();
}

}  // namespace torvane
