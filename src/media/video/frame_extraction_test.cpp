#include "media/video/frame_extraction.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/failure_name.h"
#include "base/text.h"
#include "engines/ffprobe.h"
#include "json/json.h"
#include "media/capture_preview.h"
#include "media/pictures/picture_codec.h"
#include "media/pictures/picture_fixtures.h"
#include "media/source_images.h"
#include "media/video/ffmpeg_arguments.h"
#include "media/video/ffmpeg_filters.h"
#include "media/video/frame_map.h"
#include "media/video/frame_statistics.h"
#include "media/video/frame_times.h"
#include "media/video/video_frames.h"
#include "media/video/video_preparation.h"
#include "media/video/video_projection.h"
#include "platform/temporary_folder.h"
#include "process/engine_process.h"

namespace torvane::media {
namespace {

using testing::HasSubstr;
using testing::StartsWith;

std::vector<PlannedFrame> plan_of(const std::vector<uint64_t>& indices) {
  std::vector<PlannedFrame> plan;
  for (uint64_t index : indices) plan.push_back({index, 0});
  return plan;
}

TEST(FfmpegFilters, AskForEachFrameOnce) {
  EXPECT_EQ(build_select_expression(plan_of({9, 3, 7})),
            "if(eq(n\\,7)\\,1\\,if(lt(n\\,7)\\,eq(n\\,3)\\,eq(n\\,9)))");
  EXPECT_EQ(build_selection_script("0", {.size = PictureSize{1600, 900}}),
            "select='0',scale=1600:900:flags=lanczos");
}

TEST(FrameStatistics, LinesAreReadStrictly) {
  const platform::TemporaryFolder folder;
  const Path file = folder.path() / "stats";
  const auto parse = [&](std::string_view text) -> std::string {
    EXPECT_TRUE(platform::remove_file(file));
    EXPECT_TRUE(platform::write_new_file(file, text));
    const auto records = parse_frame_statistics(file, 2);
    return records ? *json::compact_text(*records) : records.error().detail();
  };
  EXPECT_EQ(
      parse("0 12 1200 1/25\r\n\n1\t13\t9223372036854775807\t1/25"),
      R"([{"outputSequence":0,"sourceFrameIndex":12,"inputPts":1200,"inputTimeBase":"1/25"},)"
      R"({"outputSequence":1,"sourceFrameIndex":13,"inputPts":null,"inputTimeBase":"1/25"}])");
  const std::pair<std::string, std::string> refused[] = {
      {"1\t5\t0\t1/25", "frame statistics output sequence is not contiguous at line 1"},
      {"\n0 5 0", "frame statistics line 2 has 3 fields instead of 4"},
      {"0 -1 0 1/25", "frame statistics line 1 does not identify a source frame"},
      {"0 1 x 1/25", "frame statistics line 1 has an invalid input PTS"},
      {"0 1 0 25", "frame statistics line 1 has an invalid input time base"},
      {"0 1 0 1/0", "frame statistics line 1 has a zero time-base denominator"},
      {std::string(300, ' '), "frame statistics line 1 exceeds the size limit"},
      {"0 1 0 1/1\n1 2 0 1/1\n2 3 0 1/1\n3 4 0 1/1\n", "frame statistics contain more records"},
  };
  for (const auto& [text, problem] : refused) EXPECT_THAT(parse(text), StartsWith(problem));
  EXPECT_EQ(
      progress_value("drop_frames=1\nframe=5\n drop_frames= 3 \ndrop_frames=x\n", "drop_frames"),
      3u);
}

TEST(FrameMap, OnlyAnExactExtractionIsValid) {
  const auto frames = [](const std::vector<uint64_t>& indices) {
    std::vector<FrameStatisticsRecord> records;
    for (uint64_t index : indices) records.push_back({records.size(), index, 0, "1/25"});
    return records;
  };
  const ExtractionOutcome good{
      .planned = plan_of({3, 7, 9}), .frames = frames({3, 7, 9}), .image_count = 3};
  EXPECT_TRUE(evaluate_frame_mapping(good).mapping_valid);
  ExtractionOutcome bad = good;
  bad.frames = frames({3, 8});
  bad.image_count = 2;
  EXPECT_EQ(frame_mapping_summary(bad, evaluate_frame_mapping(bad)),
            "FFmpeg exact frame mapping: planned=3, unique=3, emitted=2, images=2, masks=0, "
            "drop_frames=unknown, sequence_valid=true, emitted_unique=true, "
            "alpha_mapping_valid=true, missing=7,9, unexpected=8");
  ExtractionOutcome mixed_up = good;
  std::swap(mixed_up.frames[0].output_sequence, mixed_up.frames[1].output_sequence);
  EXPECT_FALSE(evaluate_frame_mapping(mixed_up).mapping_valid);
  ExtractionOutcome masks = good;
  masks.alpha = true;
  EXPECT_FALSE(evaluate_frame_mapping(masks).mapping_valid) << "no masks";
  masks.masks = masks.frames;
  masks.mask_count = 3;
  EXPECT_TRUE(evaluate_frame_mapping(masks).mapping_valid);
  EXPECT_EQ(format_index_ranges({1, 2, 3, 7}), "1-3,7");
  std::vector<uint64_t> many;
  for (uint64_t i = 0; i < 70; ++i) many.push_back(2 * i);
  EXPECT_THAT(format_index_ranges(many), testing::EndsWith(",126,...(+6 ranges)"));
}

TEST(FfmpegArguments, AreInTheirOrder) {
  const ExtractionFiles files{"/a%b", "/m", "/s", "/f.stats", "/m.stats"};
  EXPECT_EQ(join(build_exact_extraction_args("/v.mp4", files, {.track = "2"}), " "),
            "-hide_banner -nostdin -nostats -y -reinit_filter 0 "
            "-format_whitelist mov,matroska,avi,mpegts,mpeg,asf,flv,ogg,mxf -i /v.mp4 -map 0:2 "
            "-/filter:v /s "
            "-fps_mode passthrough "
            "-stats_enc_pre /f.stats -stats_enc_pre_fmt {n}\t{ni}\t{ptsi}\t{tbi} -q:v 2 "
            "-start_number 1 /a%%b/frame_%06d.jpg -progress pipe:1");
  EXPECT_EQ(join(build_ffmpeg_extract_args("/v.mp4", files, 0.5, {}), " "),
            "-hide_banner -nostdin -nostats -y -reinit_filter 0 "
            "-format_whitelist mov,matroska,avi,mpegts,mpeg,asf,flv,ogg,mxf -i /v.mp4 -map 0:v:0 "
            "-vf fps=0.50000000,"
            "scale='min(1920,iw)':'min(1920,ih)':force_original_aspect_ratio=decrease -q:v 2 "
            "-start_number 1 /a%%b/frame_%06d.jpg -progress pipe:1");
  EXPECT_EQ(build_ffmpeg_extract_args("/v.mp4", files, 2, {.alpha = true}).size(), 32u);
}

// Real videos, made and read by the installed engines.
class VideoFrames : public testing::Test {
 protected:
  // A video whose pictures carry their own number: ten columns, white for a bit that is set.
  Path make_video(const std::string& name, std::vector<std::string> options,
                  std::string filter = "") {
    const Path video = folder / name;
    std::vector<std::string> arguments = {
        "-v",
        "error",
        "-f",
        "lavfi",
        "-i",
        "nullsrc=s=160x48:r=25:d=4,format=gray,"
        "geq=lum='if(mod(floor(N/pow(2\\,floor(X/16)))\\,2)\\,235\\,16)'" +
            filter};
    arguments.insert(arguments.end(), options.begin(), options.end());
    arguments.push_back(video.native());
    ffmpeg(arguments);
    return video;
  }

