// What the headers of a folder's photos say, one line each, to be timed beside other tools:
//
//   photo_headers_bench FOLDER
//   exiftool -fast -T -FileName -ImageWidth -ImageHeight -Orientation -GPSPosition FOLDER
//   identify -ping -format '%f %w %h %[EXIF:Orientation] %[EXIF:GPSLatitude]\n' FOLDER/*
#include <fmt/format.h>

#include "media/accepted_files.h"
#include "media/photos/gps_fix.h"
#include "media/pictures/image_projection.h"

namespace torvane::media {
namespace {

Result<> print_headers(const Path& folder) {
  for (const ImageProjectionInfo& info :
       TRY(scan_image_headers_parallel(TRY(read_dir_sorted(folder))))) {
    const auto fix = read_gps_metadata(info.path);
    fmt::print("{} {} {} {} {} {}\n", shown(info.path.filename()), info.stored_size.width,
               info.stored_size.height, info.exif_orientation, info.gpano_full_erp,
               fix ? fmt::format("{:.6f},{:.6f}", fix->latitude, fix->longitude) : "-");
  }
  return {};
}

}  // namespace
}  // namespace torvane::media

int main(int count, char** arguments) {
  const auto done = torvane::media::print_headers(count > 1 ? arguments[1] : ".");
  if (!done) fmt::print(stderr, "{}\n", done.error().text());
  return done ? 0 : 1;
}
