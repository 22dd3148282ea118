// For tests: a COLMAP that notes its command lines and does what the test says, and the databases
// and models that it works on.
#pragma once

#include <gmock/gmock.h>

#include "base/sqlite.h"
#include "engines/colmap/command.h"
#include "engines/scripted_engines.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/mapping/colmap_options.h"

namespace torvane::reconstruction {

class ScriptedColmap : public engines::ScriptedEngines {
 protected:
  ScriptedColmap() {
    std::string help =
        "bundle_adjuster) echo --input_path --output_path --BundleAdjustmentCaspar.gpu_index;;\n";
    for (const auto& [command, options] : kColmapOptions)
      help += fmt::format("{}) echo '{}';;\n", command, options);
    // A run that is killed while it is counted leaves a number all the same.
    script(engines.colmap, fmt::format(R"(
if [ "$2" = -h ]; then echo 'COLMAP 4.2.1 (Commit bd1fcf6 on 2026-10-18 with CUDA)'; case $1 in {} esac; exit; fi
if [ $1 = bundle_adjuster ]; then echo Creating Caspar bundle adjuster; touch "$5/points3D.bin"; exit; fi
for word; do [ "$last" != --output_path ] || output=$word; last=$word; done
run=$(cat {}/run); echo $((run + 1)) > {}/run.next; mv {}/run.next {}/run
[ ! -e {}/run-$run ] || . {}/run-$run)",
                                       help, folder.native(), folder.native(), folder.native(),
                                       folder.native(), folder.native(), folder.native()));
    answers({});
    EXPECT_TRUE(platform::create_folders(folder / "work"));
  }

  // What the next runs do, as shell commands that know $output. Later ones do nothing.
  void answers(const std::vector<std::string>& scripts) {
    write("run", "0\n");
    for (size_t i = 0; i < scripts.size(); ++i) write("run-" + std::to_string(i), scripts[i]);
  }

  // The user cancels as soon as a run with this answer has begun.
  std::string waits() const { return "touch " + (folder / "begun").native() + "; sleep 60"; }
  Error cancelled_while_waiting(const std::function<Result<>(process::RunContext&)>& work) {
    EXPECT_TRUE(platform::remove_file(folder / "begun"));
    process::RunContext stopped;
    std::jthread user([&](const std::stop_token& ended) {
      while (!platform::path_exists(folder / "begun") && !ended.stop_requested())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
      stopped.cancel.cancel();
    });
    const auto result = work(stopped);
    return result ? Error::message("not cancelled") : result.error();
  }

  // The command lines since the last question, without those for help. The folder's name is left
  // out of paths, and what is different each time is "*".
  std::vector<std::string> command_lines() {
    const std::string text = platform::read_file(folder / "calls").value_or("");
    (void)platform::remove_file(folder / "calls");
    std::vector<std::string> found;
    for (std::string_view line : lines(text)) {
      if (line.ends_with(" -h")) continue;
      std::string plain(line.substr(line.find(' ') + 1));
      const std::string prefix = folder.native() + "/";
      for (size_t at; (at = plain.find(prefix)) != std::string::npos;)
        plain.erase(at, prefix.size());
      constexpr std::string_view kAttempt = "initialization-attempt-";
      if (const size_t at = plain.find(kAttempt); at != std::string::npos)
        plain.replace(at + kAttempt.size(), 36, "*");
      found.push_back(std::move(plain));
    }
    return found;
  }

  // COLMAP 4.2 has all options of this command line.
  static void expect_known_options(std::string_view line) {
    const std::vector<std::string_view> parts = words(line);
    auto known = words(kColmapOptions.at(parts.at(0)));
    if (parts[0] == "pose_prior_mapper")
      std::ranges::copy(words(kColmapOptions.at("mapper")), std::back_inserter(known));
    for (std::string_view part : parts) {
      if (part.starts_with("--")) {
        EXPECT_THAT(known, testing::Contains(part));
      }
    }
  }

