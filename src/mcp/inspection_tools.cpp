#include "mcp/inspection_tools.h"

#include "json/json.h"
#include "json/record.h"
#include "mcp/arguments.h"
#include "mcp/gps_status.h"
#include "mcp/gpu_choice.h"
#include "mcp/questions.h"
#include "mcp/words.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/reshoot/base_project/capture_probe.h"
#include "project/default_gpu.h"

namespace torvane::mcp {

JSON_RECORD(InspectReshootRequest, kRefuseUnknown,
            required("source_project_id", &InspectReshootRequest::base_project_id),
            required("input_path", &InspectReshootRequest::input_path),
            required("quality", &InspectReshootRequest::quality));

namespace {

using json::Array;
using json::Object;
using json::Value;

media::FramePlan frame_plan(const pipeline::CaptureAnalysis& capture) {
  const auto& images = capture.image_sequence;
  return images ? media::plan_image_set(images->image_count) : capture.plan.value();
}

template <class T>
Result<Value> value_for_agent(const T& analysis) {
  Value value = TRY(json::to_value(analysis));
  if (Value* detection = value.find("projectionDetection")) {
    detection->erase("previewJpeg");
    detection->erase("sourceIdentity");  // which is told beside it
  }
  value.erase("legacyIdentity");
  value.erase("warnings");  // they are told in English
  value.erase("beside");
  return value;
}

Result<Value> estimate(const Inspection& found, const process::GpuDeviceList& cards) {
  const auto settings = TRY(project::load_app_settings()).hardware;
  auto estimate = pipeline::estimate_materials_generation_time(
      found.captures, found.analyses, found.quality, project::default_card(settings, cards),
      found.project ? found.project->source_image_count : 0);
  if (estimate) estimate->basis = in_english(estimate->basis);
  return json::to_value(estimate);
}

// What both answers have in common.
ServiceResult<Value> describe(const Inspection& found, const process::GpuDeviceList& cards) {
  Value answer = Object{{"preflight_id", found.preflight_id.text()},
                        {"input_source_identity", found.identity},
                        {"plan_is_estimate", true},
                        {"max_splats", nullptr},
                        {"gpu", describe_cards(cards)}};
  answer.set("source", TRY(json::to_value(found.project)));
  answer.set("generation_policy", TRY(json::to_value(found.policy)));
  answer.set("questions", TRY(open_questions(found, {})));
  Array warnings;
  for (const std::string& warning : pipeline::capture_warnings(found.captures, found.analyses))
    warnings.emplace_back(in_english(warning));
  answer.set("warnings", std::move(warnings));
  return answer;
}

ServiceResult<Value> inspect_path(const AgentContext& context, const tasks::InspectPath& request) {
  const Inspection found = TRY(inspect(context, request));
  const auto cards = TRY(find_cards(context));
  Value answer = TRY(describe(found, cards));
  const auto& capture = found.analyses[0];
  Value input = TRY(value_for_agent(pipeline::InputAnalysis{
      .input_type = capture.video ? ProjectInputType::kVideo : ProjectInputType::kImages,
      .video = capture.video,
      .image_sequence = capture.image_sequence,
      .projection_detection = capture.projection_detection}));
  Value plan = Object();
  plan.set("plan", TRY(json::to_value(frame_plan(capture))));
  plan.set("estimate", TRY(estimate(found, cards)));
  answer.set("input", std::move(input));
  answer.set("plan", std::move(plan));
  answer.set("gps",
             gps_status(pipeline::primary_input_path({pipeline::CaptureInputs{found.captures}}),
                        found.identity));
  return answer;
}

ServiceResult<Value> inspect_captures(const AgentContext& context,
                                      const tasks::InspectCaptures& request) {
  const Inspection found = TRY(inspect(context, request));
  const auto cards = TRY(find_cards(context));
  Value answer = TRY(describe(found, cards));
  Array captures;
  uint64_t frames = 0;
  for (const auto& capture : found.analyses) {
    captures.push_back(TRY(value_for_agent(capture)));
    frames += frame_plan(capture).estimated_frames;
  }
  Value input = Object{{"materials", std::move(captures)}, {"colmap", nullptr}};
  input.set(
      "inputs",
      TRY(json::to_value(pipeline::GenerationInputs{pipeline::CaptureInputs{found.captures}})));
  answer.set("input", std::move(input));
  answer.set("plan", Object{{"estimated_frames", frames}});
  answer.set("estimate", TRY(estimate(found, cards)));
  answer.set("gps", Object{{"status", "pending"}});
  return answer;
}

}  // namespace

ServiceResult<Value> inspect_generation_input(const AgentContext& context, const Value& given) {
  const Value arguments = TRY(capture_arguments(given));
  if (arguments.find("inputs"))
    return inspect_captures(context, TRY(read_arguments<tasks::InspectCaptures>(arguments)));
  return inspect_path(context, TRY(read_arguments<tasks::InspectPath>(arguments)));
}

ServiceResult<Value> inspect_reshoot_input(const AgentContext& context,
                                           const InspectReshootRequest& request) {
  const Inspection found =
      TRY(inspect(context, tasks::InspectPath{.input_path = request.input_path,
                                              .quality = request.quality,
                                              .base_project_id = request.base_project_id}));
  const auto cards = TRY(find_cards(context));
  const auto settings = TRY(project::load_app_settings()).hardware;
  const bool images = !found.analyses[0].video;
  process::RunContext run = context.caller().context();
  auto probe = TRY(pipeline::analyze_reshoot_materials(
      context.engines,
      {.base_project_id = request.base_project_id,
       .path = pipeline::primary_input_path({pipeline::CaptureInputs{found.captures}}),
       .input_type = images ? ReshootInputType::kImages : ReshootInputType::kVideo,
       .quality = request.quality,
       .policy = found.policy,
       .card = project::default_card(settings, cards)},
      run));
  probe.estimate.basis = in_english(probe.estimate.basis);
  Value input = TRY(value_for_agent(probe));
  input.set(images ? "duration" : "imageCount", nullptr);
  Value answer = Object{{"input", std::move(input)}};
  answer.set("source", TRY(json::to_value(found.project)));
  return answer;
}

}  // namespace torvane::mcp
