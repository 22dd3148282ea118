#include "pipeline/inputs/capture_analysis.h"

#include <deque>
#include <set>

#include "base/failure_name.h"
#include "base/text.h"
#include "base/threads.h"
#include "engines/ffprobe.h"
#include "json/record.h"
#include "media/accepted_files.h"
#include "media/capture_preview.h"
#include "media/files_identity.h"
#include "media/photos/image_sequence.h"
#include "media/pictures/picture_advice.h"
#include "media/video/video_frames.h"
#include "media/video/video_projection.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "project/document.h"
#include "project/folders.h"

namespace torvane::pipeline {

JSON_RECORD(InputAnalysis, required("inputType", &InputAnalysis::input_type),
            nullable("video", &InputAnalysis::video),
            nullable("imageSequence", &InputAnalysis::image_sequence),
            nullable("projectionDetection", &InputAnalysis::projection_detection).by_position());

JSON_RECORD(VideoAnalysis, required("video", &VideoAnalysis::video),
            nullable("projectionDetection", &VideoAnalysis::projection_detection));

JSON_RECORD(CaptureAnalysis, required("id", &CaptureAnalysis::id),
            required("identity", &CaptureAnalysis::identity),
            nullable("legacyIdentity", &CaptureAnalysis::legacy_identity),
            nullable("video", &CaptureAnalysis::video),
            nullable("imageSequence", &CaptureAnalysis::image_sequence),
            required("dimensions", &CaptureAnalysis::dimensions),
            required("projectionDetection", &CaptureAnalysis::projection_detection),
            nullable("plan", &CaptureAnalysis::plan),
            optional("frameSamplingRange", &CaptureAnalysis::frame_sampling_range),
            sparse("warnings", &CaptureAnalysis::warnings),
            sparse("beside", &CaptureAnalysis::beside));

namespace {

using Dimensions = std::vector<std::array<uint32_t, 2>>;

// What is in a source's files, whatever a request says about them.
struct Content {
  InputAnalysis analysis;  // its projection holds the identity of the files
  Dimensions dimensions;   // of pictures
  uint64_t panoramas = 0;  // among the pictures, as they themselves say
  uint64_t frames = 0;     // that a video really has
  std::vector<std::string> warnings;
};

CaptureFiles source_of(const Path& path) {
  if (platform::is_folder(path)) return {ImageFolder{path}};
  return {VideoFile{path}};
}

// What ffprobe said of the latest video that it couldn't read. The user may be asked for it.
Result<Path> write_probe_log(const Path& ffprobe, const Path& video, const Error& error) {
  const Path folder = TRY(project::app_data_dir()) / "logs";
  TRY(platform::create_folders(folder));
  const Path log = folder / "ffprobe-probe-latest.log";
  TRY(project::write_project_json_atomically(
      log,
      fmt::format("executable: {}\ninput: {}\n{}\n", shown(ffprobe), shown(video), error.text())));
  return log;
}

Result<engines::VideoProbe> probe_video(const engines::EnginePaths& engines, const Path& video,
                                        process::RunContext& run) {
  auto probe = engines::probe_media(engines, video, run);
  if (probe || probe.error().is_cancelled()) return probe;
  const auto log = write_probe_log(engines.ffprobe, video, probe.error());
  return fail(probe.error().with_context(log ? "Diagnostic log: " + shown(*log)
                                             : "Could not save diagnostic log: " +
                                                   log.error().message_text()));
}

Result<Content> read_video(const engines::EnginePaths& engines, const Path& path,
                           process::RunContext& run) {
  const engines::VideoProbe video = TRY(probe_video(engines, path, run));
  const bool is_mp4 = equal_ignoring_case(path.extension().native(), ".mp4");
  auto projection = media::detect_projection(video.said, video.info, is_mp4);
  projection.preview_jpeg = media::preview_of_video(engines, path, video, run.cancel);
  Content content{.analysis = {.input_type = ProjectInputType::kVideo,
                               .video = video.info,
                               .projection_detection = std::move(projection)},
                  .frames = video.info.total_frames};
  if (content.analysis.projection_detection->needs_mp4)
    content.warnings.push_back(
        fmt::format("这个视频的形状像 360° 全景，但不是 MP4 文件，将作为普通视频使用：{}。"
                    "如果它是全景，请把扩展名改为 .mp4 后再次添加。",
                    shown(path)));
  if (!media::is_cut_off_video(path)) return content;  // counting would read all of it
  content.frames = TRY(engines::count_video_frames(engines, path, run));
  if (media::lacks_frames(video.info, content.frames))
    content.warnings.push_back(media::incomplete_video_warning(path));
  return content;
}

Result<media::ImageSequence> inspect_counted(const std::vector<Path>& pictures,
                                             process::RunContext& run) {
  return media::inspect_image_sequence(
      pictures, media::SequenceSizes::kAny, run.cancel, [&](uint64_t done, uint64_t total) {
        run.report(
            {.message = "正在快速读取图片头", .current = done, .total = total, .unit = "images"});
      });
}

// Leaves out the few that were not copied to their end.
Result<media::ImageSequence> inspect_usable(std::vector<Path>& pictures,
                                            std::vector<std::string>& warnings,
                                            process::RunContext& run) {
  auto all = inspect_counted(pictures, run);
  if (all || all.error().is_cancelled()) return all;
  auto usable = TRY(media::leave_out_broken_copies(pictures, run.cancel));
  if (usable.left_out.empty()) return all;
  warnings.push_back(media::broken_copies_warning(usable.left_out));
  pictures = std::move(usable.images);
  return inspect_counted(pictures, run);
}

Result<Content> read_pictures(const engines::EnginePaths& engines, const CaptureFiles& source,
                              process::RunContext& run) {
  std::vector<Path> files = TRY(list_capture_files(source));
  std::vector<std::string> warnings;
  const media::ImageSequence pictures = TRY(inspect_usable(files, warnings, run));
  Content content{.analysis = {.input_type = ProjectInputType::kImages,
                               .image_sequence = pictures.info,
                               .projection_detection = pictures.projection},
                  .warnings = std::move(warnings)};
  content.analysis.projection_detection->preview_jpeg =
      media::preview_of_photo(engines, files.front(), run.cancel);
  std::set<std::array<uint32_t, 2>> dimensions;
  for (const media::ImageProjectionInfo& picture : pictures.images) {
    dimensions.insert({picture.stored_size.width, picture.stored_size.height});
    content.panoramas += picture.gpano_full_erp;
  }
  content.dimensions.assign(dimensions.begin(), dimensions.end());
  return content;
}

// Of the latest captures. Its mutex is held while one is looked at.
struct Memory {
  std::timed_mutex mutex;
  std::deque<Content> contents;

