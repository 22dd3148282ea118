#include <gmock/gmock.h>

#include <thread>

#include "phone_link/capture_view.h"
#include "phone_link/test_phone.h"
#include "platform/test_disk.h"

namespace torvane::phone_link {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct Upload : testing::Test {
  Upload() { phone.pair(); }

  std::vector<std::string> files_of(const CaptureSession& session) const {
    return platform::list_folder(session.folder).value();
  }
  CaptureSession only_session() const { return machine.store->list_capture_sessions().at(0); }

  TestMachine machine;
  TestPhone phone{machine.store, "phone-1"};
};

TEST_F(Upload, GoesOnWhereTheConnectionBroke) {
  std::string video(5'000'000, '\0');
  for (size_t i = 0; i < video.size(); ++i) video[i] = static_cast<char>(i * i >> 7);
  const std::string capture = phone.announce({announced("a.MP4", video), announced("b.jpg", "b")});
  for (int cut = 0; cut < 4; ++cut) phone.upload(capture, 0, video, 1'234'567);
  EXPECT_EQ(phone.upload(capture, 0, video).text, R"({"received":5000000})");
  phone.upload(capture, 1, "b");

  EXPECT_EQ(phone.send("POST", capture + "/complete").status, 200);
  const CaptureSession session = only_session();
  EXPECT_EQ(platform::read_file(session.folder / "a.mp4").value(), video);
  EXPECT_THAT(files_of(session), ElementsAre(".torvane-session.json", "a.mp4", "b.jpg"));
  EXPECT_THAT(machine.captured, ElementsAre(testing::Field(&CaptureSession::title, "Teapot")));

  EXPECT_EQ(phone.send("POST", capture + "/complete").status, 200) << "the answer may get lost";
  EXPECT_EQ(phone.upload(capture, 0, video + "x").text, R"({"received":5000000})");
  EXPECT_EQ(machine.captured.size(), 1);
  EXPECT_THAT(files_of(session), testing::SizeIs(3));
}

TEST_F(Upload, WhatIsImportedSurvivesAPowerCut) {
  for (const bool has_links : {true, false}) {
    platform::TestDisk::has_links = has_links;
    const std::string capture = phone.announce({announced("a.jpg", "first")});
    phone.upload(capture, 0, "first");
    EXPECT_EQ(phone.send("POST", capture + "/complete").status, 200);
    EXPECT_THAT(platform::TestDisk::unsafe_files(machine.store->folders.captures),
                testing::IsEmpty());
  }
}

TEST_F(Upload, TakesOnlyTheNextPiece) {
  const std::string file = phone.announce({announced("a.jpg", "0123456789")}) + "/files/0";
  const auto put = [&](std::string body, std::string range) {
    return phone.send("PUT", file, {.body = std::move(body), .range = std::move(range)}).text;
  };
  EXPECT_EQ(put("0123", "bytes 0-3/10"), R"({"received":4})");
  const std::string mismatch =
      R"({"error":"offset_mismatch","message":"Send from the received offset.","received":4})";
  EXPECT_EQ(put("0123", "bytes 0-3/10"), mismatch);
  EXPECT_EQ(put("6789", "bytes 6-9/10"), mismatch);
  for (const char* range :
       {"", "bytes */10", "bytes 4-10/10", "bytes 5-4/10", "bytes 4-9/", "4-9/10"})
    EXPECT_THAT(put("456789", range), HasSubstr("Missing or bad Content-Range.")) << range;
  for (const char* range : {"bytes 4-9/11", "bytes 4-8/10"})
    EXPECT_THAT(put("456789", range), HasSubstr("Content-Range does not match the file."));
  EXPECT_EQ(put("456789", "bytes 4-9/10"), R"({"received":10})");
}

TEST_F(Upload, AsksAgainForWhatIsNotAsAnnounced) {
  const std::string capture =
      phone.announce({announced("a.jpg", "right"), announced("A.JPG", "right")});
  phone.upload(capture, 0, "right");
  phone.upload(capture, 1, "wrong");
  const auto answer = phone.send("POST", capture + "/complete");
  EXPECT_EQ(answer.status, 422);
  EXPECT_EQ(answer.text, R"({"badFiles":[1]})");
  EXPECT_EQ(phone.send("GET", capture + "/files/0").text, R"({"received":5})");
  EXPECT_EQ(phone.send("GET", capture + "/files/1").text, R"({"received":0})");
  phone.upload(capture, 1, "right");
  EXPECT_EQ(phone.send("POST", capture + "/complete").status, 200);
  EXPECT_THAT(files_of(only_session()), ElementsAre(".torvane-session.json", "A (2).jpg", "a.jpg"));
}

// As a crash leaves it: one file has its name already, and its part too.
TEST_F(Upload, AnInterruptedCompletionDoublesNothing) {
  const std::string capture =
      phone.announce({announced("a.jpg", "same"), announced("a.jpg", "same")});
  phone.upload(capture, 0, "same");
  phone.upload(capture, 1, "same");
  const Path folder = only_session().folder;
  ASSERT_TRUE(platform::write_new_file(folder / "a.jpg", "same"));
  ASSERT_TRUE(platform::write_new_file(folder / "a (2).jpg", "a stranger's"));
  EXPECT_EQ(phone.send("POST", capture + "/complete").status, 200);
  EXPECT_THAT(files_of(only_session()),
              ElementsAre(".torvane-session.json", "a (2).jpg", "a (3).jpg", "a.jpg"));
  EXPECT_EQ(only_session().files[1].name, "a (3).jpg");
}

// Or has moved to another machine with all captures.
TEST_F(Upload, GoesOnWhereTheUserHasRenamedTheFolder) {
  const std::string capture = phone.announce({announced("a.mp4", "0123456789")});
  phone.upload(capture, 0, "0123456789", 4);
  const Path renamed = machine.store->folders.captures / "My teapot";
  std::filesystem::rename(only_session().folder, renamed);
  EXPECT_EQ(phone.upload(capture, 0, "0123456789").text, R"({"received":10})");
  EXPECT_EQ(phone.send("POST", capture + "/complete").status, 200);
  EXPECT_THAT(build_capture_view(only_session()).input_paths, ElementsAre(renamed / "a.mp4"));
  EXPECT_THAT(*platform::list_folder(machine.store->folders.captures), ElementsAre("My teapot"));
}

// Its copy may be older, and come first.
TEST_F(Upload, ACaptureWhoseFolderWasCopiedIsListedOnce) {
  const std::string capture = phone.announce({announced("a.mp4", "0123456789")});
  const Path own = only_session().folder;
  for (const char* name : {"0 copy", "copy"})
    std::filesystem::copy(own, machine.store->folders.captures / name);
  phone.upload(capture, 0, "0123456789");
  EXPECT_EQ(phone.send("POST", capture + "/complete").status, 200);
  ASSERT_EQ(machine.store->list_capture_sessions().size(), 1u);
  EXPECT_TRUE(only_session().is_complete());
  EXPECT_EQ(only_session().folder, own);
}

TEST_F(Upload, RefusesWhatACaptureCantHold) {
  const SessionFile good = announced("a.jpg", "x");
  const auto with = [&](const auto& change) {
    SessionFile file = good;
    change(file);
    return phone.announce({file});
  };
  EXPECT_THAT(phone.announce({}), HasSubstr("A capture needs 1 to 2000 files."));
  EXPECT_THAT(phone.announce(std::vector(2001, good)), HasSubstr("1 to 2000 files."));
  EXPECT_THAT(phone.announce(std::vector(2000, good)), HasSubstr("/v1/sessions/"));
  EXPECT_THAT(with([](SessionFile& file) { file.name = "notes.txt"; }),
              HasSubstr("Not a supported file: notes.txt"));
  for (const uint64_t size : {uint64_t(0), uint64_t(21'474'836'481)})
    EXPECT_THAT(with([&](SessionFile& file) { file.size = size; }),
                HasSubstr("File size is not allowed: a.jpg"));
  EXPECT_THAT(with([](SessionFile& file) { file.sha256.pop_back(); }), HasSubstr("Bad file hash."));
}

TEST_F(Upload, APhoneSeesItsOwnCapturesOnly) {
  TestPhone other(machine.store, "phone-2");
  other.pair();
  const std::string capture = phone.announce({announced("a.jpg", "x")});
  for (const auto& [method, path] :
       {std::pair("GET", "/files/0"), std::pair("PUT", "/files/0"), std::pair("POST", "/complete")})
    EXPECT_THAT(other.send(method, capture + path).text, HasSubstr("Unknown upload."));
  EXPECT_THAT(phone.send("GET", capture + "/files/1").text, HasSubstr("Unknown file."));
}

TEST_F(Upload, ManyPhonesSendAtOnce) {
  const std::string photo(3'000'000, 'p');
  std::vector<std::jthread> phones;
  for (int number = 0; number < 10; ++number) {
    machine.store->pairing_code.renew();
    auto sender = std::make_shared<TestPhone>(machine.store, fmt::format("phone-{}", number));
    sender->pair();
    phones.emplace_back([=] {
      const std::string capture = sender->announce({announced("a.jpg", photo)});
      while (sender->upload(capture, 0, photo, 700'000).status != 200) {
      }
      EXPECT_EQ(sender->send("POST", capture + "/complete").status, 200);
    });
  }
  phones.clear();
  EXPECT_EQ(machine.captured.size(), 10);
}

TEST(CaptureView, NamesWhatAModelIsMadeFrom) {
  const platform::TemporaryFolder folder;
  const std::string root = folder.path().native();
  const auto inputs = [&](std::vector<std::string> names) {
    CaptureSession session{.folder = folder.path()};
    for (const std::string& name : names) session.files.push_back({name, 1, ""});
    return build_capture_view(session).input_paths;
  };
  EXPECT_THAT(inputs({"a.mp4", "b.mov"}), ElementsAre(root + "/a.mp4", root + "/b.mov"));
  EXPECT_THAT(inputs({"a.jpg", "b.JPEG", "c.mp4"}), ElementsAre(root + "/c.mp4", root));
  EXPECT_THAT(inputs({"a.mp4", "b.jpg"}), ElementsAre(root + "/a.mp4")) << "no folder of one photo";
  EXPECT_THAT(inputs({"a.heic"}), ElementsAre(root));

  ASSERT_TRUE(platform::create_folders(folder.path() / "cutout"));
  for (const char* name : {"a.jpg", "b.jpg", "cutout/a.jpg.png"})
    ASSERT_TRUE(platform::write_new_file(folder.path() / name, ""));
  EXPECT_THAT(inputs({"a.jpg", "b.jpg"}), ElementsAre(root)) << "one is missing";
  ASSERT_TRUE(platform::write_new_file(folder.path() / "cutout/b.jpg.png", ""));
  EXPECT_THAT(inputs({"a.jpg", "b.jpg"}), ElementsAre(root + "/cutout"));
  EXPECT_THAT(inputs({"a.jpg", "b.jpg", "removed.jpg"}), ElementsAre(root + "/cutout"));
}

}  // namespace
}  // namespace torvane::phone_link
