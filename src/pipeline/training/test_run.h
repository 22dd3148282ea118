// For tests: a run that has come as far as its sparse model of two small pictures, and engines that
// do what the test says.
#pragma once

#include <gmock/gmock.h>

#include "base/sha256.h"
#include "engines/scripted_engines.h"
#include "media/pictures/png_codec.h"
#include "pipeline/run/run.h"
#include "pipeline/state/run_documents.h"
#include "reconstruction/colmap/test_model.h"

namespace torvane::pipeline {

class TrainingRun : public engines::ScriptedEngines {
 protected:
  TrainingRun() {
    run.state.inputs = InputCheckpoint{.sources = {{.id = "a", .names = {"left.png", "right.png"}}},
                                       .prepared = true};
    run.state.planner_enabled = true;
    run.state.generation_policy = presets::GenerationPolicy();
    model.cameras[0].width = 64;
    model.cameras[0].height = 48;
    model.images[0].name = "left.png";
    model.images[1].name = "right.png";
    write_model();
    for (const auto& image : model.images) write_picture(image.name, {64, 48});
  }

  void write_model() {
    EXPECT_TRUE(reconstruction::write_colmap_model_binary(model, run.authoritative_model()));
  }
  // A new file, as all working files are. Its left half is transparent.
  void write_picture(const std::string& name, media::PictureSize size, uint8_t colour = 100) {
    media::Picture picture = {.size = size, .channels = 4};
    for (uint32_t i = 0; i < size.width * size.height; ++i)
      for (int channel = 0; channel < 4; ++channel)
        picture.samples.push_back(channel < 3 ? colour : i % size.width < size.width / 2 ? 0 : 255);
    replace(run.paths.frames_dir / name, *media::encode_png(picture));
  }
  void replace(const Path& file, std::string_view bytes) {
    EXPECT_TRUE(platform::create_folders(file.parent_path()));
    EXPECT_TRUE(platform::remove_file(file));
    EXPECT_TRUE(platform::write_new_file(file, bytes));
  }
  // The manifest says that the trainer reads cameras of these models.
  void trainer_knows(const std::string& models) {
    script(engines.brush, "");
    replace(folder / "manifest.json",
            fmt::format(R"({{"brush":{{"runtimeBinarySha256":"{}","nativeColmapModelIds":[{}]}}}})",
                        *sha256_file(engines.brush), models));
  }

  process::RunContext context;
  pipeline::Run run{.context = context,
                    .engines = engines,
                    .paths = project::build_project_paths({}, folder / "project"),
                    .project = {},
                    .state = {}};
  reconstruction::ColmapSparseModel model = reconstruction::small_scene();
};

}  // namespace torvane::pipeline