  void ffmpeg(const std::vector<std::string>& arguments) {
    const auto output =
        process::run_engine_process({.executable = engines.ffmpeg, .arguments = arguments}, run);
    ASSERT_TRUE(output && output->success())
        << (output ? output->standard_error : output.error().text());
  }

  // 160 × 48 pixels.
  std::string read_grey(const Path& picture, const std::string& filter = "") {
    const Path pixels = folder / "pixels.gray";
    ffmpeg({"-v", "error", "-y", "-i", picture.native(), "-vf", filter + "scale=160:48", "-pix_fmt",
            "gray", "-f", "rawvideo", pixels.native()});
    return *platform::read_file(pixels);
  }

  uint64_t number_on(const Path& picture, const std::string& filter = "") {
    const std::string bytes = read_grey(picture, filter);
    uint64_t number = 0;
    for (int bit = 0; bit < 10; ++bit)
      if (static_cast<uint8_t>(bytes.at(160 * 24 + 16 * bit + 8)) > 128) number |= 1u << bit;
    return number;
  }

  FrameExtraction extraction(const Path& video) {
    return {.video = video,
            .target = {.frames = work / "frames",
                       .colmap_images = work / "colmap_frames",
                       .masks = work / "masks"},
            .log_path = work / "logs/ffmpeg.log"};
  }

  platform::TemporaryFolder temporary;
  const Path folder = temporary.path() / "50% \"Ga'rten\" 花园";
  const Path work = folder / "work";
  const engines::EnginePaths engines = engines::resolve_engine_dir();
  process::RunContext run;

