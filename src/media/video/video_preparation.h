// A video becomes the working images of a run, from the first look at the file to the proof that
// all its frames are there.
#pragma once

#include "media/video/frame_extraction.h"
#include "presets/generation_policy.h"

namespace torvane::media {

struct VideoPreparation {
  Path video;
  WorkingImages target;
  std::optional<Path> logs;  // folder for the engines' logs
  Quality quality = Quality::kBalanced;
  bool automatic_optimization = true;
  bool panorama = false;
  PictureSize size;              // of the frames
  bool earlier_colours = false;  // as in FrameExtraction
  // What the user has decided about frames.
  std::optional<presets::GenerationPolicy> policy;
  std::optional<double> removal_fps;
  // Hears what is planned before the frames are taken; may be empty.
  std::function<void(const PlannerFramePlanMetrics&)> planned = {};
};

struct PreparedVideoFrames {
  engines::VideoInfo info;
  FramePlan plan;
  PlannerFramePlanMetrics metrics;
  uint64_t frame_count = 0;
  uint64_t mask_count = 0;
  std::string image_format;  // "png" for videos with alpha, else "jpeg"
  bool alpha = false;
};

// Tells the run its stages and progress. Where the exact times of the frames are read, they are
// kept beside the frames' folder in panorama-frame-times.json.
Result<PreparedVideoFrames> prepare_video_frames(const engines::EnginePaths& engines,
                                                 const VideoPreparation& preparation,
                                                 process::RunContext& run);

}  // namespace torvane::media
