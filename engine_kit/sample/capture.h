// Photos and videos of a scene as one person takes them, and a list of where they were taken.
#pragma once

#include <array>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "gps.h"
#include "json/type.h"
#include "scene.h"

namespace sample {

struct CaptureOptions {
  uint32_t place = 1;
  bool differing_exposure = false;  // of the photos
  // The photos have positions, and the room stands for a whole square: phones err by metres.
  std::optional<GpsErrors> gps;
};

// Where a picture was really taken. Metres; x is east, y north and z up.
struct TrueCamera {
  std::string file;          // as seen from the capture's folder
  std::optional<int> frame;  // of a video
  std::array<float, 3> position;
  std::array<float, 3> right, down, forward;  // the rows of COLMAP's rotation
  int width, height;
  float focal_length;             // in pixels; 0 for a panorama
  std::array<float, 3> exposure;  // what red, green and blue were multiplied by

  static const torvane::json::Type& json();
};

// The camera after this share of the way, from 0 to 1.
using Route = std::function<Camera(double share)>;

// Works in the current folder.
class Capture {
 public:
  explicit Capture(const CaptureOptions& options) : options_(options), scene_(options.place) {}

  torvane::Result<> take_video(const std::string& file, const Route& route, int frames,
                               int frames_per_second);
  // IMG_0001.jpg and so on in a new folder. The day reads "2026:05:17".
  torvane::Result<> take_photos(const std::string& folder, const Route& route, int count,
                                const std::string& day = "2026:05:17");
  torvane::Result<> write_cameras() const;  // cameras.json

 private:
  float metres() const { return options_.gps ? 25 : 1; }  // to a unit of the scene
  void note(const Camera& camera, const std::string& file, std::optional<int> frame,
            const std::array<float, 3>& exposure);

  CaptureOptions options_;
  Scene scene_;
  std::vector<TrueCamera> cameras_;
};

}  // namespace sample
