#include "phone_link/cutout.h"

#include <gmock/gmock.h>

#include "engines/engine_paths.h"
#include "media/pictures/png_codec.h"
#include "phone_link/capture_view.h"
#include "phone_link/test_phone.h"

namespace torvane::phone_link {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// An ONNX file is a protocol buffer.
std::string varint(uint64_t number) {
  std::string bytes;
  for (; number > 127; number >>= 7) bytes += static_cast<char>(number | 128);
  return bytes + static_cast<char>(number);
}
std::string number(int field, uint64_t value) { return varint(field << 3) + varint(value); }
std::string part(int field, const std::string& bytes) {
  return varint(field << 3 | 2) + varint(bytes.size()) + bytes;
}
std::string tensor(const std::string& name, std::vector<uint64_t> shape) {
  std::string dimensions;
  for (const uint64_t size : shape) dimensions += part(1, number(1, size));
  return part(1, name) + part(2, part(1, number(1, 1) + part(2, dimensions)));
}

// Takes what is red for the subject.
std::string red_finder(uint64_t size) {
  const auto list = [](const std::string& name, uint64_t value) {
    return part(5, part(1, name) + number(8, value) + number(20, 7));
  };
  const std::string slice = part(1, "input_image") + part(2, "red") + part(4, "Slice") +
                            list("axes", 1) + list("starts", 0) + list("ends", 1);
  const std::string sigmoid = part(1, "red") + part(2, "mask") + part(4, "Sigmoid");
  const std::string graph = part(1, slice) + part(1, sigmoid) + part(2, "red finder") +
                            part(11, tensor("input_image", {1, 3, size, size})) +
                            part(12, tensor("mask", {1, 1, size, size}));
  return number(1, 4) + part(7, graph) + part(8, part(1, "") + number(2, 9));
}

struct Cutout : testing::Test {
  Cutout() : session{.session_id = "1", .folder = folder.path()} {
    setup.library = engines::resolve_engine_dir().root / "onnxruntime/libonnxruntime.so.1";
    setup.models = folder.path() / "models";
    setup.lock = [this] { return lock; };
    setup.progress = [this](const CutoutProgress& progress) {
      phases.push_back(fmt::format("{} {}/{}", progress.phase, progress.done, progress.total));
    };
    const std::string network = red_finder(lock.input_size);
    lock.size = network.size();
    lock.sha256 = sha256_text(network);
    EXPECT_TRUE(platform::create_folders(setup.models));
    EXPECT_TRUE(platform::write_new_file(setup.models / lock.file_name, network));
  }

  // Its left half is red, the other one black.
  void take_photo(const std::string& name) {
    media::Picture photo{.size = {40, 30}, .channels = 3, .samples = std::vector<uint8_t>(3600)};
    for (size_t i = 0; i < 1200; ++i) photo.samples[3 * i] = i % 40 < 20 ? 255 : 0;
    ASSERT_TRUE(platform::write_new_file(folder.path() / name, media::encode_png(photo).value()));
    session.files.push_back({name, 1, ""});
  }

