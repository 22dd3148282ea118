// Writes frames of a video as pictures.
//
// ffmpeg works in a folder of its own beside the frames' folder. Only when all pictures are there
// and proved do they move to where they are wanted, so what stands there is never half an
// extraction.
#pragma once

#include "engines/engine_paths.h"
#include "media/extracted_frames.h"
#include "media/frame_plan.h"
#include "process/run_context.h"

namespace torvane::media {

struct FrameExtraction {
  Path video;
  WorkingImages target;  // its folders are made where they are missing
  bool alpha = false;    // RGBA frames with masks instead of JPEGs
  std::optional<PictureSize> size;
  std::optional<Path> log_path;
  // A damaged recording has fewer frames than its file says: the plan's last ones, which then lie
  // behind its end, are left out.
  bool may_end_early = false;
  // For a model that has frames with earlier_colours(): one model has one way of telling them.
  bool earlier_colours = false;
};

// Exactly the planned frames, each named by its number in the video. ffmpeg's own account proves
// which frame each picture is; it is kept beside the frames' folder as frame-extraction-map.json,
// also when the proof fails. Refuses target folders that already hold pictures. Progress counts the
// pictures written.
Result<ExtractedFrames> extract_frames(const engines::EnginePaths& engines,
                                       const FrameExtraction& extraction,
                                       const std::vector<PlannedFrame>& plan,
                                       process::RunContext& run);

// As many frames a second as the plan says, wherever they fall, numbered from 1.
Result<ExtractedFrames> extract_frames_at_rate(const engines::EnginePaths& engines,
                                               const FrameExtraction& extraction,
                                               const FramePlan& plan, process::RunContext& run);

}  // namespace torvane::media
