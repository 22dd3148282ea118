// What a run keeps of each capture that it works from.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "engines/video_info.h"
#include "media/frame_state.h"
#include "media/image_sequence_info.h"
#include "media/photos/panorama_records.h"

namespace torvane::pipeline {

struct CameraAssignment {
  uint32_t version = 1;
  std::optional<uint32_t> reused_camera_id;  // absent: the source has a camera of its own

  bool operator==(const CameraAssignment&) const = default;
  static const json::Type& json();
};

struct PreparedCapture {
  std::string id;
  std::string identity;  // of the files
  std::optional<uint32_t> ordinary_image_preparation_version;
  std::vector<uint32_t> camera_ids;
  std::optional<CameraAssignment> camera_assignment;
  VideoProjection projection = VideoProjection::kAuto;
  std::vector<std::string> names;          // of the prepared pictures
  std::vector<Path> originals;             // the user's files
  std::vector<std::string> other_formats;  // pictures that lay with them and can't be used
  std::optional<engines::VideoInfo> video;
  std::optional<media::ImageSequenceInfo> image_sequence;
  std::vector<std::array<uint32_t, 2>> dimensions;  // width and height
  std::optional<std::array<uint32_t, 2>> working_dimensions;
  std::optional<media::FrameState> frames;
  std::vector<media::FrameOrigin> panorama_records;
  uint64_t adopted = 0;
  std::vector<media::PlannedFrame> bridge_frames;
  // The frames of a video have its colours. Those that earlier versions took have others.
  bool true_colours = false;

  static const json::Type& json();
};

// Of all sources.
uint64_t count_pictures(const std::vector<PreparedCapture>& sources);
std::vector<std::string> picture_names(const std::vector<PreparedCapture>& sources);
// The finished project that the others are added to; null when there is none.
const PreparedCapture* find_base_project(const std::vector<PreparedCapture>& sources);

// Whether a source is part of the result.
struct CaptureAdoption {
  std::string source_id;
  uint64_t planned_frames = 0;
  uint64_t prepared_frames = 0;
  uint64_t registered_frames = 0;
  bool adopted = false;
  std::optional<std::string> omitted_reason;

  bool operator==(const CaptureAdoption&) const = default;
  static const json::Type& json();
};

// Of all sources but the source project, in their order.
std::vector<CaptureAdoption> build_source_adoption(const std::vector<PreparedCapture>& sources);

}  // namespace torvane::pipeline
