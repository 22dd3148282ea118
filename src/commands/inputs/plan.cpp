#include "commands/inputs/plan.h"

#include "commands/settings/graphics_cards.h"
#include "json/record.h"
#include "pipeline/inputs/input_paths.h"
#include "platform/files.h"
#include "project/document.h"
#include "project/folders.h"

namespace torvane::commands {
namespace {

// What ffprobe said of the latest video that it couldn't read. The user may be asked for it.
Result<Path> write_probe_log(const Services& services, const Path& video, const Error& error) {
  const Path folder = TRY(project::app_data_dir()) / "logs";
  TRY(platform::create_folders(folder));
  const Path log = folder / "ffprobe-probe-latest.log";
  TRY(project::write_project_json_atomically(
      log, fmt::format("executable: {}\ninput: {}\n{}\n", shown(services.engines.ffprobe),
                       shown(video), error.text())));
  return log;
}

std::unexpected<Error> with_probe_log(const Services& services, const Path& input,
                                      const Error& error) {
  if (platform::is_folder(input) || error.is_cancelled()) return fail(error);
  const auto log = write_probe_log(services, input, error);
  return fail(error.with_context(log ? "Diagnostic log: " + shown(*log)
                                     : "Could not save diagnostic log: " + log.error().text()));
}

}  // namespace

JSON_RECORD(AnalyzeInput, required("path", &AnalyzeInput::path));
JSON_RECORD(ProbeAndPlan, required("path", &ProbeAndPlan::path),
            required("quality", &ProbeAndPlan::quality),
            optional("inputAnalysis", &ProbeAndPlan::input_analysis),
            optional("generationPolicy", &ProbeAndPlan::generation_policy),
            optional("videoAnalysis", &ProbeAndPlan::video_analysis));
JSON_RECORD(ProbePlanResult,
            nullable("projectionDetection", &ProbePlanResult::projection_detection),
            required("inputType", &ProbePlanResult::input_type),
            nullable("video", &ProbePlanResult::video),
            nullable("imageSequence", &ProbePlanResult::image_sequence),
            required("plan", &ProbePlanResult::plan),
            required("estimate", &ProbePlanResult::estimate));

Result<pipeline::InputAnalysis> analyze_input(Services& services, const AnalyzeInput& question) {
  process::RunContext run{.cancel = services.closing};
  auto found = pipeline::analyze_material_source(services.engines, question.path, run);
  if (!found) return with_probe_log(services, question.path, found.error());
  return found;
}

Result<ProbePlanResult> probe_and_plan(Services& services, const ProbeAndPlan& question) {
  const auto policy = question.generation_policy.value_or(presets::GenerationPolicy());
  TRY(presets::validate_generation_policy(policy));
  process::RunContext run{.cancel = services.closing};
  // The plan looks at the video, too.
  const auto& known = question.input_analysis;
  TRY(pipeline::recall_video(
      known && known->video && known->projection_detection
          ? pipeline::VideoAnalysis{*known->video, *known->projection_detection}
          : question.video_analysis,
      question.path));
  auto found = pipeline::reuse_or_analyze_material(services.engines, question.input_analysis,
                                                   question.path, run);
  if (!found) return with_probe_log(services, question.path, found.error());

  const auto inputs = pipeline::single_input(question.path);
  const auto& materials = std::get<pipeline::MaterialInputs>(inputs.value).items;
  const auto analysis = TRY(
      pipeline::analyze_material(services.engines, materials[0], question.quality, policy, run));
  const auto estimate = pipeline::estimate_materials_generation_time(
      materials, {analysis}, question.quality, TRY(training_card(services)));
  const auto& images = found->image_sequence;
  return ProbePlanResult{
      .projection_detection = std::move(found->projection_detection),
      .input_type = found->input_type,
      .video = found->video,
      .image_sequence = images,
      .plan = images ? media::plan_image_set(images->image_count) : analysis.plan.value(),
      .estimate = estimate.value_or(pipeline::RuntimeEstimate())};
}

}  // namespace torvane::commands
