// What becomes of the user's files between two runs of a project.
#include <fstream>

#include "pipeline/stages/scripted_captures.h"

namespace torvane::pipeline {
namespace {

using testing::HasSubstr;

class TakenCaptures : public ScriptedCaptures {
 protected:
  TakenCaptures() { answers(Names(20)); }  // COLMAP has nothing to do

  enum class Stop { kWhileItIsRead, kAtFirstPicture, kAfterPictures };
  // "" when the run got as far as it is stopped by the user.
  std::string generate_until(const project::ProjectPaths& paths, Stop moment) {
    process::RunContext user;
    warnings.clear();
    read.clear();
    user.progress = [&](const process::StepProgress& step) {
      if (step.warning) warnings.push_back(step.message);
      if (step.stage == PipelineStage::kCreated && step.fraction) read.push_back(step.message);
      if (moment == Stop::kWhileItIsRead && !read.empty()) user.cancel.cancel();
      const bool first_picture = step.source && !step.source->empty();
      if (step.stage == PipelineStage::kExtractingFeatures ||
          (moment == Stop::kAtFirstPicture && first_picture))
        user.cancel.cancel();
    };
    const auto result = dispatch_generation_run({.paths = paths, .engines = mixed}, user);
    if (result) return "finished";
    const Error& error = result.error();
    return error.is_cancelled() ? "" : fmt::format("{}: {}", shown(error.file()), error.text());
  }
  std::string go_on(const project::ProjectPaths& paths) {
    return generate_until(paths, Stop::kAfterPictures);
  }

  // As a file manager does it: other files with the dates of today.
  void copy_back(const Path& capture) const {
    std::filesystem::remove_all(capture);
    std::filesystem::copy(kept(capture), capture, std::filesystem::copy_options::recursive);
  }
  Path kept(const Path& capture) const { return folder / "kept" / capture.filename(); }

  Names warnings, read;  // of the last run: what it warned of, and what it told of its reading
  engines::EnginePaths mixed = [this] {
    engines::EnginePaths some = engines;
    some.ffmpeg = projects.engines.ffmpeg;
    some.ffprobe = projects.engines.ffprobe;
    return some;
  }();
};

TEST_F(TakenCaptures, AreKnownByWhatTheyHold) {
  using namespace media::fixtures;
  const Path sample = projects.engines.root.parent_path() / "sample/small";
  for (const char* name : {"0.jpg", "1.jpg", "2.jpg"})
    write_file(folder / "square" / name, jpeg({128, 64}, xmp_segment(xmp(full_panorama(128, 64)))));
  std::filesystem::copy(sample / "walk.mp4", folder / "walk.mp4");
  std::filesystem::copy(sample / "panorama/panorama.mp4", folder / "round.mp4");
  const struct {
    const char* what;
    Path capture;          // that is moved, replaced and copied back
    std::vector<Path> in;  // what the user chose
    std::string one;       // of its files
  } kCaptures[] = {
      {"a folder", folder / "garden", {folder / "garden"}, "1.jpg"},
      {"photos", folder / "house", {folder / "house/0.jpg", folder / "house/1.jpg"}, "1.jpg"},
      {"360° photos", folder / "square", {folder / "square"}, "1.jpg"},
      {"a video", folder / "walk.mp4", {folder / "walk.mp4"}, ""},
      {"a 360° video", folder / "round.mp4", {folder / "round.mp4"}, ""},
  };
  for (const auto& [what, capture, chosen, one] : kCaptures) {
    SCOPED_TRACE(what);
    std::filesystem::create_directories(kept(capture).parent_path());
    std::filesystem::copy(capture, kept(capture), std::filesystem::copy_options::recursive);
    const Path file = one.empty() ? capture : capture / one;
    const auto replace = [&] {
      std::filesystem::remove(file);
      std::ofstream(file) << "another one";
    };
    const auto paths = projects.make(chosen);
    ASSERT_EQ(generate_until(paths, Stop::kWhileItIsRead), "");
    copy_back(capture);
    ASSERT_EQ(generate_until(paths, Stop::kAtFirstPicture), "");

    // As long as it has to be read, all of it is needed; and once more when its pictures are lost.
    for (const bool had_pictures : {false, true}) {
      if (had_pictures) std::filesystem::remove_all(paths.work_dir);
      std::filesystem::remove_all(capture);
      EXPECT_THAT(go_on(paths), HasSubstr("No such file"));
      copy_back(capture);
      std::filesystem::remove(file);
      EXPECT_THAT(go_on(paths), testing::StartsWith(file.native() + ":"));
      replace();
      EXPECT_THAT(go_on(paths), HasSubstr("INPUT_CHANGED"));
      copy_back(capture);
      EXPECT_EQ(go_on(paths), "");
      EXPECT_TRUE(state(paths).inputs->prepared);
    }

    const uint64_t pictures = count_pictures(state(paths).inputs->sources);
    EXPECT_GT(pictures, 1u);
    const auto stays = [&] {
      EXPECT_EQ(go_on(paths), "");
      EXPECT_EQ(count_pictures(state(paths).inputs->sources), pictures);
    };
    copy_back(capture);
    stays();
    std::filesystem::remove(file);
    stays();
    EXPECT_THAT(warnings, testing::IsEmpty());
    replace();
    stays();
    EXPECT_THAT(warnings, testing::ElementsAre(HasSubstr("模型仍使用当时的画面")));
    std::filesystem::remove_all(capture);
    stays();
    EXPECT_THAT(warnings, testing::IsEmpty());
  }
}

TEST_F(TakenCaptures, AreAllKnownBeforeTheFirstIsRead) {
  const Path garden = folder / "garden", house = folder / "house";
  for (const Path& capture : {garden, house}) {
    std::filesystem::create_directories(kept(capture).parent_path());
    std::filesystem::copy(capture, kept(capture), std::filesystem::copy_options::recursive);
  }
  const auto paths = projects.make({garden, house});
  ASSERT_EQ(generate_until(paths, Stop::kWhileItIsRead), "");
  copy_back(house);
  EXPECT_EQ(go_on(paths), "");
  EXPECT_TRUE(state(paths).inputs->prepared);
}

// Working pictures are second names of photos: they get the new dates, too.
TEST_F(TakenCaptures, AreReadOnceForEachNewDate) {
  const auto paths = projects.make({folder / "garden"});
  ASSERT_EQ(go_on(paths), "");
  EXPECT_THAT(read, testing::Each("正在读取素材文件"));
  ASSERT_EQ(go_on(paths), "");
  EXPECT_THAT(read, testing::IsEmpty());
  for (const auto& photo : std::filesystem::directory_iterator(folder / "garden"))
    std::filesystem::last_write_time(photo, std::filesystem::file_time_type::clock::now());
  ASSERT_EQ(go_on(paths), "");
  EXPECT_THAT(
      read, testing::AllOf(testing::Not(testing::IsEmpty()), testing::Each("正在检查可复用结果")));
  ASSERT_EQ(go_on(paths), "");
  EXPECT_THAT(read, testing::IsEmpty());
}

}  // namespace
}  // namespace torvane::pipeline
