// A generation is killed again and again, each time a moment later, and started anew.
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>

#include "base/sha256.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/dispatch.h"
#include "pipeline/run/test_project.h"
#include "pipeline/state/run_documents.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/mapping/scripted_colmap.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {
namespace {

class KilledRuns : public reconstruction::ScriptedColmap {
 protected:
  static constexpr int kPhotos = 3;

  // Engines that leave half of their result the first time, and kill the program.
  KilledRuns() {
    std::vector<std::string> names;
    for (int i = 0; i < kPhotos; ++i) {
      write(fmt::format("photos/{}.jpg", i), media::fixtures::jpeg({40, 30}));
      names.push_back(fmt::format("b0_s0000_frame_{:010}.jpg", i));
    }
    reconstruction::make_database(folder / "known.db", kPhotos, {{1, 2, 100}});
    reconstruction::make_model(folder / "sparse", kPhotos);
    auto model = *reconstruction::read_colmap_sparse_model(folder / "sparse",
                                                           reconstruction::ModelForm::kBinary);
    model.cameras[0].width = 40;
    model.cameras[0].height = 30;
    model.cameras[0].params = {30, 20, 15, 0};
    for (int i = 0; i < kPhotos; ++i) {
      model.images[i].name = names[i];
      EXPECT_TRUE(SqliteDatabase::open_writable(folder / "known.db")
                      ->execute(fmt::format("UPDATE images SET name='{}' WHERE image_id={}",
                                            names[i], i + 1)));
    }
    EXPECT_TRUE(write_colmap_model_binary(model, folder / "sparse"));
    write("model.ply", reconstruction::TestModel().add({}).add({{"x", 1}}).text());
    write("dies", fmt::format("[ -e {0}/died-$1 ] || {{ touch {0}/died-$1; kill -9 $PPID; exit; }}",
                              folder.native()));
    script(engines.brush, fmt::format(R"(cd {}
for word; do [ "$last" != --export-path ] || export=$word; last=$word; done
head -c 500 model.ply > $export/final.ply.tmp; set trainer; . ./dies
cp model.ply $export/final.ply.tmp)",
                                      folder.native()));
    // It reads the model's cameras as they are.
    write("manifest.json",
          fmt::format(R"({{"brush":{{"runtimeBinarySha256":"{}","nativeColmapModelIds":[2]}}}})",
                      *sha256_file(engines.brush)));
  }

  // Whether the program came to the end of the run; it is killed at its nth report, if there is
  // one. Nothing that it has started is left then.
  bool finishes(const project::ProjectPaths& paths, int killed_at) {
    answers(std::vector<std::string>(10, fmt::format(R"(cd {}
case $1 in
  feature_extractor) head -c 5000 known.db > $3; . ./dies; cp known.db $3;;
  mapper) mkdir -p $output/0; cp sparse/cameras.bin $output/0; . ./dies; cp sparse/* $output/0;;
  *) . ./dies;;
esac)",
                                                     folder.native())));
    const pid_t family = fork();
    if (family == 0) {
      prctl(PR_SET_CHILD_SUBREAPER, 1);
      const pid_t program = fork();
      if (program == 0) {
        run.progress = [&](const process::StepProgress&) {
          if (--killed_at == 0) kill(getpid(), SIGKILL);
        };
        const auto result = dispatch_generation_run({.paths = paths, .engines = engines}, run);
        if (!result) fmt::print(stderr, "{}\n", result.error().text());
        _exit(result ? 0 : 1);
      }
      int status = 0;
      waitpid(program, &status, 0);
      while (wait(nullptr) > 0) continue;
      _exit(WIFEXITED(status) ? WEXITSTATUS(status) : 2);
    }
    int status = 0;
    waitpid(family, &status, 0);
    EXPECT_NE(WEXITSTATUS(status), 1) << "it failed instead of going on";
    return WEXITSTATUS(status) == 0;
  }

  // What lies in the project, without what is kept there of earlier runs.
  static std::vector<std::string> files(const project::ProjectPaths& paths) {
    std::vector<std::string> found;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(paths.root)) {
      const std::string name = entry.path().lexically_relative(paths.root);
      if (!name.starts_with("logs/") && !name.starts_with("work/cache-archive") &&
          !name.starts_with("work/colmap/previous-"))
        found.push_back(name);
    }
    std::ranges::sort(found);
    return found;
  }

  const TestProjects projects;
};

TEST_F(KilledRuns, EndInTheSameModelAndDoNothingTwice) {
  const auto undisturbed = projects.make({folder / "photos"});
  const std::vector<Path> deaths = {"died-feature_extractor", "died-exhaustive_matcher",
                                    "died-mapper", "died-trainer"};
  for (const Path& death : deaths) write(death, "");
  ASSERT_TRUE(finishes(undisturbed, 0));
  command_lines();
  for (const Path& death : deaths) ASSERT_TRUE(platform::remove_file(folder / death));

  const auto paths = projects.make({folder / "photos"});
  int moment = 1;
  for (bool finished = false; !finished; ++moment) {
    const PipelineStateFile before = load_pipeline_state(paths).value();
    finished = finishes(paths, moment);
    if (testing::Test::HasFailure()) return;
    for (const std::string& line : command_lines()) {
      const std::string engine = line.substr(0, line.find(' '));
      const bool done = engine == "feature_extractor"    ? before.features_complete
                        : engine == "exhaustive_matcher" ? before.matching_complete
                        : engine == "mapper"             ? before.reconstruction_complete
                                                         : before.brush_complete;
      EXPECT_FALSE(done) << engine << " again in run " << moment;
    }
  }
  EXPECT_GT(moment, 10);
  for (const Path& death : deaths) EXPECT_TRUE(platform::path_exists(folder / death)) << death;
  EXPECT_EQ(*platform::read_file(paths.root / "final.ply"),
            *platform::read_file(folder / "model.ply"));
  EXPECT_EQ(files(paths), files(undisturbed));
  for (int i = 0; i < kPhotos; ++i)
    EXPECT_EQ(*platform::read_file(folder / fmt::format("photos/{}.jpg", i)),
              media::fixtures::jpeg({40, 30}));
}

}  // namespace
}  // namespace torvane::pipeline
