// sample_capture FOLDER [CAPTURE] [OPTION...]: makes a capture to try the programs on, the same
// every time. --help lists the captures.
#include <unistd.h>

#include <CLI/CLI.hpp>

#include "capture.h"
#include "routes.h"

namespace sample {
namespace {

using torvane::Result;

// The small form is for tests: few and small pictures.
struct Sizes {
  Size video, photo, panorama_video, panorama_photo;
};
constexpr Sizes kFull{{1280, 720}, {1600, 1200}, {2048, 1024}, {4096, 2048}};
constexpr Sizes kSmall{{480, 270}, {480, 360}, {1024, 512}, {1024, 512}};

Result<> walk(Capture& capture, const Sizes& sizes, bool small) {
  const double rounds = small ? 0.2 : 1;
  TRY(capture.take_video("walk.mp4", around_table(0, rounds, sizes.video), small ? 60 : 600, 30));
  return capture.take_photos("photos", around_table(0, rounds, sizes.photo), small ? 12 : 40);
}

Result<> photos(Capture& capture, const Sizes& sizes, bool small) {
  return capture.take_photos("photos", around_table(0, 1, sizes.photo), small ? 24 : 40);
}

Result<> panorama(Capture& capture, const Sizes& sizes, bool small) {
  TRY(capture.take_video("panorama.mp4", around_table_in_panorama(0, 0.5, sizes.panorama_video),
                         small ? 20 : 300, small ? 10 : 30));
  TRY(capture.take_photos("panoramas", around_table_in_panorama(0, 1, sizes.panorama_photo),
                          small ? 12 : 30));
  return capture.take_photos("photos", around_table(0, 1, sizes.photo), small ? 12 : 24);
}

Result<> turn(Capture& capture, const Sizes& sizes, bool small) {
  const int frames = small ? 300 : 600;
  return capture.take_video("turn.mp4", along_both_walls(0.045, sizes.video), frames, 30);
}

Result<> cut(Capture& capture, const Sizes& sizes, bool small) {
  const int frames = small ? 100 : 600;
  return capture.take_video("cut.mp4", along_both_walls(1e-6, sizes.video), frames, 30);
}

Result<> overlap(Capture& capture, const Sizes& sizes, bool small) {
  const int frames = small ? 30 : 300, frames_per_second = small ? 10 : 30;
  TRY(capture.take_video("first.mp4", around_table(0, 0.3, sizes.video), frames,
                         frames_per_second));
  return capture.take_video("second.mp4", around_table(0.2, 0.5, sizes.video), frames,
                            frames_per_second);
}

// One corner of the room is seen only from the arc around this place.
constexpr double kCorner = 0.614;

Result<> reshoot(Capture& capture, const Sizes& sizes, bool small) {
  const auto arc = [&](double half) {
    return around_table(kCorner - half, kCorner + half, sizes.photo);
  };
  TRY(capture.take_photos("first", around_table(kCorner + 0.14, kCorner + 0.86, sizes.photo),
                          small ? 20 : 30));
  TRY(capture.take_photos("later", arc(0.15), 10, "2026:11:08"));
  return capture.take_photos("held_out", arc(0.1), 5, "2026:11:08");
}

struct Kind {
  std::string_view name, files;
  Result<> (*take)(Capture& capture, const Sizes& sizes, bool small);
};
constexpr Kind kKinds[] = {
    {"walk", "walk.mp4 and photos/: around a table, as a phone records it", walk},
    {"photos", "photos/: all around the table", photos},
    {"panorama", "panorama.mp4, panoramas/ and ordinary photos/ of the same scene", panorama},
    {"turn", "turn.mp4: a quick turn, with another part of the room before and after it", turn},
    {"cut", "cut.mp4: the same without the turn, so that nothing joins the halves", cut},
    {"overlap", "first.mp4 and second.mp4: each sees a part of what the other one sees", overlap},
    {"reshoot", "first/ misses a corner, later/ has ten photos of it, held_out/ views between them",
     reshoot},
};

const std::map<std::string, GpsErrors> kGpsErrors = {
    {"exact", GpsErrors::kExact},     {"phone", GpsErrors::kPhone}, {"equal", GpsErrors::kEqual},
    {"outlier", GpsErrors::kOutlier}, {"gaps", GpsErrors::kGaps},   {"line", GpsErrors::kLine},
};

int run(int argument_count, char** arguments) {
  CLI::App app("Makes a capture of a scene, and cameras.json, which tells where it was taken.");
  std::string folder, name = "walk";
  bool small = false;
  CaptureOptions options;
  std::string captures;
  std::vector<std::string> names;
  for (const Kind& kind : kKinds) {
    captures += fmt::format("  {:10}{}\n", kind.name, kind.files);
    names.emplace_back(kind.name);
  }
  app.footer("Captures:\n" + captures);
  app.add_option("FOLDER", folder)->required();
  app.add_option("CAPTURE", name, "walk when not named")->check(CLI::IsMember(names));
  app.add_flag("--small", small, "for tests: few and small pictures");
  app.add_option("--place", options.place, "2 and so on: other places")->check(CLI::Range(1, 1000));
  app.add_flag("--exposure", options.differing_exposure, "brightness differs between photos");
  app.add_option("--gps", options.gps, "photos have positions, with these errors")
      ->transform(CLI::CheckedTransformer(kGpsErrors));
  CLI11_PARSE(app, argument_count, arguments);

  std::error_code error;
  std::filesystem::create_directories(folder, error);
  if (chdir(folder.c_str()) != 0) {
    std::perror(folder.c_str());
    return 1;
  }
  Capture capture(options);
  const Kind& kind = *std::ranges::find(kKinds, name, &Kind::name);
  auto result = kind.take(capture, small ? kSmall : kFull, small);
  if (result) result = capture.write_cameras();
  if (result) return 0;
  fmt::print(stderr, "{}\n", result.error().detail());
  return 1;
}

}  // namespace
}  // namespace sample

int main(int argument_count, char** arguments) { return sample::run(argument_count, arguments); }
