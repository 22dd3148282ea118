#include "engines/ffprobe.h"

#include <cmath>

#include "base/failure_name.h"
#include "base/numbers.h"
#include "base/text.h"
#include "engines/engine_failure_signals.h"
#include "engines/engine_step.h"
#include "engines/video_formats.h"
#include "json/json.h"
#include "platform/files.h"
#include "process/engine_process.h"

namespace torvane::engines {
namespace {

using namespace std::chrono_literals;

// Only the beginning and the end of a file are read, but it may lie on a slow network.
constexpr auto kTimeLimit = 120s;
// The shell's status for a program that could not be run, here for want of a library.
constexpr int32_t kNotRunnable = 127;

struct ProbeTags {
  std::optional<std::string> rotate;
  static const json::Type& json();
};
JSON_RECORD(ProbeTags, nullable("rotate", &ProbeTags::rotate));

struct ProbeSideData {
  std::optional<int32_t> rotation;
  static const json::Type& json();
};
JSON_RECORD(ProbeSideData, nullable("rotation", &ProbeSideData::rotation));

struct ProbeDisposition {
  uint32_t is_default = 0;
  static const json::Type& json();
};
JSON_RECORD(ProbeDisposition, defaulted("default", &ProbeDisposition::is_default));

struct ProbeStream {
  std::optional<uint32_t> width, height;
  std::optional<std::string> codec_name, pix_fmt, avg_frame_rate, r_frame_rate, nb_frames;
  std::optional<ProbeTags> tags;
  std::vector<ProbeSideData> side_data_list;
  uint32_t index = 0;
  std::optional<std::string> sample_aspect_ratio;
  ProbeDisposition disposition;
  static const json::Type& json();
};
JSON_RECORD(ProbeStream, nullable("width", &ProbeStream::width),
            nullable("height", &ProbeStream::height),
            nullable("codec_name", &ProbeStream::codec_name),
            nullable("pix_fmt", &ProbeStream::pix_fmt),
            nullable("avg_frame_rate", &ProbeStream::avg_frame_rate),
            nullable("r_frame_rate", &ProbeStream::r_frame_rate),
            nullable("nb_frames", &ProbeStream::nb_frames), nullable("tags", &ProbeStream::tags),
            defaulted("side_data_list", &ProbeStream::side_data_list),
            defaulted("index", &ProbeStream::index),
            nullable("sample_aspect_ratio", &ProbeStream::sample_aspect_ratio),
            defaulted("disposition", &ProbeStream::disposition));

struct ProbeFormat {
  std::optional<std::string> duration;
  static const json::Type& json();
};
JSON_RECORD(ProbeFormat, nullable("duration", &ProbeFormat::duration));

struct ProbeDocument {
  std::optional<ProbeFormat> format;
  std::vector<ProbeStream> streams;
  static const json::Type& json();
};
JSON_RECORD(ProbeDocument, nullable("format", &ProbeDocument::format),
            defaulted("streams", &ProbeDocument::streams));

std::unexpected<Error> invalid(std::string text) {
  return fail(Error::of(Error::Kind::kInvalidVideo, std::move(text)));
}

std::unexpected<Error> unreadable(std::string text) {
  return fail(named(FailureName::kUnreadableVideo, invalid(std::move(text)).error()));
}

// "30000/1001", "64:45"
std::optional<double> fraction(const std::optional<std::string>& text, char separator = '/') {
  if (!text) return std::nullopt;
  const size_t slash = text->find(separator);
  if (slash == std::string::npos) return std::nullopt;
  const std::string_view all = *text;
  const auto numerator = parse_number<double>(all.substr(0, slash));
  const auto denominator = parse_number<double>(all.substr(slash + 1));
  if (!numerator || !denominator || *denominator == 0) return std::nullopt;
  return *numerator / *denominator;
}

// Camcorders store pixels that are wider or narrower than high. What is nearly square was only
// rounded, and what is far from it is no picture's shape.
uint32_t width_of_square_pixels(const ProbeStream& stream) {
  constexpr double kRounded = 0.01, kMost = 4;
  const double ratio = fraction(stream.sample_aspect_ratio, ':').value_or(1);
  const bool meant = std::abs(ratio - 1) > kRounded && ratio >= 1 / kMost && ratio <= kMost;
  return meant ? static_cast<uint32_t>(std::lround(*stream.width * ratio)) : *stream.width;
}

// Players show the track that is marked, else the first.
const ProbeStream& shown_track(const std::vector<ProbeStream>& tracks) {
  const auto marked = std::ranges::find_if(
      tracks, [](const ProbeStream& track) { return track.disposition.is_default != 0; });
  return marked == tracks.end() ? tracks.front() : *marked;
}

uint64_t frame_count(const ProbeStream& stream, double duration, double fps) {
  if (stream.nb_frames) {
    const auto count = parse_number<uint64_t>(*stream.nb_frames);
    if (count && *count != 0) return *count;
  }
  return static_cast<uint64_t>(std::min(std::round(duration * fps), 0x1p63));
}

int32_t resolve_video_rotation(const ProbeStream& stream) {
  for (const ProbeSideData& data : stream.side_data_list)
    if (data.rotation) return *data.rotation;
  if (!stream.tags || !stream.tags->rotate) return 0;
  return parse_number<int32_t>(*stream.tags->rotate).value_or(0);
}

bool has_alpha(std::string_view pixel_format) {
  constexpr std::string_view kBeginnings[] = {"yuva", "gbrap", "rgba", "bgra", "yaf"};
  constexpr std::string_view kNames[] = {"ya8",  "pal8",   "argb",   "abgr",     "ayuv",    "uyva",
                                         "vuya", "ya16be", "ya16le", "ayuv64be", "ayuv64le"};
  const std::string name = lower_ascii(pixel_format);
  return std::ranges::any_of(kBeginnings, [&](auto start) { return name.starts_with(start); }) ||
         std::ranges::find(kNames, name) != std::end(kNames);
}

Result<VideoInfo> read_facts(const ProbeStream& stream, const std::optional<ProbeFormat>& format) {
  const auto duration =
      format && format->duration ? parse_number<double>(*format->duration) : std::nullopt;
  if (!duration || !std::isfinite(*duration) || *duration <= 0)
    return unreadable("无法读取视频时长");
  if (*duration < kShortestVideo)
    return invalid(fmt::format("视频太短，至少需要 {} 秒", kShortestVideo));
  if (stream.width.value_or(0) == 0) return invalid("视频宽度无效");
  if (stream.height.value_or(0) == 0) return invalid("视频高度无效");

  auto fps = fraction(stream.avg_frame_rate);
  if (!fps) fps = fraction(stream.r_frame_rate);
  if (!fps || !std::isfinite(*fps) || *fps <= 0 || *fps > 1000) return invalid("视频 FPS 无效");
  const uint64_t total_frames = frame_count(stream, *duration, *fps);
  if (total_frames == 0) return invalid("无法估算视频画面数量");

  const std::string pixel_format = stream.pix_fmt.value_or("");
  return VideoInfo{.duration = *duration,
                   .width = width_of_square_pixels(stream),
                   .height = *stream.height,
                   .fps = *fps,
                   .total_frames = total_frames,
                   .codec = stream.codec_name.value_or("unknown"),
                   .rotation = resolve_video_rotation(stream),
                   .pixel_format = pixel_format,
                   .has_alpha = has_alpha(pixel_format)};
}

Result<VideoProbe> read_probe(std::string_view text) {
  const ProbeDocument document = TRY(json::read<ProbeDocument>(text));
  if (document.streams.empty())
    return fail(named(FailureName::kSoundOnly, invalid("文件中没有视频轨道").error()));
  const ProbeStream& shown = shown_track(document.streams);
  VideoProbe probe{.info = TRY(read_facts(shown, document.format)), .track = shown.index};
  const auto all = TRY(json::read<json::Value>(text));
  const auto position = &shown - document.streams.data();
  if (const json::Value* said = all.at(fmt::format("/streams/{}", position))) probe.said = *said;
  return probe;
}

Error failed_run(const process::EngineProcessOutput& output, const Path& ffprobe,
                 const Path& video) {
  const std::string tail = process_output_tail(output);
  if (output.termination.exit_code == kNotRunnable)
    return Error::engine_start(shown(ffprobe), "缺少运行所需的共享库（退出码 127）\n" + tail)
        .about(ffprobe);
  return video_failure(output, video,
                       fmt::format("FFprobe 视频分析失败，退出码 {}，引擎 {}\n{}",
                                   output.termination.exit_code_text(), shown(ffprobe), tail));
}

Result<VideoProbe> check_ffprobe_output(const process::EngineProcessOutput& output,
                                        const Path& ffprobe, const Path& video) {
  if (!output.success()) return fail(failed_run(output, ffprobe, video));
  auto probe = read_probe(output.standard_output);
  if (probe || probe.error().kind() != Error::Kind::kUnparsableOutput) return probe;
  return fail(named(FailureName::kUnreadableVideo, probe.error())
                  .with_context(fmt::format(
                      "ffprobe_output=invalid_json\nstdout_bytes={}\nstdout_complete=true\n{}",
                      output.standard_output.size(), output.termination.text())));
}

}  // namespace

Result<VideoInfo> validate_video_info(std::string_view report) {
  return TRY(read_probe(report)).info;
}

Result<VideoProbe> probe_media(const EnginePaths& engines, const Path& video,
                               process::RunContext& run, const std::optional<Path>& log_path) {
  const auto status = platform::file_status(video);
  if (!status) return fail(with_cause(status.error(), Error::unsupported_path(video)));
  if (!status->is_regular()) return fail(Error::unsupported_path(video));
  // Absolute, so that no name can be taken for an option and the working folder doesn't matter.
  const Path input = TRY(platform::absolute_path(video));
  const auto output = TRY(process::run_engine_process(
      {.executable = engines.ffprobe,
       .arguments = {"-v", "error", "-format_whitelist", kVideoFormats, "-select_streams", "V",
                     "-show_streams", "-show_format", "-of", "json", input.native()},
       .working_directory = input.parent_path(),
       .time_limit = kTimeLimit,
       .log_path = log_path,
       .output_tail_limit = kKeptOutput,
       .structured_stdout_limit = 8'388'608},
      run));
  return check_ffprobe_output(output, engines.ffprobe, video);
}

Result<VideoInfo> probe_video_info(const EnginePaths& engines, const Path& video,
                                   process::RunContext& run, const std::optional<Path>& log_path) {
  return TRY(probe_media(engines, video, run, log_path)).info;
}

Result<uint64_t> count_video_frames(const EnginePaths& engines, const Path& video,
                                    process::RunContext& run) {
  const Path input = TRY(platform::absolute_path(video));
  const uint32_t track = TRY(probe_media(engines, video, run)).track;
  uint64_t count = 0;
  // The flags of one frame: K for a key frame, D for one that is decoded only for the others' sake.
  const auto observe = [&](const process::ProcessEvent& event) {
    const auto* line = std::get_if<process::OutputLine>(&event);
    if (!line || line->stream != platform::Stream::kOutput || line->line.empty()) return;
    if (line->line.find('D') == std::string::npos) ++count;
  };
  const auto output = TRY(process::run_engine_process(
      {.executable = engines.ffprobe,
       .arguments = {"-v", "error", "-format_whitelist", kVideoFormats, "-select_streams",
                     std::to_string(track), "-show_entries", "packet=flags", "-of", "csv=p=0",
                     input.native()},
       .output_tail_limit = kKeptOutput,
       .observer = observe},
      run));
  if (!output.success()) return fail(failed_run(output, engines.ffprobe, video));
  return count;
}

}  // namespace torvane::engines
