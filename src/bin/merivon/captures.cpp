#include "bin/merivon/captures.h"

#include "base/failure_name.h"
#include "bin/merivon/questions.h"
#include "json/json.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/inputs/request_validation.h"
#include "platform/files.h"

namespace torvane::merivon {
namespace {

using pipeline::CaptureAnalysis;
using pipeline::CaptureInput;
using pipeline::CaptureInputs;
using pipeline::GenerationInputs;

Result<GenerationInputs> read_manifest(const Path& manifest) {
  if (platform::is_folder(manifest))
    return fail(named(FailureName::kUnreadableList, Error::io(EISDIR, manifest))
                    .with_advice("这是一个文件夹。要使用其中的图片，请不写 --input-manifest。"));
  auto inputs = json::read<GenerationInputs>(TRY(platform::read_file(manifest)));
  if (inputs) return inputs;
  return fail(named(FailureName::kUnreadableList, inputs.error())
                  .with_advice("请更正它，然后再试一次：" + inputs.error().detail())
                  .about(manifest));
}

Result<GenerationInputs> named_inputs(const Generate& request) {
  if (const auto& manifest = request.input_manifest) return read_manifest(*manifest);
  if (request.colmap_model) {
    return GenerationInputs{pipeline::ReconstructionInput{
        {.model = *request.colmap_model, .images = *request.images, .database = request.database}}};
  }
  return GenerationInputs{CaptureInputs{TRY(pipeline::classify_input_paths(request.input))}};
}

void take_findings(CaptureInput& capture, const CaptureAnalysis& analysis) {
  capture.identity = analysis.identity;
  const auto projection =
      media::resolve_input_projection_choice(capture.projection, analysis.projection_detection);
  if (projection) capture.projection = *projection;
}

void take_answers(CaptureInput& capture, const Generate& request) {
  if (request.image_order) {
    capture.image_matching_strategy = *request.image_order;
    capture.confirmed_image_order = true;
  }
  if (request.accept_small_image_warning || request.base_project)
    capture.confirmed_small_images = true;
  if (request.camera_relation) capture.camera_relation = request.camera_relation;
}

}  // namespace

Result<Captures> inspect_captures(const Generate& request, const Console& console) {
  Captures captures{.policy = TRY(policy_from_args(request.policy)), .quality = request.quality};
  console.run.report({.message = "Looking at the captures"});
  GenerationInputs inputs = TRY(named_inputs(request));
  TRY(pipeline::refuse_colmap_inputs(inputs));
  TRY(pipeline::make_input_paths_absolute(inputs));
  TRY(pipeline::list_distinct_paths(inputs));

  captures.inputs = std::get<CaptureInputs>(std::move(inputs.value));
  for (CaptureInput& capture : captures.inputs.items) {
    if (request.video_projection != VideoProjection::kAuto)
      capture.projection = request.video_projection;
    const auto looked_at = pipeline::look_at_capture(console.engines, capture, captures.quality,
                                                     captures.policy, console.run);
    const Path path = pipeline::primary_input_path({CaptureInputs{{capture}}});
    if (!looked_at && captures.inputs.items.size() > 1 && !looked_at.error().is_cancelled())
      return fail(looked_at.error().about(path));
    if (!looked_at) return fail(looked_at.error());
    captures.analyses.push_back(*looked_at);
  }
  for (size_t i = 0; i < captures.analyses.size(); ++i) {
    take_findings(captures.inputs.items[i], captures.analyses[i]);
    take_answers(captures.inputs.items[i], request);
  }
  for (const auto& warning : pipeline::capture_warnings(captures.inputs.items, captures.analyses))
    console.progress.warn(warning);
  return captures;
}

Result<> check_captures(const Generate& request, const Captures& captures, const Console& console) {
  const auto valid = pipeline::validate_generation_inputs(
      console.engines, {captures.inputs}, {.policy = captures.policy, .quality = captures.quality},
      console.run);
  if (valid) return {};
  const Error& refusal = valid.error();
  if (is_named(refusal, FailureName::kPanorama))
    return fail(refusal.with_advice("Leave --video-projection away, or say equirectangular."));
  const auto open = open_questions(request, captures);
  const auto asked =
      std::ranges::find_if(open, [&](FailureName question) { return is_named(refusal, question); });
  return fail(asked == open.end() ? refusal : refusal.with_advice(options_for(open, *asked)));
}

}  // namespace torvane::merivon
