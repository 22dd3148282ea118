#include "commands/inputs/plan.h"

#include "commands/settings/graphics_cards.h"
#include "json/record.h"
#include "pipeline/inputs/input_paths.h"

namespace torvane::commands {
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
  return pipeline::analyze_capture_files(services.engines, question.path, run);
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
  auto found = TRY(pipeline::reuse_or_analyze_capture(services.engines, question.input_analysis,
                                                      question.path, run));

  const auto inputs = pipeline::single_input(question.path);
  const auto& captures = std::get<pipeline::CaptureInputs>(inputs.value).items;
  const auto analysis =
      TRY(pipeline::analyze_capture(services.engines, captures[0], question.quality, policy, run));
  const auto estimate = pipeline::estimate_materials_generation_time(
      captures, {analysis}, question.quality, TRY(training_card(services)));
  const auto& images = found.image_sequence;
  return ProbePlanResult{
      .projection_detection = std::move(found.projection_detection),
      .input_type = found.input_type,
      .video = found.video,
      .image_sequence = images,
      .plan = images ? media::plan_image_set(images->image_count) : analysis.plan.value(),
      .estimate = estimate.value_or(pipeline::RuntimeEstimate())};
}

}  // namespace torvane::commands
