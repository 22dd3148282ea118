#include "pipeline/inputs/phone_title.h"

#include "json/file.h"

namespace torvane::pipeline {

std::optional<std::string> phone_title(const InputSource& source) {
  constexpr uint64_t kLargestSession = 16 << 20;
  const auto* folder = std::get_if<ImageFolder>(&source.value);
  const auto* video = std::get_if<VideoFile>(&source.value);
  const auto* picked = std::get_if<ImageFiles>(&source.value);
  if (picked && picked->paths.empty()) return std::nullopt;
  const Path path = tidy(video    ? video->path
                         : folder ? folder->path
                                  : picked->paths[0].parent_path());
  for (const Path& place : {path, path.parent_path()}) {
    const auto session =
        json::read_file<json::Value>(place / ".torvane-session.json", kLargestSession);
    const json::Value* title = session ? session->find("title") : nullptr;
    if (title && title->string() && !title->string()->empty()) return *title->string();
  }
  return std::nullopt;
}

}  // namespace torvane::pipeline
