#include "pipeline/artifacts/training_dataset.h"

#include "base/sha256.h"
#include "base/threads.h"
#include "json/json.h"
#include "media/working_files.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/run/sparse_model.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/discarded_work.h"
#include "pipeline/training/initial_model.h"
#include "pipeline/training/training_pictures.h"
#include "platform/file_comparison.h"
#include "platform/files.h"
#include "presets/training_preset.h"
#include "reconstruction/colmap/model_files.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"

namespace torvane::pipeline {
namespace {

using reconstruction::ColmapImage;
using reconstruction::ColmapSparseModel;

// Another number makes all earlier datasets useless.
constexpr uint32_t kDerivationVersion = 3;

void report_check(const Run& run, uint64_t done, uint64_t total) {
  run.context.report({.stage = PipelineStage::kTrainingSplats,
                      .substage = "trainingValidation",
                      .message = "正在校验训练图片和相机数据",
                      .current = done,
                      .total = total,
                      .unit = "files"});
}

// By what is in the pictures: their names and times stay when a photo is edited and prepared again.
Result<std::string> identify_pictures(const Run& run, const std::vector<ColmapImage>& images) {
  std::vector<std::string> digests(images.size());
  std::mutex reporting;
  uint64_t done = 0;
  TRY(parallel_for(images.size(), run.cancel(), [&](size_t i) -> Result<> {
    digests[i] = TRY(run.digests.of(run.paths.frames_dir / images[i].name, run.cancel()));
    const std::lock_guard lock(reporting);
    report_check(run, ++done, images.size());
    return {};
  }));
  Sha256 identity;
  for (size_t i = 0; i < images.size(); ++i) {
    identity.add_text(images[i].name);
    identity.add_text(digests[i]);
  }
  return identity.hex();
}

// Of all that a dataset is made from. Earlier versions knew its pictures by place and time.
struct DatasetIdentity {
  std::string current, earlier, first;

