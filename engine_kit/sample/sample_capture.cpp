// sample_capture FOLDER [small]: makes FOLDER/walk.mp4 and FOLDER/photos/, a walk around a table as
// a phone would record it. The same every time. The small one is for tests: a short way, few and
// small pictures.
#include <unistd.h>

#include <cstdio>
#include <filesystem>
#include <numbers>

#include "photo_file.h"
#include "scene.h"

namespace {

using sample::Camera;
using sample::Scene;

constexpr int kFocalLengthIn35mm = 26;
struct Size {
  int width, height;
};

struct Walk {
  double rounds;  // how far around the table
  Size video;
  int video_frames;
  Size photo;
  int photos;
};
constexpr Walk kFullWalk = {1, {1280, 720}, 20 * 30, {1600, 1200}, 40};
constexpr Walk kSmallWalk = {0.2, {480, 270}, 2 * 30, {480, 360}, 12};

// The hand is never quite still.
Camera camera_at(double round, Size size) {
  const double angle = 2 * std::numbers::pi * round;
  const double radius = 1.75 + 0.12 * std::sin(3 * angle);
  Camera camera;
  camera.position = {static_cast<float>(radius * std::cos(angle)),
                     static_cast<float>(radius * std::sin(angle)),
                     static_cast<float>(1.25 + 0.25 * std::sin(2 * angle + 0.5))};
  camera.target = {static_cast<float>(0.03 * std::sin(7 * angle)),
                   static_cast<float>(0.03 * std::cos(5 * angle)),
                   static_cast<float>(0.45 + 0.02 * std::sin(11 * angle))};
  camera.width = size.width;
  camera.height = size.height;
  camera.focal_length =
      static_cast<float>(std::max(size.width, size.height) * kFocalLengthIn35mm / 36.0);
  return camera;
}

// In the current folder.
bool make_video(const Scene& scene, const Walk& walk) {
  const std::string command = fmt::format(
      "ffmpeg -hide_banner -loglevel error -nostats -y"
      " -f rawvideo -pix_fmt rgb24 -video_size {}x{} -framerate 30 -i pipe:0"
      " -f lavfi -i anullsrc=sample_rate=48000:channel_layout=mono"
      " -shortest -c:v libx264 -threads 8 -preset fast -crf 18 -pix_fmt yuv420p -g 30"
      " -vf scale=out_color_matrix=bt709:out_range=tv"
      " -colorspace bt709 -color_primaries bt709 -color_trc bt709 -c:a aac -b:a 64k"
      " -fflags +bitexact -flags:v +bitexact -flags:a +bitexact -movflags +faststart"
      " -metadata creation_time=2026-05-17T10:30:00Z walk.mp4",
      walk.video.width, walk.video.height);
  std::FILE* encoder = popen(command.c_str(), "w");
  if (!encoder) return false;
  bool written = true;
  for (int i = 0; written && i < walk.video_frames; ++i) {
    const auto pixels = scene.picture(camera_at(walk.rounds * i / walk.video_frames, walk.video));
    written = std::fwrite(pixels.data(), 1, pixels.size(), encoder) == pixels.size();
  }
  return pclose(encoder) == 0 && written;
}

bool make_photos(const Scene& scene, const Walk& walk) {
  std::filesystem::create_directory("photos");
  for (int i = 0; i < walk.photos; ++i) {
    const auto pixels = scene.picture(camera_at(walk.rounds * (i + 0.5) / walk.photos, walk.photo));
    const std::string time = fmt::format("2026:05:17 10:{:02}:{:02}", 40 + i / 20, i % 20 * 3);
    if (!sample::write_photo(fmt::format("photos/IMG_{:04}.jpg", i + 1), pixels, walk.photo.width,
                             walk.photo.height, kFocalLengthIn35mm, time))
      return false;
  }
  return true;
}

}  // namespace

int main(int argument_count, char** arguments) {
  const bool small = argument_count == 3 && std::string_view(arguments[2]) == "small";
  if (argument_count != 2 && !small) {
    std::fputs("usage: sample_capture FOLDER [small]\n", stderr);
    return 2;
  }
  std::error_code error;
  std::filesystem::create_directories(arguments[1], error);
  if (chdir(arguments[1]) != 0) {
    std::perror(arguments[1]);
    return 1;
  }
  const Scene scene;
  const Walk& walk = small ? kSmallWalk : kFullWalk;
  if (!make_video(scene, walk) || !make_photos(scene, walk)) {
    std::fputs("the sample could not be written\n", stderr);
    return 1;
  }
  return 0;
}
