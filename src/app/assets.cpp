#include "app/assets.h"

#include "base/paths.h"

// What tools/pack-pages has written.
asm(R"(
  .pushsection .rodata
  .balign 16
  .global torvane_pages
  .global torvane_pages_end
torvane_pages:
  .incbin ")" TORVANE_PAGES R"("
torvane_pages_end:
  .popsection
)");
extern "C" const char torvane_pages[], torvane_pages_end[];

namespace torvane::app {
namespace {

GResource* pages() {
  static GResource* const resource = [] {
    GBytes* bytes = g_bytes_new_static(torvane_pages, torvane_pages_end - torvane_pages);
    GResource* opened = g_resource_new_from_data(bytes, nullptr);
    g_bytes_unref(bytes);
    return opened;
  }();
  return resource;
}

std::string content_type(const std::string& name) {
  constexpr std::pair<std::string_view, std::string_view> kTypes[] = {
      {".html", "text/html"},        {".js", "text/javascript"},    {".css", "text/css"},
      {".json", "application/json"}, {".wasm", "application/wasm"}, {".svg", "image/svg+xml"},
      {".png", "image/png"},         {".jpg", "image/jpeg"},        {".webp", "image/webp"},
      {".woff2", "font/woff2"},
  };
  for (const auto& [ending, type] : kTypes)
    if (name.ends_with(ending)) return std::string(type);
  return "application/octet-stream";
}

}  // namespace

std::optional<Asset> load_web_asset(const std::string& name) {
  GBytes* data =
      g_resource_lookup_data(pages(), ("/" + name).c_str(), G_RESOURCE_LOOKUP_FLAGS_NONE, nullptr);
  if (!data) return std::nullopt;
  return Asset{std::shared_ptr<GBytes>(data, g_bytes_unref), content_type(name)};
}

std::optional<std::string> web_asset_text(const std::string& name) {
  const auto asset = load_web_asset(name);
  if (!asset) return std::nullopt;
  gsize size = 0;
  const auto* bytes = static_cast<const char*>(g_bytes_get_data(asset->data.get(), &size));
  return std::string(bytes, size);
}

}  // namespace torvane::app
