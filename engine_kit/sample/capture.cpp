#include "capture.h"

#include <random>

#include "json/json.h"
#include "json/record.h"
#include "photo_file.h"
#include "platform/files.h"
#include "video_file.h"

namespace sample {

using torvane::Result;

JSON_RECORD(TrueCamera, required("file", &TrueCamera::file), optional("frame", &TrueCamera::frame),
            required("position", &TrueCamera::position), required("right", &TrueCamera::right),
            required("down", &TrueCamera::down), required("forward", &TrueCamera::forward),
            required("width", &TrueCamera::width), required("height", &TrueCamera::height),
            required("focalLength", &TrueCamera::focal_length),
            required("exposure", &TrueCamera::exposure));

void Capture::note(const Camera& camera, const std::string& file, std::optional<int> frame,
                   const std::array<float, 3>& exposure) {
  const auto list = [](Vector v) { return std::array{v.x, v.y, v.z}; };
  const Camera::Axes axes = camera.axes();
  cameras_.push_back({.file = file,
                      .frame = frame,
                      .position = list(camera.position * metres()),
                      .right = list(axes.right),
                      .down = list(axes.down),
                      .forward = list(axes.forward),
                      .width = camera.size.width,
                      .height = camera.size.height,
                      .focal_length = camera.focal_length,
                      .exposure = exposure});
}

Result<> Capture::take_video(const std::string& file, const Route& route, int frames,
                             int frames_per_second) {
  const Camera first = route(0);
  const VideoForm form{.size = first.size,
                       .frames = frames,
                       .frames_per_second = frames_per_second,
                       .time = "2026-05-17T10:30:00Z",
                       .panorama = first.is_panorama()};
  return write_video(file, form, [&](int frame) {
    const Camera camera = route(static_cast<double>(frame) / frames);
    note(camera, file, frame, {1, 1, 1});
    return scene_.picture(camera);
  });
}

Result<> Capture::take_photos(const std::string& folder, const Route& route, int count,
                              const std::string& day) {
  std::vector<Camera> cameras;
  for (int i = 0; i < count; ++i) cameras.push_back(route((i + 0.5) / count));
  std::vector<std::optional<GpsFix>> fixes(count);
  if (options_.gps) {
    std::vector<Vector> positions;
    for (const Camera& camera : cameras) positions.push_back(camera.position * metres());
    fixes = gps_fixes(positions, *options_.gps);
  }
  std::mt19937 random(1);
  std::uniform_real_distribution<float> stops(-0.45f, 0.45f), tint(0.96f, 1.04f);

  std::filesystem::create_directory(folder);
  for (int i = 0; i < count; ++i) {
    auto pixels = scene_.picture(cameras[i]);
    std::array<float, 3> exposure{1, 1, 1};
    if (options_.differing_exposure) {
      const float light = std::exp2(stops(random));
      exposure = {light * tint(random), light, light * tint(random)};
      for (size_t k = 0; k < pixels.size(); ++k)
        pixels[k] = static_cast<uint8_t>(std::min(255.0f, pixels[k] * exposure[k % 3] + 0.5f));
    }
    const std::string file = fmt::format("{}/IMG_{:04}.jpg", folder, i + 1);
    note(cameras[i], file, std::nullopt, exposure);
    const std::string time = fmt::format("{} 10:{:02}:{:02}", day, 40 + i / 20, i % 20 * 3);
    TRY(write_photo(file, pixels, cameras[i], time, fixes[i]));
  }
  return {};
}

Result<> Capture::write_cameras() const {
  const std::string text = TRY(torvane::json::pretty_text(cameras_));
  std::filesystem::remove("cameras.json");
  return torvane::platform::write_new_file("cameras.json", text);
}

}  // namespace sample
