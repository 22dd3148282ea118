#include "pipeline/inputs/material_analysis.h"

#include <deque>

#include "base/text.h"
#include "base/threads.h"
#include "engines/ffprobe.h"
#include "json/record.h"
#include "media/input_identity.h"
#include "media/photos/image_sequence.h"
#include "media/video/video_projection.h"
#include "pipeline/inputs/input_identity.h"
#include "platform/files.h"

namespace torvane::pipeline {

JSON_RECORD(InputAnalysis, required("inputType", &InputAnalysis::input_type),
            nullable("video", &InputAnalysis::video),
            nullable("imageSequence", &InputAnalysis::image_sequence),
            nullable("projectionDetection", &InputAnalysis::projection_detection));

JSON_RECORD(MaterialAnalysis, required("id", &MaterialAnalysis::id),
            required("identity", &MaterialAnalysis::identity),
            nullable("legacyIdentity", &MaterialAnalysis::legacy_identity),
            nullable("video", &MaterialAnalysis::video),
            nullable("imageSequence", &MaterialAnalysis::image_sequence),
            required("dimensions", &MaterialAnalysis::dimensions),
            required("projectionDetection", &MaterialAnalysis::projection_detection),
            nullable("plan", &MaterialAnalysis::plan),
            optional("frameSamplingRange", &MaterialAnalysis::frame_sampling_range));

JSON_RECORD(ReshootSourceSummary, required("identity", &ReshootSourceSummary::identity),
            required("imageCount", &ReshootSourceSummary::image_count),
            required("points", &ReshootSourceSummary::points),
            required("cameraCount", &ReshootSourceSummary::camera_count),
            required("hasErp", &ReshootSourceSummary::has_erp),
            required("reshootEligible", &ReshootSourceSummary::reshoot_eligible));

namespace {

Result<std::string> identity_of(const Path& path) {
  if (platform::is_folder(path)) return compute_input_identity({ImageFolder{path}});
  return compute_input_identity({VideoFile{path}});
}

Result<InputAnalysis> analyze(const engines::EnginePaths& engines, const Path& path,
                              process::RunContext& run) {
  if (platform::is_folder(path)) {
    const media::ImageSequence images =
        TRY(media::analyze_image_folder(path, media::SequenceSizes::kAny, run.cancel));
    return InputAnalysis{.input_type = ProjectInputType::kImages,
                         .image_sequence = images.info,
                         .projection_detection = images.projection};
  }
  const engines::VideoProbe video = TRY(engines::probe_media(engines, path, run));
  const bool is_mp4 = equal_ignoring_case(path.extension().native(), ".mp4");
  return InputAnalysis{
      .input_type = ProjectInputType::kVideo,
      .video = video.info,
      .projection_detection = media::detect_projection(video.report, video.info, is_mp4)};
}

bool is_of(const InputAnalysis& analysis, const std::string& identity) {
  return analysis.projection_detection &&
         analysis.projection_detection->source_identity == identity;
}

}  // namespace

Result<InputAnalysis> analyze_material_source(const engines::EnginePaths& engines, const Path& path,
                                              process::RunContext& run) {
  constexpr size_t kRemembered = 8;
  static std::timed_mutex mutex;
  static std::deque<InputAnalysis> memory;

  const std::string identity = TRY(identity_of(path));
  const auto lock = TRY(lock_unless_cancelled(mutex, run.cancel));
  for (const InputAnalysis& known : memory)
    if (is_of(known, identity)) return known;

  InputAnalysis analysis = TRY(analyze(engines, path, run));
  if (identity_of(path) != identity) return fail(media::material_changed_error());
  analysis.projection_detection->source_identity = identity;
  if (memory.size() == kRemembered) memory.pop_front();
  memory.push_back(analysis);
  return analysis;
}

Result<InputAnalysis> reuse_or_analyze_material(const engines::EnginePaths& engines,
                                                const std::optional<InputAnalysis>& earlier,
                                                const Path& path, process::RunContext& run) {
  if (earlier && is_of(*earlier, TRY(identity_of(path)))) return *earlier;
  return analyze_material_source(engines, path, run);
}

}  // namespace torvane::pipeline
