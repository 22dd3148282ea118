// The pages, which are part of the program.
#pragma once

#include <gio/gio.h>

#include <memory>
#include <optional>
#include <string>

namespace torvane::app {

struct Asset {
  std::shared_ptr<GBytes> data;
  std::string content_type;
};

// "index.html", "assets/index-B3nf.js"; nothing where there is no such file.
std::optional<Asset> load_web_asset(const std::string& name);
std::optional<std::string> web_asset_text(const std::string& name);

}  // namespace torvane::app
