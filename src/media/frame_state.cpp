#include "media/frame_state.h"

#include "json/record.h"

namespace torvane::media {

JSON_RECORD(FrameState, required("retentionRatio", &FrameState::retention_ratio),
            required("samplingFps", &FrameState::sampling_fps),
            required("estimatedFrames", &FrameState::estimated_frames),
            nullable("extractedFrames", &FrameState::extracted_frames).by_position(),
            nullable("imageFormat", &FrameState::image_format),
            nullable("maskCount", &FrameState::mask_count),
            defaulted("hasAlpha", &FrameState::has_alpha),
            optional("colmapInputVersion", &FrameState::colmap_input_version),
            defaulted("initialExtractedFrames", &FrameState::initial_extracted_frames),
            defaulted("selectedFrames", &FrameState::selected_frames),
            defaulted("candidateFrames", &FrameState::candidate_frames),
            optional("bridgeSourceFrames", &FrameState::bridge_source_frames),
            defaulted("rescueMaxFrames", &FrameState::rescue_max_frames),
            defaulted("minimumFrameOverrideApplied", &FrameState::minimum_frame_override_applied));

}  // namespace torvane::media
