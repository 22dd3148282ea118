#include "pipeline/inputs/phone_title.h"

#include "json/file.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::pipeline {

std::optional<std::string> phone_title(const CaptureFiles& source) {
  constexpr uint64_t kLargestSession = 16 << 20;
  const Path path = place_of_capture(source);
  if (path.empty()) return std::nullopt;
  for (const Path& place : {path, path.parent_path()}) {
    const auto session =
        json::read_file<json::Value>(place / ".torvane-session.json", kLargestSession);
    const json::Value* title = session ? session->find("title") : nullptr;
    if (title && title->string() && !title->string()->empty()) return *title->string();
  }
  return std::nullopt;
}

}  // namespace torvane::pipeline
