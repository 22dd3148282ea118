#include "video_file.h"

#include <cstdio>

#include "platform/files.h"

namespace sample {
namespace {

uint32_t box_size(std::string_view file, size_t box) {
  uint32_t size = 0;
  for (int i = 0; i < 4; ++i) size = size << 8 | static_cast<uint8_t>(file[box + i]);
  return size;
}

void grow_box(std::string& file, size_t box, size_t more) {
  const uint32_t size = box_size(file, box) + static_cast<uint32_t>(more);
  for (int i = 0; i < 4; ++i) file[box + i] = static_cast<char>(size >> (24 - 8 * i));
}

size_t find_box(std::string_view file, size_t first, std::string_view kind) {
  while (file.substr(first + 4, 4) != kind) first += box_size(file, first);
  return first;
}

// FFmpeg has no option for this. The frames lie before the tables, so that no offset changes.
torvane::Result<> mark_as_panorama(const torvane::Path& path) {
  constexpr std::string_view kKind =
      "uuid\xff\xcc\x82\x63\xf8\x55\x4a\x93\x88\x14\x58\x7a\x02\x52\x1f\xdd";
  constexpr std::string_view kMetadata =
      "<?xml version=\"1.0\"?><rdf:SphericalVideo"
      " xmlns:rdf=\"http://www.w3.org/1999/02/22-rdf-syntax-ns#\""
      " xmlns:GSpherical=\"http://ns.google.com/videos/1.0/spherical/\">"
      "<GSpherical:Spherical>true</GSpherical:Spherical>"
      "<GSpherical:Stitched>true</GSpherical:Stitched>"
      "<GSpherical:StitchingSoftware>Sample 360</GSpherical:StitchingSoftware>"
      "<GSpherical:ProjectionType>equirectangular</GSpherical:ProjectionType>"
      "</rdf:SphericalVideo>";
  std::string box(4, '\0');
  box.append(kKind).append(kMetadata);
  grow_box(box, 0, box.size());

  std::string file = TRY(torvane::platform::read_file(path));
  const size_t tables = find_box(file, 0, "moov");
  const size_t track = find_box(file, tables + 8, "trak");
  file.insert(track + box_size(file, track), box);
  grow_box(file, track, box.size());
  grow_box(file, tables, box.size());
  std::filesystem::remove(path);
  return torvane::platform::write_new_file(path, file);
}

}  // namespace

torvane::Result<> write_video(const std::string& name, const VideoForm& form,
                              const std::function<std::vector<uint8_t>(int frame)>& pixels) {
  const std::string command = fmt::format(
      "ffmpeg -hide_banner -loglevel error -nostats -y"
      " -f rawvideo -pix_fmt rgb24 -video_size {}x{} -framerate {} -i pipe:0"
      " -f lavfi -i anullsrc=sample_rate=48000:channel_layout=mono"
      " -shortest -c:v libx264 -threads 8 -preset fast -crf 18 -pix_fmt yuv420p -g 30"
      " -vf scale=out_color_matrix=bt709:out_range=tv"
      " -colorspace bt709 -color_primaries bt709 -color_trc bt709 -c:a aac -b:a 64k"
      " -fflags +bitexact -flags:v +bitexact -flags:a +bitexact{}"
      " -metadata creation_time={} {}",
      form.size.width, form.size.height, form.frames_per_second,
      form.panorama ? "" : " -movflags +faststart", form.time, name);
  std::FILE* encoder = popen(command.c_str(), "w");
  bool written = encoder != nullptr;
  for (int i = 0; written && i < form.frames; ++i) {
    const auto frame = pixels(i);
    written = std::fwrite(frame.data(), 1, frame.size(), encoder) == frame.size();
  }
  if (!encoder || pclose(encoder) != 0 || !written)
    return torvane::fail(fmt::format("{} can't be written", name));
  if (form.panorama) return mark_as_panorama(name);
  return {};
}

}  // namespace sample
