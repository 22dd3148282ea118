#include "pipeline/inputs/capture_analysis.h"

#include "base/service_error.h"
#include "base/sha256.h"
#include "engines/scripted_engines.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/inputs/input_identity.h"

namespace torvane::pipeline {
namespace {

class CaptureAnalysisTest : public engines::ScriptedEngines {
 protected:
  Path add(const Path& name, std::string_view bytes = "x") {
    EXPECT_TRUE(platform::create_folders((folder / name).parent_path()));
    EXPECT_TRUE(platform::remove_file(folder / name));
    EXPECT_TRUE(platform::write_new_file(folder / name, bytes));
    return folder / name;
  }
  // ffprobe sees a panorama's shape in every video, after it has done `first`.
  void ffprobe(std::string_view first = "") {
    script(engines.ffprobe, fmt::format(R"({}
echo '{{"streams":[{{"width":128,"height":64,"avg_frame_rate":"25/1"}}],"format":{{"duration":"4"}}}}')",
                                        first));
  }
  process::RunContext run;
};

TEST_F(CaptureAnalysisTest, IsMadeOnceForFilesThatStayTheSame) {
  ffprobe();
  const Path clip = add("clip.MP4"), other = add("other.mov");
  const auto first = analyze_capture_files(engines, clip, run);
  ASSERT_TRUE(first) << first.error().text();
  EXPECT_EQ(first->video->total_frames, 100u);
  EXPECT_TRUE(first->projection_detection->requires_choice);
  EXPECT_FALSE(analyze_capture_files(engines, other, run)->projection_detection->requires_choice)
      << "no MP4";
  EXPECT_EQ(calls("ffprobe"), 2u);
  EXPECT_TRUE(analyze_capture_files(engines, clip, run));
  EXPECT_TRUE(reuse_or_analyze_capture(engines, *first, clip, run));
  EXPECT_EQ(calls("ffprobe"), 0u);

  // 63 others and this one are as many as are remembered.
  for (int i = 0; i < 64; ++i)
    EXPECT_TRUE(analyze_capture_files(engines, add(fmt::format("{}.mp4", i)), run));
  EXPECT_EQ(calls("ffprobe"), 64u);
  EXPECT_TRUE(reuse_or_analyze_capture(engines, *first, clip, run));
  EXPECT_EQ(calls("ffprobe"), 0u) << "the caller has it";
  add("clip.MP4", "another");
  const auto second = reuse_or_analyze_capture(engines, *first, clip, run);
  EXPECT_EQ(calls("ffprobe"), 1u);
  EXPECT_NE(second->projection_detection->source_identity,
            first->projection_detection->source_identity);
}

TEST_F(CaptureAnalysisTest, TakesBackWhatItHasToldOfAVideo) {
  ffprobe();
  const Path clip = add("clip.mp4"), later = add("later.mp4", "another");
  const auto told = *analyze_capture_files(engines, clip, run);
  VideoAnalysis known{*told.video, *told.projection_detection};
  known.projection_detection->source_identity = *compute_input_identity({VideoFile{later}});
  known.video.total_frames = 7;
  EXPECT_EQ(calls("ffprobe"), 1u);
  // As a program does that was started since.
  EXPECT_TRUE(recall_video(known, later));
  const CaptureInput capture{.id = "a", .source = {VideoFile{later}}};
  EXPECT_EQ(analyze_capture(engines, capture, Quality::kFast, {}, run)->video->total_frames, 7u);
  EXPECT_EQ(calls("ffprobe"), 0u);

  add("later.mp4", "has changed since");
  EXPECT_TRUE(recall_video(known, later));
  EXPECT_EQ(analyze_capture(engines, capture, Quality::kFast, {}, run)->video->total_frames, 100u);
  known.projection_detection.reset();  // says of no file that it is the same
  EXPECT_TRUE(recall_video(known, later));
}

TEST_F(CaptureAnalysisTest, KeepsWhatWasSaidOfAVideoThatCannotBeRead) {
  script(engines.ffprobe, "echo moov atom not found >&2; exit 1");
  const Path clip = add("clip.mp4");
  const Error error = analyze_capture_files(engines, clip, run).error();
  const Path log = folder / "data/Merivon/logs/ffprobe-probe-latest.log";
  EXPECT_THAT(error.context(), testing::HasSubstr("Diagnostic log: " + log.native()));
  EXPECT_THAT(platform::read_file(log).value_or(""),
              testing::AllOf(testing::HasSubstr("\ninput: " + clip.native() + "\n"),
                             testing::HasSubstr("moov atom not found")));
}

TEST_F(CaptureAnalysisTest, NoticesFilesThatChangeMeanwhile) {
  const Path clip = add("clip.mp4");
  ffprobe("echo more >> " + clip.native());
  EXPECT_EQ(ServiceError(analyze_capture_files(engines, clip, run).error()).code, "INPUT_CHANGED");
  ffprobe();
  EXPECT_TRUE(analyze_capture_files(engines, clip, run));
  EXPECT_TRUE(analyze_capture_files(engines, folder / "missing", run).error().is_not_found());
}

TEST_F(CaptureAnalysisTest, ShowsWhatACaptureLooksLike) {
  ffprobe();
  const Path clip = add("clip.mp4");
  add("photos/1.jpg", media::fixtures::jpeg({40, 30}));
  add("photos/2.jpg", media::fixtures::jpeg({40, 30}));
  script(engines.ffmpeg, "for file; do :; done; printf '\\377\\330picture' > $file");
  for (const Path& capture : {clip, folder / "photos"}) {
    const auto found = analyze_capture_files(engines, capture, run);
    ASSERT_TRUE(found) << found.error().text();
    EXPECT_EQ(found->projection_detection->preview_jpeg.size(), 9u);
  }
  script(engines.ffmpeg, "exit 1");
  const auto other = analyze_capture_files(engines, add("other.mp4"), run);
  ASSERT_TRUE(other) << "a capture can be used without one";
  EXPECT_TRUE(other->projection_detection->preview_jpeg.empty());
}

TEST_F(CaptureAnalysisTest, KnowsFoldersOfPhotos) {
  add("photos/1.jpg", media::fixtures::jpeg({40, 30}));
  add("photos/2.jpg", media::fixtures::jpeg({50, 30}));
  const auto photos = analyze_capture_files(engines, folder / "photos", run);
  ASSERT_TRUE(photos) << photos.error().text();
  EXPECT_EQ(photos->input_type, ProjectInputType::kImages);
  EXPECT_EQ(photos->image_sequence->width, 50u);
  EXPECT_EQ(photos->projection_detection->source_identity.size(), 64u);
}

// Others may have kept it.
TEST_F(CaptureAnalysisTest, FoldersHaveTheirOlderIdentityToo) {
  std::string bytes = platform::real_path(folder)->native() + "/photos";
  const auto add_number = [&](auto number) {
    bytes.append(reinterpret_cast<const char*>(&number), sizeof number);
  };
  for (const std::string name : {"2.jpg", "10.jpg"}) {
    const Path photo = add("photos/" + name, media::fixtures::jpeg({40, 30}));
    const platform::FileStatus status = platform::file_status(photo).value();
    add_number(uint64_t{name.size()});
    bytes += name;
    add_number(uint64_t{status.size});
    add_number(static_cast<unsigned __int128>(status.modified.time_since_epoch().count()));
  }
  add("photos/notes.txt");
  const auto photos = analyze_capture(
      engines, {.id = "a", .source = {ImageFolder{folder / "photos"}}}, Quality::kFast, {}, run);
  ASSERT_TRUE(photos) << photos.error().text();
  EXPECT_EQ(photos->legacy_identity, sha256_text(bytes));
  EXPECT_NE(photos->legacy_identity, photos->identity);
}

TEST_F(CaptureAnalysisTest, CountsThePicturesOfABigCapture) {
  const std::string whole = media::fixtures::jpeg({40, 30});
  for (int i = 0; i < 40; ++i) add(fmt::format("photos/{}.jpg", i), whole);
  add("photos/7.jpg", std::string_view(whole).substr(0, whole.size() - 8));
  std::vector<std::pair<uint64_t, uint64_t>> counts;
  run.progress = [&](const process::StepProgress& step) {
    counts.emplace_back(step.current, step.total);
  };
  const auto photos = analyze_capture_files(engines, folder / "photos", run);
  ASSERT_TRUE(photos) << photos.error().text();
  EXPECT_EQ(photos->image_sequence->image_count, 39u) << "one was not copied to its end";
  EXPECT_THAT(counts, testing::Contains(std::pair(20, 39)));
  EXPECT_EQ(counts.back(), std::pair(uint64_t{39}, uint64_t{39}));
}

TEST_F(CaptureAnalysisTest, CountsTheFramesOfAVideoThatWasNotCopiedToItsEnd) {
  script(engines.ffprobe, R"(case "$*" in *packet=flags*) yes K__ | head -n 60; exit;; esac
echo '{"streams":[{"width":128,"height":72,"avg_frame_rate":"25/1"}],"format":{"duration":"4"}}')");
  const std::string whole("\0\0\0\010free\0\0\0\020mdatpictures", 24);
  const auto look_at = [&](std::string_view bytes) {
    return *analyze_capture(engines, {.id = "a", .source = {VideoFile{add("a.mp4", bytes)}}},
                            Quality::kFast, presets::GenerationPolicy(), run);
  };
  EXPECT_EQ(look_at(whole).plan->bridge_source_frames, 100u);
  EXPECT_THAT(look_at(whole).warnings, testing::IsEmpty());
  const CaptureAnalysis half = look_at(std::string_view(whole).substr(0, 20));
  EXPECT_EQ(half.plan->bridge_source_frames, 60u);
  EXPECT_THAT(half.warnings, testing::ElementsAre(testing::StartsWith("视频不完整")));
}

TEST_F(CaptureAnalysisTest, TellsWhatLiesBesideItsPictures) {
  const std::string photo = media::fixtures::jpeg({40, 30});
  for (const char* name : {"trip/1.jpg", "trip/2.jpg", "trip/day 2/1.jpg", "trip/day 2/2.jpg"})
    add(name, photo);
  add("trip/walk.mp4");
  for (const char* name : {"trip/10.HEIC", "trip/3.webp", "trip/1.CR2", "trip/._4.heic"}) add(name);
  const CaptureInput trip{.id = "a", .source = {ImageFolder{folder / "trip"}}};
  const std::vector found{*analyze_capture(engines, trip, Quality::kFast, {}, run)};
  const Path day_2 = folder / "trip/day 2", walk = folder / "trip/walk.mp4";
  EXPECT_EQ(found[0].beside, (std::vector{day_2, walk}));
  const CaptureInput second{.id = "b", .source = {ImageFolder{day_2}}};
  const auto warnings = capture_warnings({trip, second}, found);
  ASSERT_EQ(warnings.size(), 2u);
  EXPECT_THAT(warnings[0], testing::HasSubstr("（2 张）：3.webp 10.HEIC"));
  EXPECT_THAT(warnings[1], testing::HasSubstr(walk.native()));
  EXPECT_THAT(warnings[1], testing::Not(testing::HasSubstr(day_2.native()))) << "it was chosen";
}

TEST_F(CaptureAnalysisTest, RefusesPicturesThatCantBeOneCapture) {
  const auto panorama = [&](const char* name, media::PictureSize size) {
    const std::string xmp =
        media::fixtures::xmp(media::fixtures::full_panorama(size.width, size.height));
    return add(name, media::fixtures::jpeg(size, media::fixtures::xmp_segment(xmp)));
  };
  const Path photo = add("1.jpg", media::fixtures::jpeg({40, 30}));
  const Path large = add("2.JPG", media::fixtures::jpeg({30, 40}));
  const Path sphere = panorama("3.jpg", {128, 64}), other = panorama("4.jpg", {256, 128});
  const auto problem = [&](std::vector<Path> pictures) {
    const auto found = analyze_capture(
        engines, {.id = "a", .source = {ImageFiles{std::move(pictures)}}}, Quality::kFast, {}, run);
    return found ? "" : found.error().detail();
  };
  EXPECT_EQ(problem({photo, large}), "");
  EXPECT_EQ(problem({photo}), "每个图片集至少需要2张图片。");
  EXPECT_EQ(problem({photo, add("notes.txt")}), "每个图片集至少需要2张图片。");
  EXPECT_EQ(problem({photo, sphere}),
            "同一图片集请使用相同的图片类型，普通图片与全景图片请分开添加。");
  EXPECT_TRUE(problem({sphere, other}).starts_with("不支持此图片集的全景格式。"));

  const auto found = analyze_capture(engines, {.id = "b", .source = {ImageFiles{{photo, large}}}},
                                     Quality::kFast, {}, run);
  EXPECT_EQ(found->id, "b");
  EXPECT_EQ(found->dimensions, (std::vector<std::array<uint32_t, 2>>{{30, 40}, {40, 30}}));
}

}  // namespace
}  // namespace torvane::pipeline
