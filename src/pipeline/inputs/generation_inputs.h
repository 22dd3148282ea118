// What a generation is made from, as the console, the desktop pages and agents say it and as tasks
// and projects keep it.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "base/enumerations.h"
#include "json/type.h"
#include "reconstruction/colmap/imported_input.h"

namespace torvane::pipeline {

struct VideoFile {
  Path path;

  bool operator==(const VideoFile&) const = default;
  static const json::Type& json();
};

struct ImageFolder {
  Path path;

  bool operator==(const ImageFolder&) const = default;
  static const json::Type& json();
};

struct ImageFiles {
  std::vector<Path> paths;

  bool operator==(const ImageFiles&) const = default;
  static const json::Type& json();
};

struct CaptureFiles {
  std::variant<VideoFile, ImageFolder, ImageFiles> value;

  bool operator==(const CaptureFiles&) const = default;
  static const json::Type& json();
};

// The id of the finished project that new captures are added to; no capture can have it.
inline constexpr std::string_view kBaseProjectId = "__source";

// One capture with the user's choices about it.
struct CaptureInput {
  std::string id;  // the caller's name for it
  CaptureFiles source;
  std::optional<std::string> identity;  // of the files, once they were inspected
  VideoProjection projection = VideoProjection::kAuto;
  ImageMatchingStrategy image_matching_strategy = ImageMatchingStrategy::kExhaustive;
  std::optional<CameraRelation> camera_relation;  // to the project that is added to
  bool confirmed_small_images = false;
  bool confirmed_image_order = false;
  std::optional<double> frame_removal_fps;

  bool operator==(const CaptureInput&) const = default;
  static const json::Type& json();
};

using reconstruction::ColmapInput;

struct CaptureInputs {
  std::vector<CaptureInput> items;

  bool operator==(const CaptureInputs&) const = default;
  static const json::Type& json();
};

struct ReconstructionInput {
  ColmapInput input;

  bool operator==(const ReconstructionInput&) const = default;
  static const json::Type& json();
};

struct GenerationInputs {
  std::variant<CaptureInputs, ReconstructionInput> value;

  bool operator==(const GenerationInputs&) const = default;
  static const json::Type& json();
};

// Null where the inputs have none of this id.
const CaptureInput* find_capture(const GenerationInputs& inputs, std::string_view id);

}  // namespace torvane::pipeline
