#include "phone_link/pairing_qr.h"

#include <fmt/format.h>
#include <qrencode.h>

#include <memory>

namespace torvane::phone_link {

std::optional<std::string> render_pairing_qr(const std::string& text) {
  constexpr int kMargin = 4;  // modules on each side, without which cameras find no code
  constexpr int kSmallestSize = 240;
  const std::unique_ptr<QRcode, decltype(&QRcode_free)> code(
      QRcode_encodeString(text.c_str(), 0, QR_ECLEVEL_M, QR_MODE_8, 1), QRcode_free);
  if (!code) return std::nullopt;

  const int modules = code->width + 2 * kMargin;
  const int side = (kSmallestSize + modules - 1) / modules;  // of a module
  std::string dark;
  for (int y = 0; y < code->width; ++y)
    for (int x = 0; x < code->width; ++x)
      if (code->data[y * code->width + x] & 1)
        dark += fmt::format("M{} {}h{s}v{s}h-{s}z", (x + kMargin) * side, (y + kMargin) * side,
                            fmt::arg("s", side));
  return fmt::format(
      R"(<?xml version="1.0" standalone="yes"?>)"
      R"(<svg xmlns="http://www.w3.org/2000/svg" version="1.1" width="{0}" height="{0}" )"
      R"(viewBox="0 0 {0} {0}" shape-rendering="crispEdges">)"
      R"(<rect width="{0}" height="{0}" fill="#fff"/><path d="{1}" fill="#000"/></svg>)",
      modules * side, dark);
}

}  // namespace torvane::phone_link