  void write(const Path& name, std::string_view text) {
    EXPECT_TRUE(platform::create_folders((folder / name).parent_path()));
    EXPECT_TRUE(platform::remove_file(folder / name));
    EXPECT_TRUE(platform::write_new_file(folder / name, text));
  }

  // The engine's vocabulary tree, with a size and a digest that may be wrong.
  void vocabulary_tree(std::string_view content, uint64_t bytes, std::string_view sha256) {
    write("colmap/tree.bin", content);
    write("manifest.json", fmt::format(R"({{"engines":[{{"name":"COLMAP","offlineVocabulary":
        {{"path":"tree.bin","bytes":{},"sha256":"{}"}}}}]}})",
                                       bytes, sha256));
  }

  const Path database = folder / "work/database.db";
  const engines::EngineStep step{.engines = engines, .log = folder / "logs/colmap.log"};
  std::string log() { return platform::read_file(step.log).value_or(""); }
  process::RunContext run;
};

struct DatabasePair {
  int64_t first, second, matches;
};
// COLMAP's database with images "1.jpg" to "N.jpg" of one camera.
inline void make_database(const Path& path, int images, const std::vector<DatabasePair>& pairs,
                          int camera_model = 2) {
  std::string sql = fmt::format(
      "BEGIN; CREATE TABLE cameras(camera_id, model, prior_focal_length, params, width, height);"
      "CREATE TABLE images(image_id, name, camera_id);"
      "CREATE TABLE keypoints(image_id, rows, cols, data);"
      "CREATE TABLE descriptors(image_id, rows, cols, data);"
      "CREATE TABLE matches(pair_id, rows, cols, data);"
      "CREATE TABLE two_view_geometries(pair_id, rows, cols, data, config);"
      "CREATE TABLE rigs(rig_id, ref_sensor_id, ref_sensor_type);"
      "CREATE TABLE rig_sensors(rig_id, sensor_id, sensor_type);"
      "CREATE TABLE frames(frame_id, rig_id);"
      "CREATE TABLE frame_data(frame_id, data_id, sensor_id, sensor_type);"
      "INSERT INTO cameras VALUES(1, {}, 0, NULL, 40, 30); INSERT INTO rigs VALUES(1, 1, 0);",
      camera_model);
  for (int i = 1; i <= images; ++i)
    sql += fmt::format(
        "INSERT INTO images VALUES({0}, '{0}.jpg', 1);"
        "INSERT INTO keypoints VALUES({0}, 3, 4, zeroblob(48));"
        "INSERT INTO descriptors VALUES({0}, 3, 128, zeroblob(384));"
        "INSERT INTO frames VALUES({0}, 1); INSERT INTO frame_data VALUES({0}, {0}, 1, 0);",
        i);
  for (const auto& [first, second, matches] : pairs)
    sql += fmt::format("INSERT INTO two_view_geometries VALUES({}, {}, 2, zeroblob({}), 2);",
                       first * 2147483647 + second, matches, matches * 8);
  ASSERT_TRUE(platform::remove_file(path));
  const auto created = SqliteDatabase::open_writable(path).value().execute(sql + "COMMIT");
  ASSERT_TRUE(created) << created.error().text();
}

// A model of so many images, taken with a camera that exists or not.
inline void make_model(const Path& folder, uint32_t images, bool plausible = true) {
  ColmapSparseModel model;
  model.cameras = {{.camera_id = 1,
                    .model_id = ColmapCameraModel::kSimpleRadial,
                    .width = 640,
                    .height = 480,
                    .params = {plausible ? 500.0 : 5.0, 320, 240, 0}}};
  for (uint32_t i = 1; i <= images; ++i)
    model.images.push_back({.image_id = i, .camera_id = 1, .name = fmt::format("{}.jpg", i)});
  for (ColmapImage& image : model.images | std::views::take(2)) image.observations = {{1, 1, 1}};
  model.points = {{.point3d_id = 1, .track = {{1, 0}, {2, 0}}}};
  ASSERT_TRUE(write_colmap_model_binary(model, folder));
}

}  // namespace torvane::reconstruction
