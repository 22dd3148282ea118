// For tests: a finished project that captures can be added to, with all that a run leaves in it. It
// takes no engine to make one. Where the application keeps its data is the test's to say, as
// ScriptedEngines and TestProjects do.
#pragma once

#include "base/sha256.h"
#include "media/pictures/picture_fixtures.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/publication/publication_record.h"
#include "pipeline/publication/publish_output.h"
#include "pipeline/state/project_creation.h"
#include "pipeline/state/run_documents.h"
#include "pipeline/state/work_paths.h"
#include "platform/files.h"
#include "reconstruction/colmap/test_database.h"
#include "reconstruction/splats/test_model.h"

namespace torvane::pipeline {

class TestSource {
 public:
  // "garden", from two photos that lie beside it. One was taken with the phone held upright.
  explicit TestSource(const Path& folder) : photos(folder / "photos") {
    reconstruction::ColmapSparseModel scene = reconstruction::small_scene();
    scene.cameras[0].width = 64;
    scene.cameras[0].height = 48;
    const std::string upright = media::fixtures::exif_segment(media::fixtures::orientation(6));
    write(photos / "1.jpg", media::fixtures::jpeg({64, 48}));
    write(photos / "2.jpg", media::fixtures::jpeg({64, 48}, upright));
    const CaptureFiles source{ImageFolder{photos}};
    CaptureInput capture{.id = "photos", .source = source};
    capture.identity = compute_input_identity(source).value();
    PipelineStateFile state;
    state.ordinary_image_preparation_version = 1;
    state.inputs = InputCheckpoint{.ordinary_image_preparation_version = 1,
                                   .request = {CaptureInputs{{capture}}},
                                   .prepared = true,
                                   .reshoot_eligible = true};
    PreparedCapture prepared{.id = capture.id, .identity = *capture.identity};
    prepared.ordinary_image_preparation_version = 1;
    prepared.projection = VideoProjection::kPerspective;
    state.frames = media::FrameState{.extracted_frames = 2};

    const auto created = create_project_folder({.name = "garden",
                                                .folder_name = "garden",
                                                .source_path = photos,
                                                .input_type = ProjectInputType::kImages,
                                                .projects_root = folder / "projects",
                                                .register_in_catalog = true},
                                               state);
    EXPECT_TRUE(created) << created.error().text();
    paths = created->paths;
    for (int i = 0; i < 2; ++i) {
      const std::string name = fmt::format("b0_s0000_frame_{:010}.jpg", i);
      const Path photo = photos / fmt::format("{}.jpg", i + 1);
      for (const Path& pictures : {paths.frames_dir, paths.colmap_frames_dir})
        EXPECT_TRUE(platform::link_or_copy_new(photo, pictures / name));
      scene.images[i].name = name;
      prepared.names.push_back(name);
      prepared.originals.push_back(photo);
    }
    state.inputs->sources = {prepared};
    EXPECT_TRUE(write_colmap_model_binary(scene, authoritative_model(paths)));
    reconstruction::write_database(scene, database_path(paths));
    publish(state, created->metadata);
  }

  static void write(const Path& file, std::string_view bytes) {
    EXPECT_TRUE(platform::create_folders(file.parent_path()));
    EXPECT_TRUE(platform::remove_file(file));
    EXPECT_TRUE(platform::write_new_file(file, bytes));
  }
  void change_state(const std::function<void(PipelineStateFile&)>& change) const {
    PipelineStateFile state = load_pipeline_state(paths).value();
    change(state);
    EXPECT_TRUE(save_pipeline_state(paths, state));
  }
  // Names, sizes, times and bytes of all that lies in the project.
  std::string files() const {
    std::string all;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(paths.root)) {
      const auto status = platform::link_status(entry.path()).value();
      all += fmt::format("{} {} {} {}\n", entry.path().native(), status.size,
                         status.modified.time_since_epoch().count(),
                         status.is_regular() ? *sha256_file(entry.path()) : "");
    }
    return all;
  }

  const Path photos;
  project::ProjectPaths paths;

 private:
  void publish(PipelineStateFile& state, project::ProjectMetadata metadata) const {
    const Path candidate = paths.brush_dir / "final.ply.tmp";
    write(candidate, reconstruction::TestModel().add({{"x", 1}}).text());
    auto transaction = prepare_publication(
        paths.root, {.file = candidate, .identity = {.attempt_id = "training"}}, {});
    EXPECT_TRUE(transaction && publish_final_output(paths.root, *transaction, {}));
    EXPECT_TRUE(record_publication(paths, state, metadata, *transaction));
  }
};

}  // namespace torvane::pipeline