  const platform::TemporaryFolder folder;
  CaptureSession session;
  ModelLock lock{.file_name = "red.onnx",
                 .input_name = "input_image",
                 .output_name = "mask",
                 .input_size = 16};
  CutoutSetup setup;
  std::vector<std::string> phases;
  Cutouts cutouts;
};

// The first test, because a library stays loaded.
TEST_F(Cutout, SaysWhatIsMissing) {
  const auto failure = [&] { return cutouts.run_cutout_jobs(setup, session).error().detail(); };
  const Path library = std::exchange(setup.library, folder.path() / "missing.so");
  EXPECT_THAT(failure(), HasSubstr("没有安装 ONNX Runtime"));
  setup.library = library;
  EXPECT_EQ(failure(), "This capture has no JPG or PNG photos.");
  ++lock.size;
  EXPECT_THAT(failure(), HasSubstr("没有设置移除背景所需的模型"));
  EXPECT_THAT(phases, ElementsAre("failed 0/0", "failed 0/0", "failed 0/0"));
}

TEST_F(Cutout, GivesEachPhotoItsMask) {
  take_photo("a.jpg");
  take_photo("a.png");  // another photo
  take_photo("b.jpg");
  session.files.push_back({"a.mp4", 1, ""});
  const auto done = cutouts.run_cutout_jobs(setup, session);
  ASSERT_TRUE(done) << done.error().detail();
  EXPECT_THAT(phases, ElementsAre("photos 1/3", "photos 2/3", "photos 3/3", "done 1/1"));
  const std::string names[] = {"a.jpg.png", "a.png.png", "b.png"};
  EXPECT_THAT(*platform::list_folder(cutout_folder(session)),
              testing::UnorderedElementsAreArray(names));
  EXPECT_TRUE(build_capture_view(session).cutout_folder);
  const media::Picture cut = media::read_png(cutout_folder(session) / "a.jpg.png").value();
  ASSERT_EQ(cut.size, (media::PictureSize{40, 30}));
  const auto alpha = [&](size_t x) { return cut.samples[4 * (15 * 40 + x) + 3]; };
  EXPECT_NEAR(alpha(2), 231, 1);
  EXPECT_NEAR(alpha(37), 27, 1);

  const auto before = platform::file_status(cutout_folder(session) / "a.png.png").value();
  // As earlier versions named it.
  ASSERT_TRUE(platform::rename_replacing(cutout_folder(session) / "b.png",
                                         cutout_folder(session) / "b.jpg.png"));
  ASSERT_TRUE(cutouts.run_cutout_jobs(setup, session));
  EXPECT_TRUE(
      platform::file_status(cutout_folder(session) / "a.png.png")->is_untouched_since(before));
  EXPECT_EQ(platform::list_folder(cutout_folder(session))->size(), 3);
}

TEST_F(Cutout, NamesADamagedPhotoWhenTheOthersAreDone) {
  for (const char* name : {"a.png", "b.png", "c.png"}) take_photo(name);
  std::filesystem::resize_file(folder.path() / "a.png", 100);
  EXPECT_THAT(cutouts.run_cutout_jobs(setup, session).error().detail(),
              HasSubstr(shown(folder.path() / "a.png")));
  EXPECT_THAT(phases, ElementsAre("photos 1/3", "photos 2/3", "photos 3/3", "failed 0/0"));
  EXPECT_FALSE(build_capture_view(session).cutout_folder);
  ASSERT_TRUE(platform::remove_file(folder.path() / "a.png"));
  EXPECT_TRUE(cutouts.run_cutout_jobs(setup, session));
  EXPECT_TRUE(build_capture_view(session).cutout_folder);
}

TEST_F(Cutout, ReadsNoPhotoThatMemoryCannotHold) {
  take_photo("a.png");
  std::filesystem::resize_file(folder.path() / "a.png", media::kPictureMemoryLimit + 1);
  EXPECT_THAT(cutouts.run_cutout_jobs(setup, session).error().detail(),
              HasSubstr("file is larger than"));
}

TEST_F(Cutout, DownloadsTheNetworkAndChecksIt) {
  const std::string network = red_finder(16);
  const auto server = net::HttpServer::start({}, [&](const net::HttpRequest& request) {
                        return request.path == "/right"  ? net::HttpResponse{.body = network}
                               : request.path == "/long" ? net::HttpResponse{.body = network + "x"}
                                                         : net::HttpResponse{.status = 404};
                      }).value();
  const auto get = [&](std::vector<std::string> paths) {
    lock.urls.clear();
    for (const std::string& path : paths)
      lock.urls.push_back(fmt::format("http://127.0.0.1:{}{}", server->port(), path));
    return get_cutout_model(lock, folder.path() / "new", [](uint64_t) {}, {});
  };
  const std::string refused = get({"/long", "/gone"}).error().detail();
  EXPECT_THAT(refused, HasSubstr("Could not download the background model. "));
  EXPECT_THAT(refused, HasSubstr("/long: download is larger than expected; "));
  lock.sha256[0] ^= 1;
  EXPECT_THAT(get({"/right"}).error().detail(), HasSubstr("SHA-256 does not match"));
  lock.sha256[0] ^= 1;
  EXPECT_EQ(platform::read_file(get({"/gone", "/right"}).value()).value(), network);
}

TEST(DilateMask, GrowsOnBothAxes) {
  media::Picture mask{.size = {20, 12}, .channels = 1, .samples = std::vector<uint8_t>(240)};
  mask.samples[5 * 20 + 5] = 200;
  const media::Picture grown = dilate_mask(mask, 4);
  EXPECT_EQ(std::ranges::count(grown.samples, 200), 81);
  EXPECT_EQ(grown.samples[1 * 20 + 1], 200);
  EXPECT_EQ(grown.samples[9 * 20 + 9], 200);
}

}  // namespace
}  // namespace torvane::phone_link
