// A video of the model: the page makes it, the program puts it beside the model.
#pragma once

#include "commands/exports/web_page.h"

namespace torvane::commands {

enum class VideoOrientation { kPortrait, kLandscape };
ENUM_NAMES(VideoOrientation, "portrait", "landscape");

struct BeginVideoExport {
  std::string project_id;
  std::optional<VideoOrientation> orientation;
  std::optional<uint64_t> edit_revision;  // that the page shows
  static const json::Type& json();
};
Result<BegunExport> begin_gaussian_video_export(Services& services,
                                                const BeginVideoExport& request);

struct CommitVideoExport {
  std::optional<Uuid> export_id;
  static const json::Type& json();
};
struct ExportedVideo {
  Path path;
  uint64_t file_size = 0;
  uint32_t width = 0, height = 0;
  double fps = 0;
  uint64_t duration_ms = 0;
  static const json::Type& json();
};
// With the MP4 file.
Result<ExportedVideo> commit_gaussian_video_export(Services& services,
                                                   const CommitVideoExport& request,
                                                   std::string_view video);
Result<> cancel_gaussian_video_export(Services& services, const ExportToken& request);

}  // namespace torvane::commands