  void SetUp() override { ASSERT_TRUE(platform::create_folders(folder)); }
};

TEST_F(VideoFrames, AreTheFramesTheySayTheyAre) {
  const std::vector<std::vector<std::string>> forms = {
      {"-c:v", "libx264", "-bf", "3", "-pix_fmt", "yuv420p"},
      {"-c:v", "libx264", "-pix_fmt", "yuv420p", "-fps_mode", "vfr"}};
  const std::vector<std::string> filters = {"", ",select='not(eq(mod(n\\,7)\\,3))'"};
  for (size_t i = 0; i < forms.size(); ++i) {
    ASSERT_TRUE(platform::remove_tree(work));
    const Path video = make_video("v " + std::to_string(i) + ".mp4", forms[i], filters[i]);
    const auto info = engines::probe_video_info(engines, video, run);
    ASSERT_TRUE(info) << info.error().text();
    std::vector<uint64_t> wanted = {0, 1, 17, info->total_frames - 1};
    uint64_t reported = 0;
    run.progress = [&](const process::StepProgress& step) { reported = step.current; };
    const auto extracted = extract_frames(engines, extraction(video), plan_of(wanted), run);
    ASSERT_TRUE(extracted) << extracted.error().text();
    EXPECT_EQ(extracted->count, wanted.size());
    EXPECT_EQ(reported, wanted.size());
    for (uint64_t frame : wanted) {
      const Path picture = work / "frames" / fmt::format("frame_{:010}.jpg", frame);
      ASSERT_TRUE(platform::is_file(picture));
      EXPECT_TRUE(platform::file_status(picture)->same_file(
          *platform::file_status(work / "colmap_frames" / picture.filename())));
      // The second video lacks every seventh picture of the numbered ones.
      const uint64_t number = i == 1 ? frame + (frame + 3) / 6 : frame;
      EXPECT_EQ(number_on(picture), number) << i;
    }
    EXPECT_THAT(*platform::read_file(work / "frame-extraction-map.json"),
                HasSubstr("\"mappingValid\": true"));
    EXPECT_EQ(platform::list_folder(work)->size(), 4u) << "nothing else is left";
  }
}

TEST_F(VideoFrames, StandUprightWhereThePhoneDid) {
  const Path video = make_video("upright.mp4", {"-c:v", "libx264", "-pix_fmt", "yuv420p"});
  fixtures::turn_video(video);
  const auto extracted = extract_frames(engines, extraction(video), plan_of({7}), run);
  ASSERT_TRUE(extracted) << extracted.error().text();
  EXPECT_EQ(extracted->size, (PictureSize{48, 160}));
  EXPECT_EQ(number_on(work / "frames/frame_0000000007.jpg", "transpose=cclock,"), 7u);
}

TEST_F(VideoFrames, AreCountedOnWhereTheVideoChangesItsSize) {
  const std::vector<std::string> form = {"-c:v", "libx264", "-pix_fmt", "yuv420p"};
  const Path small = make_video("small.ts", form);
  const Path large = make_video("large.ts", form, ",scale=320:96");
  const Path video = folder / "both.ts";
  ASSERT_TRUE(
      platform::write_new_file(video, *platform::read_file(small) + *platform::read_file(large)));
  FrameExtraction request = extraction(video);
  request.size = {160, 48};
  const auto extracted = extract_frames(engines, request, plan_of({7, 130}), run);
  ASSERT_TRUE(extracted) << extracted.error().text();
  EXPECT_EQ(extracted->size, (PictureSize{160, 48}));
  EXPECT_EQ(number_on(work / "frames/frame_0000000007.jpg"), 7u);
  EXPECT_EQ(number_on(work / "frames/frame_0000000130.jpg"), 30u);
}

// Everything that looks at a video means the same track.
TEST_F(VideoFrames, ComeFromTheTrackThatPlayersShow) {
  const std::vector<std::string> form = {"-c:v", "libx264", "-pix_fmt", "yuv420p"};
  const Path first = make_video("first.mp4", form);
  const Path larger = make_video("larger.mp4", form, ",scale=640:192,reverse,trim=end_frame=90");
  const Path video = folder / "both.mp4";
  for (const bool marked : {false, true}) {
    ffmpeg({"-v", "error", "-y", "-i", first.native(), "-i", larger.native(), "-map", "0", "-map",
            "1", "-c", "copy", "-disposition:0", marked ? "0" : "default", "-disposition:1",
            marked ? "default" : "0", video.native()});
    const auto probe = engines::probe_media(engines, video, run);
    ASSERT_TRUE(probe) << probe.error().text();
    EXPECT_EQ(probe->info.width, marked ? 640u : 160u);
    EXPECT_EQ(*engines::count_video_frames(engines, video, run), marked ? 90u : 100u);
    EXPECT_EQ(read_frame_times(engines, video, run)->size(), marked ? 90u : 100u);
    ASSERT_TRUE(platform::remove_tree(work));
    ASSERT_TRUE(extract_frames(engines, extraction(video), plan_of({7}), run));
    EXPECT_EQ(number_on(work / "frames/frame_0000000007.jpg"), marked ? 92u : 7u);
  }
}

TEST_F(VideoFrames, TransparentVideosGetMasks) {
  const Path video =
      make_video("v.mov", {"-c:v", "png"},
                 ",format=rgba,geq=r='r(X,Y)':g='g(X,Y)':b='b(X,Y)':a='if(lt(X,80),255,60)'");
  const auto info = engines::probe_video_info(engines, video, run);
  ASSERT_TRUE(info) << info.error().text();
  EXPECT_TRUE(info->has_alpha);
  FrameExtraction request = extraction(video);
  request.alpha = true;
  request.size = PictureSize{80, 24};
  const auto extracted = extract_frames(engines, request, plan_of({5, 42}), run);
  ASSERT_TRUE(extracted) << extracted.error().text();
  EXPECT_EQ(extracted->size, (PictureSize{80, 24}));
  EXPECT_TRUE(platform::is_file(work / "masks/frame_0000000042.png.png"));

  ASSERT_TRUE(platform::remove_tree(work));
  const auto at_rate = extract_frames_at_rate(engines, request, {.sampling_fps = 2}, run);
  ASSERT_TRUE(at_rate) << at_rate.error().text();
  EXPECT_EQ(at_rate->count, 8u);
}

// The same grey, filmed in ordinary light and in both forms of HDR.
TEST_F(VideoFrames, OfHdrVideosAreAsBrightAsOthers) {
  const std::string grey =
      ",format=yuv420p,lutyuv=y=136:u=128:v=128,"
      "setparams=range=tv:color_primaries=bt709:color_trc=bt709:colorspace=bt709";
  const auto hdr = [&](const std::string& transfer) {
    return grey + ",zscale=t=linear:npl=203,format=gbrpf32le,zscale=p=bt2020:m=bt2020nc:r=tv:t=" +
           transfer + ":npl=203,format=yuv420p10le";
  };
  const struct {
    const char* name;
    std::string filter;
    bool alpha;
  } cases[] = {
      {"sdr.mp4", grey, false},
      {"hlg.mp4", hdr("arib-std-b67"), false},
      // Not every program that cuts videos keeps all that is said of their colours.
      {"pq.mp4", hdr("smpte2084") + ",setparams=color_primaries=unknown:colorspace=unknown", true}};
  for (const auto& c : cases) {
    ASSERT_TRUE(platform::remove_tree(work));
    FrameExtraction request = extraction(make_video(c.name, {"-c:v", "libx264"}, c.filter));
    request.alpha = c.alpha;
    const auto extracted = extract_frames(engines, request, plan_of({7}), run);
    ASSERT_TRUE(extracted) << extracted.error().text();
    const Path picture =
        work / "frames" / (c.alpha ? "frame_0000000007.png" : "frame_0000000007.jpg");
    EXPECT_NEAR(static_cast<uint8_t>(read_grey(picture).at(0)), 140, 4) << c.name;
  }
}

// What a reader of pictures sees of a green wall, however the video tells of it.
TEST_F(VideoFrames, HaveTheColoursOfTheVideo) {
  const std::string hd_matrix = "scale=out_color_matrix=bt709:out_range=tv:flags=accurate_rnd,";
  const struct {
    std::string name, size, codec, filter;
  } cases[] = {
      {"hd.mp4", "1280x720", "libx264", hd_matrix + "format=yuv420p,setparams=colorspace=bt709"},
      // Players go by the size.
      {"says nothing.mp4", "1280x720", "libx264",
       hd_matrix + "format=yuv420p,setparams=colorspace=unknown"},
      {"says it is rgb.mp4", "1280x720", "libx264",
       hd_matrix + "format=yuv420p,setparams=colorspace=gbr"},
      {"transparent.mov", "1280x720", "prores_ks",
       hd_matrix + "format=yuva444p10le,setparams=colorspace=unknown"},
      {"sd.mp4", "720x576", "libx264",
       "scale=out_color_matrix=bt601:out_range=tv,format=yuv420p,setparams=colorspace=unknown"},
      {"full range.mp4", "1280x720", "libx264",
       "scale=out_color_matrix=bt709:out_range=pc,format=yuv420p,setparams=colorspace=bt709:"
       "range=pc"},
      {"rgb.mov", "320x240", "png", "format=rgb24"},
      {"wide.mp4", "1280x720", "libx264",
       "zscale=pin=bt709:tin=bt709:p=smpte432:t=bt709:m=bt709:r=tv,format=yuv420p,"
       "setparams=color_primaries=smpte432"}};
  for (const auto& c : cases) {
    const Path video = folder / c.name;
    ffmpeg({"-v", "error", "-f", "lavfi", "-i", "color=0x20C040:r=25:d=0.4:s=" + c.size, "-vf",
            "format=gbrp," + c.filter, "-c:v", c.codec, "-qp", "4", video.native()});
    const auto colour_of = [](std::string_view bytes) {
      const auto picture = decode_rgba_picture(bytes);
      EXPECT_TRUE(picture);
      if (!picture) return std::vector<int>(3);
      const auto middle = picture->samples.begin() + picture->samples.size() / 8 * 4;
      return std::vector<int>(middle, middle + 3);
    };
    const auto is_green = testing::Pointwise(testing::FloatNear(4), {32.F, 192.F, 64.F});
    const auto extracted_colour = [&](bool as_earlier) {
      EXPECT_TRUE(platform::remove_tree(work));
      FrameExtraction request = extraction(video);
      request.alpha = c.codec == "prores_ks";
      request.size = {640, 360};
      request.earlier_colours = as_earlier;
      const auto extracted = extract_frames(engines, request, plan_of({5}), run);
      EXPECT_TRUE(extracted) << extracted.error().text();
      const char* name = request.alpha ? "frame_0000000005.png" : "frame_0000000005.jpg";
      return colour_of(platform::read_file(work / "frames" / name).value_or(""));
    };
    EXPECT_THAT(extracted_colour(false), is_green) << c.name;
    const auto probe = engines::probe_media(engines, video, run);
    const auto preview = preview_of_video(engines, video, *probe, {});
    EXPECT_THAT(colour_of({reinterpret_cast<const char*>(preview.data()), preview.size()}),
                is_green)
        << c.name;
    // Models that were begun with other colours keep them.
    if (&c == cases) {
      EXPECT_GT(extracted_colour(true)[1], 205);
    }
  }
}

// A bar moves on by 8 pixels from the even lines to the odd ones.
TEST_F(VideoFrames, OfInterlacedVideosShowOneMoment) {
  const Path video = make_video("tape.mov",
                                {"-c:v", "libx264", "-flags", "+ilme+ildct", "-x264opts", "tff=1",
                                 "-fps_mode", "passthrough"},
                                ",geq=lum='if(lt(mod(X-8*N+1600\\,160)\\,40)\\,235\\,16)',"
                                "interlace=scan=tff:lowpass=0,format=yuv420p,setsar=2");
  const auto info = engines::probe_video_info(engines, video, run);
  ASSERT_TRUE(info) << info.error().text();
  EXPECT_EQ(display_size(*info), (PictureSize{320, 48})) << "pixels are square";
  const auto extracted = extract_frames(engines, extraction(video), plan_of({0, 3, 49}), run);
  ASSERT_TRUE(extracted) << extracted.error().text();
  for (const int frame : {0, 3, 49}) {
    const std::string grey = read_grey(work / "frames" / fmt::format("frame_{:010}.jpg", frame));
    const auto at = [&](int x, int line = 24) {
      return static_cast<uint8_t>(grey[160 * line + (16 * frame + x) % 160]);
    };
    EXPECT_GT(at(20), 128) << frame;
    EXPECT_LT(at(80), 128) << frame;
    for (int x = 0; x < 160; ++x) EXPECT_NEAR(at(x), at(x, 25), 60) << frame << " " << x;
  }
}

TEST_F(VideoFrames, AFailureLeavesNothingThatLooksWhole) {
  const Path video = make_video("v.mp4", {"-c:v", "libx264", "-pix_fmt", "yuv420p"});
  const auto missing = extract_frames(engines, extraction(video), plan_of({1, 500}), run);
  ASSERT_FALSE(missing);
  EXPECT_THAT(missing.error().detail(),
              StartsWith("FFmpeg exact frame mapping: planned=2, unique=2, emitted=1"));
  EXPECT_FALSE(platform::path_exists(work / "frames"));
  EXPECT_THAT(*platform::read_file(work / "frame-extraction-map.json"),
              testing::AllOf(HasSubstr("\"mappingValid\": false"), HasSubstr("500")));

  ASSERT_TRUE(platform::write_new_file(folder / "text.mp4", "no video"));
  EXPECT_THAT(
      extract_frames(engines, extraction(folder / "text.mp4"), plan_of({1}), run).error().detail(),
      StartsWith("FFmpeg failed to extract the Quality v2 frame list, exit code Some("));
  engines::EnginePaths without_memory = engines;
  without_memory.ffmpeg = folder / "killed";
  ASSERT_TRUE(platform::write_new_file(without_memory.ffmpeg, "#!/bin/sh\nkill -9 $$\n"));
  std::filesystem::permissions(without_memory.ffmpeg, std::filesystem::perms::owner_all);
  EXPECT_TRUE(is_named(extract_frames(without_memory, extraction(video), plan_of({1}), run).error(),
                       FailureName::kKilledEngine));

  const std::pair<std::vector<PlannedFrame>, std::string> refused[] = {
      {{}, "did not select any"}, {plan_of({1, 2, 1}), "duplicate"}, {{{1, NAN}}, "non-finite"}};
  for (const auto& [plan, problem] : refused)
    EXPECT_THAT(extract_frames(engines, extraction(video), plan, run).error().detail(),
                HasSubstr(problem));

  process::RunContext cancelled;
  cancelled.progress = [&](const auto&) { cancelled.cancel.cancel(); };
  EXPECT_TRUE(extract_frames(engines, extraction(video), plan_of({1, 2, 3}), cancelled)
                  .error()
                  .is_cancelled());
  EXPECT_FALSE(platform::path_exists(work / "frames"));

  ASSERT_TRUE(extract_frames(engines, extraction(video), plan_of({1}), run));
  EXPECT_THAT(extract_frames(engines, extraction(video), plan_of({2}), run).error().detail(),
              HasSubstr("中已有图像"));
}

// What was cut off is still in the file, and in the number of frames that it states.
TEST_F(VideoFrames, OfATrimmedVideoAreThoseThatAreLeft) {
  const Path whole = make_video("whole.mp4", {"-c:v", "libx264", "-pix_fmt", "yuv420p"});
  const Path video = folder / "trimmed.mp4";
  ffmpeg({"-v", "error", "-ss", "2", "-i", whole.native(), "-c", "copy", video.native()});
  EXPECT_EQ(engines::probe_video_info(engines, video, run)->total_frames, 100u);

  VideoPreparation preparation{
      .video = video, .target = extraction(video).target, .size = {160, 48}};
  for (const bool reads_times : {false, true}) {
    if (reads_times) preparation.policy = presets::GenerationPolicy{};
    std::vector<float> progress;
    run.progress = [&](const process::StepProgress& step) {
      if (step.unit == "frames") progress.push_back(step.fraction.value_or(-1));
    };
    const auto prepared = prepare_video_frames(engines, preparation, run);
    ASSERT_TRUE(prepared) << prepared.error().text();
    EXPECT_EQ(prepared->frame_count, 50u);
    EXPECT_TRUE(std::ranges::is_sorted(progress));
    ASSERT_FALSE(progress.empty());
    EXPECT_GE(progress.front(), 0);
    EXPECT_FLOAT_EQ(progress.back(), 1);
    EXPECT_EQ(number_on(work / "frames/frame_0000000000.jpg"), 50u);
    EXPECT_EQ(number_on(work / "frames/frame_0000000049.jpg"), 99u);
    ASSERT_TRUE(platform::remove_tree(work));
  }
}

TEST_F(VideoFrames, WithoutATimeAtTheEndAreLeftOut) {
  const Path video = make_video("v.avi", {"-c:v", "mpeg4", "-bf", "2"});
  EXPECT_EQ(read_frame_times(engines, video, run)->size(), 99u);
  const auto prepared = prepare_video_frames(engines,
                                             {.video = video,
                                              .target = extraction(video).target,
                                              .size = {160, 48},
                                              .policy = presets::GenerationPolicy{}},
                                             run);
  ASSERT_TRUE(prepared) << prepared.error().text();
  EXPECT_EQ(prepared->plan.bridge_source_frames, 99u);
  EXPECT_EQ(prepared->frame_count, 60u);
}

// The film says that its frames lie in another file beside it.
std::string with_frames_of(const std::string& other, std::string film) {
  using fixtures::big_endian;
  std::string name = other;
  name.resize(63);
  const std::string place = "alis" + std::string(54, '\0') + big_endian(other.size(), 1) + name +
                            std::string(16, '\0') + big_endian(1, 2) + big_endian(1, 2) +
                            std::string(16, '\0') + big_endian(2, 2) + big_endian(64, 2) + "/" +
                            name + big_endian(0xffff, 2) + big_endian(0, 2);
  const size_t own_place = film.find("url ", film.find("dref")) - 4;
  film.replace(own_place, 12, big_endian(place.size() + 4, 4) + place);
  for (const char* box : {"dref", "dinf", "minf", "mdia", "trak", "moov"}) {
    uint64_t size = place.size() + 4 - 12;
    const size_t at = film.rfind(box, own_place) - 4;
    for (int i = 0; i < 4; ++i)
      size += uint64_t{static_cast<uint8_t>(film[at + i])} << (24 - 8 * i);
    film.replace(at, 4, big_endian(size, 4));
  }
  return film;
}

TEST_F(VideoFrames, AreNotTakenFromOtherFiles) {
  const Path other = make_video("other.mov", {"-c:v", "libx264", "-pix_fmt", "yuv420p"});
  ffmpeg({"-v", "error", "-i", other, "-c", "copy", folder / "other.ts"});
  const std::string bytes = *platform::read_file(other);
  struct Trick {
    std::string name, file;
    std::vector<std::string> lets_it;  // what ffmpeg would have to be told
  };
  const Trick tricks[] = {
      {"dash.mp4",
       R"(<MPD xmlns="urn:mpeg:dash:schema:mpd:2011" type="static" mediaPresentationDuration="PT4S"
          profiles="urn:mpeg:dash:profile:isoff-on-demand:2011"><Period>
          <AdaptationSet mimeType="video/mp4"><Representation id="1" bandwidth="1">
          <BaseURL>other.mov</BaseURL><SegmentBase/></Representation></AdaptationSet></Period></MPD>)"},
      {"playlist.mp4",
       "#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXTINF:4,\nother.ts\n#EXT-X-ENDLIST\n",
       {"-f", "hls"}},
      {"list.mp4", "ffconcat version 1.0\nfile other.mov\n"},
      {"reference.mov", with_frames_of("other.mov", bytes), {"-enable_drefs", "1"}}};
  for (const Trick& trick : tricks) {
    const Path video = folder / trick.name;
    ASSERT_TRUE(platform::write_new_file(video, trick.file));
    auto arguments = trick.lets_it;
    arguments.insert(arguments.end(), {"-v", "error", "-i", video, "-f", "null", "-"});
    ffmpeg(arguments);  // It would work.

    const auto extracted = extract_frames(engines, extraction(video), plan_of({7}), run);
    EXPECT_FALSE(extracted) << trick.name;
    const auto times = read_frame_times(engines, video, run);
    EXPECT_TRUE(!times || times->empty()) << trick.name;
    EXPECT_TRUE(preview_of_video(engines, video, {}, {}).empty()) << trick.name;
    if (trick.name == "reference.mov") continue;  // What it says of itself is its own.
    EXPECT_FALSE(engines::probe_video_info(engines, video, run)) << trick.name;
    EXPECT_FALSE(engines::count_video_frames(engines, video, run)) << trick.name;
  }
}

// The file still tells of the frames that were lost.
TEST_F(VideoFrames, OfADamagedVideoAreThoseThatCanBeRead) {
  const Path whole =
      make_video("whole.mp4", {"-c:v", "libx264", "-g", "25", "-bf", "0", "-pix_fmt", "yuv420p"});
  std::string bytes = *platform::read_file(whole);
  std::fill_n(bytes.begin() + bytes.size() / 2, bytes.size() / 8, '\0');
  const Path video = folder / "damaged.mp4";
  ASSERT_TRUE(platform::write_new_file(video, bytes));
  const uint64_t stated = *engines::count_video_frames(engines, video, run);
  const uint64_t readable = read_frame_times(engines, video, run)->size();
  ASSERT_LT(readable, stated);

  FrameExtraction request = extraction(video);
  const auto plan = plan_uniform_frames(stated, stated, stated, 25);
  EXPECT_FALSE(extract_frames(engines, request, plan, run));
  request.may_end_early = true;
  const auto extracted = extract_frames(engines, request, plan, run);
  ASSERT_TRUE(extracted) << extracted.error().text();
  EXPECT_EQ(extracted->count, readable);
  EXPECT_EQ(number_on(work / fmt::format("frames/frame_{:010}.jpg", readable - 1)), stated - 1);

  ASSERT_TRUE(platform::remove_tree(work));
  const auto prepared = prepare_video_frames(
      engines, {.video = video, .target = request.target, .size = {160, 48}}, run);
  ASSERT_TRUE(prepared) << prepared.error().text();
  EXPECT_EQ(prepared->frame_count, platform::list_folder(work / "frames")->size());
  EXPECT_EQ(prepared->plan.selected_frames.size(), prepared->frame_count);
  EXPECT_LT(prepared->plan.selected_frames.back().source_frame_index, readable);
}

TEST_F(VideoFrames, PreparationReadsExactTimesForNewPolicies) {
  const Path video = make_video("v.mkv", {"-c:v", "libx264", "-pix_fmt", "yuv420p"});
  std::vector<std::string> messages;
  run.progress = [&](const process::StepProgress& step) {
    if (!step.message.empty()) messages.push_back(step.message);
  };
  const FrameExtraction paths = extraction(video);
  VideoPreparation preparation{.video = video,
                               .target = paths.target,
                               .logs = work / "logs",
                               .quality = Quality::kFast,
                               .automatic_optimization = false,
                               .size = {160, 48},
                               .policy = presets::GenerationPolicy{}};
  ASSERT_TRUE(platform::create_folders(work));
  const auto prepared = prepare_video_frames(engines, preparation, run);
  ASSERT_TRUE(prepared) << prepared.error().text();
  EXPECT_EQ(prepared->frame_count, 60u);
  EXPECT_EQ(prepared->plan.bridge_source_frames, 100u);
  EXPECT_TRUE(prepared->metrics.configured_target_fps) << "the policy sets no rate of its own";
  EXPECT_EQ(messages.back(), "已提取 60 帧");
  EXPECT_EQ(number_on(work / "frames/frame_0000000098.jpg"), 98u) << "the frame of that time";
  const auto times =
      json::read<std::vector<FrameTime>>(*platform::read_file(work / "panorama-frame-times.json"));
  ASSERT_TRUE(times);
  EXPECT_EQ(times->size(), 100u);
  EXPECT_DOUBLE_EQ(times->at(50).timestamp_seconds, 2.0);
}

TEST_F(VideoFrames, StandBesideThoseOfOtherSources) {
  const Path video = make_video("v.mov", {"-c:v", "qtrle", "-pix_fmt", "argb"},
                                ",format=argb,colorchannelmixer=aa=0.3");
  WorkingImages shared = extraction(video).target;
  for (const std::string_view prefix : {"b1_s0000_", "b1_s0001_"}) {
    const auto source = begin_source_images(work / "inputs" / prefix);
    const auto prepared = prepare_video_frames(engines,
                                               {.video = video,
                                                .target = *source,
                                                .quality = Quality::kFast,
                                                .size = {160, 48},
                                                .policy = presets::GenerationPolicy{}},
                                               run);
    ASSERT_TRUE(prepared) << prepared.error().text();
    shared.prefix = prefix;
    const auto names = share_source_images(*source, shared);
    ASSERT_TRUE(names) << names.error().text();
    const auto& frames = prepared->plan.selected_frames;
    ASSERT_EQ(names->size(), frames.size());
    for (size_t i = 0; i < frames.size(); ++i)
      EXPECT_EQ(names->at(i),
                fmt::format("{}frame_{:010}.png", prefix, frames[i].source_frame_index));
    EXPECT_EQ(check_working_images(shared, frames.size(), true)->mask_count, frames.size());
    EXPECT_TRUE(platform::is_file(work / "inputs" / prefix / "panorama-frame-times.json"));
  }
  EXPECT_EQ(platform::list_folder(work / "frames")->size(), 120u);
}

TEST(FrameTimes, MustBeUsable) {
  const auto line = [](std::string_view text) {
    const auto time = parse_frame_time(text);
    return time ? fmt::format("{} {}", time->pts, time->timestamp_seconds) : "none";
  };
  EXPECT_EQ(line("best_effort_timestamp=1001|best_effort_timestamp_time=0.033367"),
            "1001 0.033367");
  EXPECT_EQ(line("best_effort_timestamp=N/A|best_effort_timestamp_time=N/A"), "0 nan");
  EXPECT_EQ(line("best_effort_timestamp=-3"), "-3 nan");
  EXPECT_EQ(line("key_frame=1"), "none");

  const auto apply = [](FramePlan plan, const std::vector<double>& seconds) {
    std::vector<FrameTime> times;
    for (double second : seconds) times.push_back({times.size(), 0, second});
    const auto kept = apply_frame_times(plan, std::move(times));
    return kept ? fmt::format("{} kept, {} to {}", kept->size(), plan.estimated_frames,
                              plan.rescue_max_frames)
                : kept.error().detail();
  };
  const std::string unusable = "视频帧时间戳不可用、非单调或超出 100 万帧限制";
  EXPECT_EQ(apply({}, {}), unusable);
  EXPECT_EQ(apply({}, {0, 1, 0.9}), unusable);
  EXPECT_EQ(apply({}, {0, NAN}), unusable);
  EXPECT_EQ(apply({.selected_frames = {{2, 0}}}, {0, 0}), "视频帧数量与抽帧计划不一致");
  EXPECT_EQ(apply({.estimated_frames = 2}, {0, 1, 2, 3}), "2 kept, 2 to 0");
  EXPECT_EQ(apply({.estimated_frames = 10, .bridge_source_frames = 99}, std::vector<double>(12, 1)),
            "12 kept, 10 to 12");
}

TEST(FrameTimes, AreKeptForFramesThatAreAddedLater) {
  const platform::TemporaryFolder folder;
  const Path file = folder.path() / kFrameTimesFile;
  const auto read = [&](std::string_view text, uint64_t count,
                        const std::vector<uint64_t>& frames) {
    EXPECT_TRUE(platform::remove_file(file));
    EXPECT_TRUE(platform::write_new_file(file, text));
    const auto found = read_kept_frame_times(file, count, frames);
    if (!found) return found.error().detail();
    std::string result;
    for (const PlannedFrame& frame : *found)
      result += fmt::format("{}:{} ", frame.source_frame_index, frame.timestamp_seconds);
    return result;
  };
  const std::string unusable = "视频帧时间戳不可用、非单调或超出 100 万帧限制";
  constexpr std::string_view times = "[[0,0,0.0],[1,9,0.5],[2,9,0.5],[3,18,1.0]]";
  EXPECT_EQ(read(times, 4, {3, 1, 3}), "3:1 1:0.5 3:1 ");
  EXPECT_EQ(read(times, 5, {1}), "Panorama bridge source time index is inconsistent");
  EXPECT_EQ(read(times, 4, {4}), "Panorama bridge frame index is out of range");
  EXPECT_EQ(read("[]", 0, {}), unusable);
  EXPECT_EQ(read("[[0,0,0.0],[2,9,0.5]]", 2, {}), unusable);
  EXPECT_EQ(read("[[0,0,0.5],[1,9,0.4]]", 2, {}), unusable);
}

TEST(VideoProjection, FollowsTheMetadata) {
  const auto detect = [](std::string_view stream, uint32_t width, uint32_t height, int32_t rotation,
                         bool mp4) {
    const auto d = detect_projection(*json::read<json::Value>(stream),
                                     {.width = width, .height = height, .rotation = rotation}, mp4);
    return fmt::format("{}{}{}{} {}", d.unsupported, d.confirmed_erp, d.supported_erp,
                       d.requires_choice, d.reason.substr(0, 11));
  };
  const std::string sphere =
      R"({"side_data_list":[{"side_data_type":"Spherical Mapping","projection":"equirectangular")";
  EXPECT_EQ(detect("{}", 3840, 1920, 0, true), "falsefalsetruetrue 2:1 is only");
  EXPECT_EQ(detect("{}", 1920, 1080, 0, true), "falsefalsefalsefalse Full panora");
  EXPECT_EQ(detect("{}", 3840, 1920, 90, true), "truefalsefalsetrue Unsupported");
  EXPECT_EQ(detect(sphere + "}]}", 3840, 1920, 0, true), "falsetruetruefalse Full ERP me");
  EXPECT_EQ(detect(sphere + "}]}", 3840, 1920, 0, false), "truefalsefalsefalse A full pano");
  EXPECT_EQ(detect("{}", 3840, 1920, 0, false), "falsefalsefalsefalse A full pano");
  EXPECT_EQ(detect("{}", 3840, 1920, 90, false), "falsefalsefalsefalse 2:1 is only");
  EXPECT_EQ(detect(sphere + R"(,"bound_top":10}]})", 3840, 1920, 0, true),
            "truefalsefalsetrue Unsupported");
  EXPECT_EQ(detect(R"({"side_data_list":[{"side_data_type":"Stereo 3D","type":"2D"}]})", 1920, 1080,
                   0, true),
            "falsefalsefalsefalse Full panora");
  EXPECT_EQ(detect(R"({"tags":{"x":"left_right"}})", 1920, 1080, 0, true),
            "truefalsefalsefalse Unsupported");
}

}  // namespace
}  // namespace torvane::media