  const Content* find(const std::string& identity) const {
    for (const Content& known : contents)
      if (known.analysis.projection_detection->source_identity == identity) return &known;
    return nullptr;
  }
  void add(Content content) {
    constexpr size_t kRemembered = 64;
    if (contents.size() == kRemembered) contents.pop_front();
    contents.push_back(std::move(content));
  }
};
Memory& memory() {
  static Memory memory;
  return memory;
}

Result<Content> find_content(const engines::EnginePaths& engines, const CaptureFiles& source,
                             process::RunContext& run) {
  const std::string identity = TRY(compute_input_identity(source));
  const auto lock = TRY(lock_unless_cancelled(memory().mutex, run.cancel));
  if (const Content* known = memory().find(identity)) return *known;

  const auto* video = std::get_if<VideoFile>(&source.value);
  Content content =
      video ? TRY(read_video(engines, video->path, run)) : TRY(read_pictures(engines, source, run));
  TRY(run.cancel.check());  // who cancels a preview gets none
  if (compute_input_identity(source) != identity) return input_changed_error(source);
  content.analysis.projection_detection->source_identity = identity;
  memory().add(content);
  return content;
}

Result<> check_pictures(const CaptureFiles& source) {
  const std::vector<Path> files = TRY(list_capture_files(source));
  if (files.size() > 1 && std::ranges::all_of(files, media::is_supported_image_file)) return {};
  const Error too_few =
      named(FailureName::kTooFewPictures, Error::message("每个图片集至少需要2张图片。"));
  const auto* folder = std::get_if<ImageFolder>(&source.value);
  return fail(folder ? too_few.with_advice(media::advice_for_folder(folder->path)) : too_few);
}

// Neither project nor engines could name such a file.
Result<> check_names(const CaptureFiles& source) {
  const bool is_video = std::holds_alternative<VideoFile>(source.value);
  const char* refusal = is_video ? "这个名称含有无法识别的字符" : "图片序列包含无法读取的文件名";
  for (const Path& path : TRY(list_capture_files(source)))
    if (!is_utf8(path.native()))
      return fail(named(FailureName::kUnreadableName, Error::message(refusal)).about(path));
  return {};
}

Result<> check_video(const Content& video) {
  const media::ProjectionDetection& projection = *video.analysis.projection_detection;
  if (projection.needs_mp4 && projection.unsupported)
    return fail(FailureName::kPanoramaFormat, projection.reason);
  if (video.frames > 1) return {};
  return fail(Error::of(Error::Kind::kInvalidVideo, "其中只有一张画面"));
}

Result<> check_panoramas(const Content& content) {
  if (content.panoramas == 0) return {};
  if (content.panoramas < content.analysis.image_sequence->image_count)
    return fail("同一图片集请使用相同的图片类型，普通图片与全景图片请分开添加。");
  if (!content.analysis.projection_detection->supported_erp)
    return fail(
        "不支持此图片集的全景格式。请使用同尺寸、已拼接、单目、完整 360°×180° 的 2:1 ERP 图片。");
  return {};
}

}  // namespace

Result<InputAnalysis> analyze_capture_files(const engines::EnginePaths& engines, const Path& path,
                                            process::RunContext& run) {
  return TRY(find_content(engines, source_of(path), run)).analysis;
}

Result<> recall_video(const std::optional<VideoAnalysis>& known, const Path& video) {
  if (!known || !known->projection_detection || platform::is_folder(video) ||
      media::is_cut_off_video(video))
    return {};
  const std::string& identity = known->projection_detection->source_identity;
  if (TRY(compute_input_identity(source_of(video))) != identity) return {};
  const std::lock_guard lock(memory().mutex);
  if (!memory().find(identity))
    memory().add({.analysis = {.input_type = ProjectInputType::kVideo,
                               .video = known->video,
                               .projection_detection = known->projection_detection},
                  .frames = known->video.total_frames});
  return {};
}

Result<InputAnalysis> reuse_or_analyze_capture(const engines::EnginePaths& engines,
                                               const std::optional<InputAnalysis>& earlier,
                                               const Path& path, process::RunContext& run) {
  const std::string identity = TRY(compute_input_identity(source_of(path)));
  if (earlier && earlier->projection_detection &&
      earlier->projection_detection->source_identity == identity)
    return *earlier;
  return analyze_capture_files(engines, path, run);
}

Result<CaptureAnalysis> analyze_capture(const engines::EnginePaths& engines,
                                        const CaptureInput& capture, Quality quality,
                                        const std::optional<presets::GenerationPolicy>& policy,
                                        process::RunContext& run) {
  const bool is_video = std::holds_alternative<VideoFile>(capture.source.value);
  TRY(check_names(capture.source));
  if (!is_video) TRY(check_pictures(capture.source));
  Content content = TRY(find_content(engines, capture.source, run));
  TRY(is_video ? check_video(content) : check_panoramas(content));

  CaptureAnalysis analysis{
      .id = capture.id,
      .identity = content.analysis.projection_detection->source_identity,
      .video = content.analysis.video,
      .image_sequence = content.analysis.image_sequence,
      .dimensions = std::move(content.dimensions),
      .projection_detection = *std::move(content.analysis.projection_detection),
      .warnings = std::move(content.warnings)};
  if (const auto* folder = std::get_if<ImageFolder>(&capture.source.value)) {
    analysis.legacy_identity = TRY(media::compute_input_source_identity(folder->path));
    analysis.beside = media::captures_beside_pictures(folder->path);
    if (const auto others = media::pictures_of_other_formats(folder->path); !others.empty())
      analysis.warnings.push_back(media::other_formats_warning(others));
  }
  if (!analysis.video) return analysis;
  engines::VideoInfo video = *analysis.video;
  video.total_frames = content.frames;
  if (!policy) {
    analysis.plan = media::plan_video_frames(video, quality, media::FrameChoice::kCandidates);
    return analysis;
  }
  analysis.plan = TRY(
      media::validate_frame_sampling_options(*policy, capture.frame_removal_fps, video, quality));
  analysis.frame_sampling_range = media::frame_sampling_range(*policy, video, quality);
  return analysis;
}

std::vector<std::string> capture_warnings(const std::vector<CaptureInput>& captures,
                                          const std::vector<CaptureAnalysis>& analyses) {
  std::set<Path> chosen;
  for (const CaptureInput& capture : captures)
    for (const Path& path : given_paths(capture.source)) chosen.insert(path);
  std::vector<std::string> warnings;
  for (const CaptureAnalysis& analysis : analyses) {
    std::ranges::copy(analysis.warnings, std::back_inserter(warnings));
    std::vector<Path> unused = analysis.beside;
    std::erase_if(unused, [&](const Path& capture) { return chosen.contains(capture); });
    if (!unused.empty()) warnings.push_back(media::unused_captures_warning(unused));
  }
  return warnings;
}

}  // namespace torvane::pipeline
