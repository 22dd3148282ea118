#include "pipeline/stages/reconstruction.h"

#include "base/failure_name.h"
#include "base/text.h"
#include "media/pictures/png_codec.h"
#include "media/pictures/transparency.h"
#include "media/working_files.h"
#include "pipeline/reshoot/frozen_frame.h"
#include "pipeline/reshoot/snapshot/source_base.h"
#include "pipeline/run/checkpoint.h"
#include "pipeline/stages/stages.h"
#include "platform/files.h"
#include "platform/random.h"
#include "presets/reconstruction_settings.h"
#include "reconstruction/colmap/model_reader.h"
#include "reconstruction/colmap/model_writer.h"
#include "reconstruction/colmap/validated_model.h"
#include "reconstruction/mapping/mapper.h"
#include "reconstruction/mapping/mapper_output.h"

namespace torvane::pipeline {
namespace {

// The reconstruction that this run only adds to, where it does.
std::optional<Path> frozen_model(const Run& run) {
  const auto& plan = run.inputs().execution_plan;
  if (!plan || !std::holds_alternative<IncrementalReconstruction>(plan->reconstruction.value))
    return std::nullopt;
  return base_model(run.paths);
}

Result<> find_out_transparency(Run& run) {
  if (run.state.actual_transparency) return {};
  for (const PreparedCapture& source : run.inputs().sources) {
    if (!source.frames || !source.frames->has_alpha) continue;
    for (const std::string& name : source.names) {
      TRY(run.cancel().check());
      if (!name.ends_with(".png")) continue;
      const media::Picture picture = TRY(media::read_png(run.paths.frames_dir / name));
      if (!media::has_transparency(picture)) continue;
      run.state.actual_transparency = true;
      return {};
    }
  }
  run.state.actual_transparency = false;
  return {};
}

// Points that only two pictures show are few and uncertain; without a background there is no
// choice.
Result<bool> keep_two_view_tracks(Run& run) {
  if (!run.state.generation_policy)
    return presets::two_view_tracks_configured(run.state.preset, run.state.planner_enabled);
  TRY(find_out_transparency(run));
  return *run.state.actual_transparency;
}

Result<> run_mapper(Run& run) {
  const auto command = TRY(mapper_command(run));
  if (platform::path_exists(command.output))
    TRY(platform::move_new(command.output,
                           run.paths.colmap_dir / ("previous-" + platform::random_uuid().text())));
  run.report(PipelineStage::kReconstructing, "正在还原拍摄场景", 0);
  return reconstruction::run_colmap_mapper(command, run.colmap_step(), run.context);
}

Result<bool> keeps_frozen_frame(const Run& run, const Path& model) {
  const auto base = frozen_model(run);
  if (!base) return true;
  const PreparedCapture* project = find_base_project(run.inputs().sources);
  if (!project) return true;
  return stands_in_same_frame(*base, model, project->names);
}

}  // namespace

Path mapper_output(const Run& run) {
  const auto& plan = run.inputs().execution_plan;
  const int attempt = plan ? plan->fallback.reconstruction_fallbacks_used : 0;
  return run.paths.colmap_dir / fmt::format("sparse-attempt-{}", attempt);
}

Result<reconstruction::MapperCommand> mapper_command(Run& run) {
  reconstruction::MapperCommand command{
      .database = run.database(),
      .images = run.paths.colmap_frames_dir,
      .output = mapper_output(run),
      .input_model = run.begun_model,
      .adjustment = {.version = run.state.ba_policy_version,
                     .automatic_optimization = run.state.planner_enabled,
                     .gpu = run.colmap_gpu()}};
  const Path list = run.paths.colmap_dir / "mapper-images.txt";
  std::string names;
  for (const std::string& name : picture_names(run.inputs().sources)) names += name + "\n";
  TRY(media::write_working_file(list, names));
  command.keep_two_view_tracks = TRY(keep_two_view_tracks(run));
  command.panorama = std::ranges::count(run.inputs().sources, VideoProjection::kEquirectangular,
                                        &PreparedCapture::projection) > 0;
  if (const auto base = frozen_model(run)) {
    std::vector<std::string> cameras;
    for (const auto& camera : TRY(reconstruction::read_colmap_cameras(*base)))
      cameras.push_back(std::to_string(camera.camera_id));
    const Path constant = run.paths.colmap_dir / "fixed-cameras.txt";
    TRY(media::write_working_file(constant, join(cameras, "\n")));
    command.image_list = list;
    command.input_model = base;
    command.constant_cameras = constant;
    command.fix_existing_frames = true;
  }
  return command;
}

bool take_reconstruction_fallback(Run& run) {
  auto& plan = run.inputs().execution_plan;
  if (!plan || !plan->fallback.allow_algorithm_fallback ||
      plan->fallback.reconstruction_fallbacks_used > 0)
    return false;
  plan->fallback.reconstruction_fallbacks_used = 1;
  plan->reconstruction.value = FullReconstruction();
  // The new model stands in a space of its own, where the old splats would lie anywhere.
  plan->training_seed.value = SparsePointsSeed();
  if (ReshootRecipe* recipe = reshoot_recipe(run.state)) {
    ++recipe->reconstruction_fallbacks;
    recipe->actual = {ReconstructionMode::kFull, TrainingMode::kCold};
  }
  run.report(PipelineStage::kReconstructing, "当前方案未能完成，正在自动改用更耗时的方案。");
  return true;
}

Result<> reconstruct(Run& run) {
  while (true) {
    TRY(run_mapper(run));
    const auto found = TRY(reconstruction::inspect_sparse_model_output(
        mapper_output(run), count_pictures(run.inputs().sources), run.cancel()));
    if (TRY(keeps_frozen_frame(run, found.model)))
      return reconstruction::write_colmap_model_binary(
          TRY(reconstruction::load_validated_sparse_model(found.model)), run.authoritative_model());
    if (!take_reconstruction_fallback(run))
      return fail(FailureName::kUnconnectedCaptures,
                  "Reshoot reconstruction changed the frozen source coordinate frame");
    TRY(save_checkpoint(run));
  }
}

}  // namespace torvane::pipeline
