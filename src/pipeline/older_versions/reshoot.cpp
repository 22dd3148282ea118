#include "pipeline/older_versions/reshoot.h"

#include "media/pictures/image_projection.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/transparency.h"
#include "media/working_images.h"
#include "pipeline/inputs/input_identity.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/older_versions/reshoot_work.h"
#include "pipeline/older_versions/saved_training.h"
#include "pipeline/older_versions/saved_work.h"
#include "pipeline/older_versions/work_order.h"
#include "pipeline/reshoot/base_project/base_project.h"
#include "pipeline/reshoot/frozen_frame.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/reshoot/snapshot/source_context.h"
#include "pipeline/stages/stages.h"
#include "pipeline/state/discarded_work.h"
#include "platform/files.h"
#include "presets/current_config.h"

namespace torvane::pipeline {
namespace {

// ---- What was agreed

// The first versions kept no record of it: all captures were of the project's own camera and joined
// its model, whose training then went on. Their pictures are known by their names.
Result<ReshootRecipe> recipe_of_first_versions(const Run& run) {
  ReshootRecipe recipe{.normal_parameters_version = 1, .batch_id = run.paths.id.text()};
  std::erase(recipe.batch_id, '-');
  recipe.options = {.condition = ModelCondition::kGood,
                    .camera_relation = CameraRelation::kSame,
                    .projection = VideoProjection::kPerspective,
                    .image_matching_strategy = run.state.image_matching_strategy};
  for (const std::string& name : TRY(platform::list_folder(run.paths.frames_dir)))
    (name.starts_with(media::kReshootPrefix) ? recipe.new_names : recipe.source_names)
        .push_back(name);
  std::ranges::sort(recipe.new_names);
  return recipe;
}

// ---- What the trainer has begun

void warn_of_missing_photos(Run& run) {
  const double minimum = presets::current_pipeline_config()->shared.minimum_registration_ratio;
  const ReshootState& saved = *run.state.reshoot;
  const auto joined = saved.registered_reshoot_count, all = saved.reshoot_frame_count;
  if (static_cast<double>(joined) / std::max<uint64_t>(all, 1) >= minimum) return;
  std::string text = fmt::format(
      "补拍画面成功加入 {}/{}，结果已生成，但部分补拍画面未能找到与原项目的联系。", joined, all);
  if (const auto& other = run.result->warning) text = *other + "\n" + text;
  run.result->warning = std::move(text);
}

Result<bool> finish_training(Run& run, const ReshootWork& work) {
  if (!TRY(finish_trained_project(run, *work.sparse_model, work.trained_model))) return false;
  warn_of_missing_photos(run);
  return true;
}

// ---- What today's run goes on with

Result<CaptureInput> describe_capture(Run& run) {
  ReshootRecipe& recipe = *run.state.reshoot->recipe;
  CaptureInput capture = TRY(describe_earlier_capture(run));
  if (recipe.options.source_identity.empty()) recipe.stored_input_identity = capture.identity;
  if (recipe.stored_input_identity != capture.identity) return input_changed_error(capture.source);
  capture.camera_relation = recipe.options.camera_relation;
  capture.projection = recipe.options.projection;
  capture.image_matching_strategy = recipe.options.image_matching_strategy;
  return capture;
}

// The first versions did not ask whether the project is still the one that the user has seen.
Result<> agree_to_base_project(Run& run) {
  std::string& agreed = run.state.reshoot->recipe->options.source_identity;
  if (!agreed.empty()) return {};
  const Path snapshot = run.paths.work_dir / kReshootSnapshotFolder;
  if (platform::path_exists(snapshot)) {
    agreed = TRY(read_source_context(snapshot)).source_identity;
    return {};
  }
  const Uuid& project = run.project.reshoot->base_project_id;
  TRY(check_base_project_exists(project, run.project.reshoot->base_project_path));
  agreed = TRY(compute_base_project_identity(TRY(validate_base_project(project, run.cancel()))));
  return {};
}

// The earlier version's own copies of the project, where today's will be. They are deleted once the
// new state is saved.
std::vector<std::pair<Path, Path>> earlier_base(const project::ProjectPaths& paths) {
  std::vector<std::pair<Path, Path>> moves;
  for (const Path& base : {base_model(paths), base_database(paths)})
    moves.emplace_back(base, base.parent_path() / ("earlier-" + base.filename().native()));
  return moves;
}

Result<> set_base_aside(const project::ProjectPaths& paths) {
  for (const auto& [base, aside] : earlier_base(paths)) {
    if (!platform::path_exists(base)) continue;
    // A run that was stopped here has made the one that stands in its place.
    TRY(platform::path_exists(aside) ? platform::remove_tree(base)
                                     : platform::move_new(base, aside));
  }
  return {};
}

bool same_names(const std::vector<std::string>& a, const std::vector<std::string>& b) {
  return std::set(a.begin(), a.end()) == std::set(b.begin(), b.end());
}

// Features, matches and model belong to the very project that was copied.
Result<bool> fits_base_project(const Run& run, const ReshootWork& work) {
  TRY(check_saved_model(run.paths, base_model(run.paths), run.cancel()));
  const bool has_grown =
      run.state.reshoot->recipe->actual.reconstruction == ReconstructionMode::kIncremental;
  return !work.sparse_model || !has_grown ||
         TRY(stands_in_same_frame(base_model(run.paths), *work.sparse_model,
                                  run.inputs().sources.front().names));
}

// COLMAP takes masks for all pictures of a capture, or for none.
Result<> complete_masks(const Run& run, const std::vector<std::string>& pictures) {
  const auto has_mask = [&](const std::string& name) {
    return platform::path_exists(media::mask_path(run.paths.masks_dir, name));
  };
  if (std::ranges::none_of(pictures, has_mask)) return {};
  for (const std::string& name : pictures) {
    if (has_mask(name)) continue;
    const auto picture = TRY(media::read_image_projection_info(run.paths.frames_dir / name));
    TRY(platform::write_new_file(media::mask_path(run.paths.masks_dir, name),
                                 TRY(media::encode_png(media::opaque_mask(picture.stored_size)))));
  }
  return {};
}

Result<PreparedCapture> describe_pictures(const Run& run, const CaptureInput& capture,
                                          const std::vector<std::string>& names) {
  const PipelineStateFile& state = run.state;
  const ReshootRecipe& recipe = *state.reshoot->recipe;
  PreparedCapture source{.id = capture.id, .identity = *capture.identity, .names = names};
  source.ordinary_image_preparation_version = added_photos_policy(state);
  source.camera_assignment = recipe.camera_assignment;
  source.projection = capture.projection == VideoProjection::kEquirectangular
                          ? VideoProjection::kEquirectangular
                          : VideoProjection::kPerspective;
  source.originals = TRY(list_capture_files(capture.source));
  source.video = state.video;
  source.image_sequence = state.image_sequence;
  source.frames = media::FrameState{.estimated_frames = names.size(),
                                    .extracted_frames = names.size(),
                                    .has_alpha = state.reshoot->has_alpha,
                                    .initial_extracted_frames = names.size()};
  std::ranges::copy_if(recipe.panorama_frames, std::back_inserter(source.panorama_records),
                       [&](const media::FrameOrigin& record) {
                         return std::ranges::count(names, record.prepared_name) > 0;
                       });
  return source;
}

// Captures whose pictures can't be used are prepared again, under names of today.
void remove_leftovers(const Run& run, const ReshootWork& work) {
  for (const auto& [base, aside] : earlier_base(run.paths)) (void)platform::remove_tree(aside);
  for (const char* folder : {"supplemental-preparation", "reshoot-extract",
                             "reshoot-extract-colmap", "reshoot-extract-masks"})
    (void)platform::remove_tree(run.paths.work_dir / folder);
  if (!work.pictures.empty()) return;
  const std::vector<std::string>& own = run.inputs().sources.front().names;
  const auto is_leftover = [&](const std::string& name) {
    const std::string picture = Path(name).stem();  // of a mask
    return name.starts_with(media::kReshootPrefix) && std::ranges::count(own, name) == 0 &&
           std::ranges::count(own, picture) == 0;
  };
  for (const Path* folder :
       {&run.paths.frames_dir, &run.paths.colmap_frames_dir, &run.paths.masks_dir})
    for (const std::string& name :
         platform::list_folder(*folder).value_or(std::vector<std::string>()))
      if (is_leftover(name)) (void)platform::remove_file(*folder / name);
}

Result<> adopt(Run& run, ReshootWork work) {
  PipelineStateFile& state = run.state;
  ReshootRecipe& recipe = *state.reshoot->recipe;
  // Other numbers were tuned for a trainer of then.
  recipe.warm_parameters.reset();
  recipe.normal_parameters_version = 1;
  if (!state.generation_policy) state.generation_policy.emplace();

  const CaptureInput capture = TRY(describe_capture(run));
  TRY(agree_to_base_project(run));
  TRY(set_base_aside(run.paths));
  state.inputs = InputCheckpoint{.request = {CaptureInputs{{capture}}}};
  TRY(take_base_project(run));
  WorkOrder order{
      .capture = capture, .sources = run.inputs().sources, .plan = run.inputs().execution_plan};
  order.plan->fallback.reconstruction_fallbacks_used = recipe.reconstruction_fallbacks;
  order.plan->fallback.training_fallbacks_used = recipe.training_fallbacks;

  // Others would be taken for the captures' own.
  if (!same_names(order.sources.front().names, recipe.source_names)) work.pictures.clear();
  const bool fits =
      !work.pictures.empty() && state.features_complete &&
      TRY(normalize_artifact_result(fits_base_project(run, work), run.cancel())).value_or(false);
  if (!fits) {
    forget_stages(state);
    work.sparse_model.reset();
  }
  if (!work.pictures.empty()) {
    TRY(complete_masks(run, work.pictures));
    order.sources.push_back(TRY(describe_pictures(run, capture, work.pictures)));
  }
  order.model = work.sparse_model;
  if (state.gps) state.gps = GpsCheckpoint();
  const uint64_t pictures = count_pictures(order.sources);
  state.frames = media::FrameState{.estimated_frames = pictures, .extracted_frames = pictures};
  TRY(adopt_work_order(run, std::move(order)));
  remove_leftovers(run, work);
  return {};
}

}  // namespace

Result<bool> continue_earlier_reshoot(Run& run) {
  if (!run.state.reshoot) run.state.reshoot.emplace();
  auto& recipe = run.state.reshoot->recipe;
  const bool is_recorded = recipe.has_value();
  if (!is_recorded) {
    // Then nothing says how the captures were to join the project.
    if (run.configuration_inferred) return incomplete_history_error();
    recipe = TRY(recipe_of_first_versions(run));
  }

  ReshootWork work = TRY(inspect_reshoot_work(run));
  if (work.sparse_model && is_recorded && TRY(finish_training(run, work))) return true;
  TRY(adopt(run, std::move(work)));
  return false;
}

}  // namespace torvane::pipeline