  bool is_of(const DatasetDescription& found) const {
    return found.identity == current || found.identity == earlier ||
           (found.identity == first && found.dataset.derivation_version == 0);
  }
};

Result<DatasetIdentity> identify_dataset(const Run& run, const Path& model,
                                         const std::vector<ColmapImage>& images,
                                         const std::vector<std::string>& names, bool as_they_are) {
  const std::string model_identity =
      TRY(reconstruction::hash_sparse_model_files(model, run.cancel()));
  const json::Array all(names.begin(), names.end());
  const std::string_view tier = name_of(run.state.preset);
  std::vector<Path> files;
  for (const ColmapImage& image : images) files.push_back(run.paths.frames_dir / image.name);

  const std::string pictures = TRY(identify_pictures(run, images));
  const std::string by_time = TRY(compute_input_identity({ImageFiles{std::move(files)}}));
  DatasetIdentity identity;
  identity.current = TRY(json::compact_text(
      json::Value(json::Array{"content-bound-dataset-v1", kDerivationVersion, model_identity,
                              pictures, all, tier, 1, as_they_are})));
  identity.first =
      TRY(json::compact_text(json::Value(json::Array{model_identity, by_time, all, tier, 1})));
  identity.earlier = TRY(json::compact_text(
      json::Value(json::Array{kDerivationVersion, identity.first, as_they_are})));
  return identity;
}

// What an earlier run has made from the same, when it is still whole.
std::optional<DatasetDescription> find_dataset(const Run& run, const DatasetIdentity& identity,
                                               size_t pictures) {
  const auto found = load_training_dataset(run.dataset(), run.cancel());
  if (!found || !identity.is_of(found->description) || found->model.images.size() != pictures ||
      found->description.dataset.max_edge != longest_edge(found->model))
    return std::nullopt;
  return found->description;
}

// The first picture of the capture that is in the model, else a face of the first panorama.
std::string reference_image(const ColmapSparseModel& model, const std::vector<std::string>& names) {
  const auto first = std::ranges::find_first_of(names, model.images, {}, {}, &ColmapImage::name);
  return first == names.end() ? model.images.front().name : *first;
}

// Mostly the trainer gets the reconstruction as it is: then it lies on the disk only once.
Result<> share_equal_files(const Path& source, const Path& model, const CancelToken& cancel) {
  for (const char* name : reconstruction::kBinaryModelFiles)
    if (platform::path_exists(source / name) &&
        TRY(platform::files_have_identical_content(source / name, model / name, cancel)))
      TRY(media::place_file(source / name, model / name, cancel));
  return {};
}

Result<DatasetDescription> make_dataset(const Run& run) {
  const Path source_folder = TRY(current_sparse_model(run));
  const auto source = TRY(reconstruction::load_validated_sparse_model(source_folder));
  const ColmapSparseModel flat = without_panoramas(source);
  const size_t panoramas = source.images.size() - flat.images.size();
  const std::vector<std::string> names = picture_names(run.inputs().sources);
  const bool as_they_are = trainer_knows_lenses(run, flat);
  const DatasetIdentity identity =
      TRY(identify_dataset(run, source_folder, source.images, names, as_they_are));
  if (auto found = find_dataset(run, identity, flat.images.size() + 6 * panoramas)) {
    run.report(PipelineStage::kTrainingSplats, "已校验并复用训练缓存");
    return *std::move(found);
  }

  const Path folder = run.dataset();
  if (run.state.reshoot) TRY(archive_owned_initialization(run));
  TRY(set_dataset_description_aside(folder));
  TRY(platform::remove_tree(folder / "images"));
  TRY(platform::remove_tree(folder / "sparse"));
  const ColmapSparseModel model = TRY(place_training_pictures(run, source, as_they_are));
  TRY(reconstruction::write_colmap_model_binary(model, folder / "sparse/0"));
  TRY(share_equal_files(source_folder, folder / "sparse/0", run.cancel()));
  const DatasetDescription description{.identity = identity.current,
                                       .dataset = {.path = folder,
                                                   .has_erp = panoramas > 0,
                                                   .max_edge = longest_edge(model),
                                                   .reference = reference_image(model, names),
                                                   .derivation_version = kDerivationVersion}};
  TRY(save_dataset_description(description));
  return description;
}

// Whether settings that were resolved for another dataset are as good for this one: the
// configuration still gives the same, and no failure has changed them.
Result<bool> settings_fit(const Run& run, const TrainingDataset& dataset) {
  const engines::BrushTrainingCheckpoint& training = run.state.brush_training;
  const auto& settings = training.resolved;
  if (!settings || settings->panorama || dataset.has_erp || run.state.reshoot ||
      training.initial_resolved.value_or(*settings) != *settings)
    return false;
  const auto now = run.state.planner_enabled
                       ? presets::brush_profile_preset(settings->profile, {}, {})
                       : presets::quality_brush_preset(run.state.preset, false, {}, {});
  const auto way = [](const presets::ResolvedBrushTrainingPreset& of) {
    return std::tuple(of.profile, of.preset.total_steps, of.preset.refine_every,
                      of.preset.densification);
  };
  const uint64_t points =
      TRY(reconstruction::read_colmap_count_header(dataset.path / "sparse/0/points3D.bin"));
  return way(now) == way(*settings) && points <= settings->preset.max_splats.value_or(UINT32_MAX);
}

// Settings that don't fit the new dataset are resolved anew; the user's own options stay.
Result<> bind_training(Run& run, const DatasetDescription& description) {
  engines::BrushTrainingCheckpoint& training = run.state.brush_training;
  if (training.dataset_identity == description.identity) return {};
  // A model of the other dataset must not be taken for one that only missed its publication.
  TRY(platform::remove_tree(training_folder(run.paths, run.state)));
  if (!TRY(settings_fit(run, description.dataset)))
    training = {.execution_options = training.execution_options};
  training.dataset_identity = description.identity;
  forget_trained_model(run.state);
  return {};
}

}  // namespace

Result<> prepare_training_dataset(Run& run) {
  run.context.report({.stage = PipelineStage::kTrainingSplats,
                      .substage = "trainingPreparation",
                      .fraction = 0,
                      .message = "正在准备训练图片"});
  const DatasetDescription description = TRY_CONTEXT(
      make_dataset(run),
      "training_preparation_operation=prepare_training_dataset\npath_role=training_dataset");
  run.inputs().reference_image = description.dataset.reference;
  return bind_training(run, description);
}

}  // namespace torvane::pipeline
