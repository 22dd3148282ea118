// For tests: from captures to the sparse model, with a COLMAP that notes what it is told and finds
// what the test says.
#pragma once

#include "media/pictures/picture_fixtures.h"
#include "pipeline/dispatch.h"
#include "pipeline/run/test_project.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/state/work_paths.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/mapping/scripted_colmap.h"

namespace torvane::pipeline {

using Names = std::vector<std::string>;

class ScriptedCaptures : public reconstruction::ScriptedColmap {
 protected:
  ScriptedCaptures() {
    photos("garden", 3, {40, 30});
    photos("house", 2, {40, 30});
    answers(Names(20, fmt::format(R"(
case $1 in
  feature_extractor|exhaustive_matcher) cp {0}/known.db $3;;
  vocab_tree_retriever|matches_importer) [ ! -e {0}/$1.says ] || cat {0}/$1.says;;
  mapper) echo >> {0}/mapped; n=$(wc -l < {0}/mapped)
    [ -e {0}/model-$n ] || n=1
    mkdir -p $output; cp -r {0}/model-$n $output/0;;
esac)",
                                  folder.native())));
  }

  void photos(const std::string& name, int count, media::PictureSize size) {
    for (int i = 0; i < count; ++i)
      write_file(folder / name / fmt::format("{}.jpg", i), media::fixtures::jpeg(size));
  }
  static void write_file(const Path& path, std::string_view bytes) {
    ASSERT_TRUE(platform::create_folders(path.parent_path()));
    ASSERT_TRUE(platform::remove_file(path));
    ASSERT_TRUE(platform::write_new_file(path, bytes));
  }

  static std::string picture(int source, int index, int batch = 0) {
    return fmt::format("b{}_s{:04}_frame_{:010}.jpg", batch, source, index);
  }
  const Names garden = {picture(0, 0), picture(0, 1), picture(0, 2)};
  const Names house = {picture(1, 0), picture(1, 1)};

  // What COLMAP finds in the pictures: features in all, and matches between the first two.
  void colmap_knows(const Names& names) {
    const Path file = folder / "known.db";
    reconstruction::make_database(file, names.size(), {{1, 2, 100}});
    for (size_t i = 0; i < names.size(); ++i)
      ASSERT_TRUE(SqliteDatabase::open_writable(file)->execute(
          fmt::format("UPDATE images SET name='{}' WHERE image_id={}", names[i], i + 1)));
  }
  // The model that the mapper leaves when it runs for the nth time.
  void mapper_makes(int nth, const Names& names,
                    const std::optional<reconstruction::ColmapCameraRecord>& camera = {}) {
    const Path model = folder / fmt::format("model-{}", nth);
    reconstruction::make_model(model, names.size());
    auto made = *read_colmap_sparse_model(model, reconstruction::ModelForm::kBinary);
    for (size_t i = 0; i < names.size(); ++i) made.images[i].name = names[i];
    if (camera) made.cameras = {*camera};
    ASSERT_TRUE(write_colmap_model_binary(made, model));
  }
  static Names both(const Names& a, const Names& b) {
    Names all = a;
    all.insert(all.end(), b.begin(), b.end());
    return all;
  }

  // There is no trainer, so every run ends there at the latest.
  std::string generate(const project::ProjectPaths& paths) {
    const auto result = dispatch_generation_run({.paths = paths, .engines = engines}, run);
    return result ? "" : result.error().detail();
  }
  static PipelineStateFile state(const project::ProjectPaths& paths) {
    return load_pipeline_state(paths).value();
  }
  // The steps of COLMAP on the way to the sparse model, since the last question.
  Names steps() {
    Names found;
    for (const std::string& line : command_lines())
      if (!line.starts_with("bundle_adjuster") && !line.starts_with("image_undistorter"))
        found.push_back(line.substr(0, line.find(' ')));
    return found;
  }
  static Names registered(const project::ProjectPaths& paths) {
    const auto images = reconstruction::read_colmap_images(authoritative_model(paths));
    Names names;
    for (const auto& image : *images) names.push_back(image.name);
    return names;
  }

  const TestProjects projects;
};

}  // namespace torvane::pipeline
