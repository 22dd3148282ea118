#include "mcp/inspection_tools.h"

#include "json/json.h"
#include "json/record.h"
#include "mcp/arguments.h"
#include "mcp/gps_status.h"
#include "mcp/gpu_choice.h"
#include "mcp/questions.h"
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
Result<Value> without_preview(const T& analysis) {
  Value value = TRY(json::to_value(analysis));
  if (Value* detection = value.find("projectionDetection")) detection->erase("previewJpeg");
  return value;
}

Result<Value> estimate(const Inspection& found, const process::GpuDeviceList& cards) {
  const auto settings = TRY(project::load_app_settings()).hardware;
  return json::to_value(pipeline::estimate_materials_generation_time(
      found.captures, found.analyses, found.quality, project::default_card(settings, cards),
      found.project ? found.project->source_image_count : 0));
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
  return answer;
}

ServiceResult<Value> inspect_path(const AgentContext& context, const tasks::InspectPath& request) {
  const Inspection found = TRY(inspect(context, request));
  const auto cards = TRY(find_cards(context));
  Value answer = TRY(describe(found, cards));
  const auto& capture = found.analyses[0];
  const Value input = TRY(without_preview(pipeline::InputAnalysis{
      .input_type = capture.video ? ProjectInputType::kVideo : ProjectInputType::kImages,
      .video = capture.video,
      .image_sequence = capture.image_sequence,
      .projection_detection = capture.projection_detection}));
  Value plan = input;
  plan.set("plan", TRY(json::to_value(frame_plan(capture))));
  plan.set("estimate", TRY(estimate(found, cards)));
  answer.set("input", input);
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
    captures.push_back(TRY(without_preview(capture)));
    for (const char* more : {"warnings", "beside"}) captures.back().erase(more);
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

ServiceResult<Value> inspect_generation_input(const AgentContext& context, const Value& arguments) {
  TRY(check_capture_choice(arguments));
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
  const auto probe = TRY(pipeline::analyze_reshoot_materials(
      context.engines,
      {.base_project_id = request.base_project_id,
       .path = pipeline::primary_input_path({pipeline::CaptureInputs{found.captures}}),
       .input_type = images ? ReshootInputType::kImages : ReshootInputType::kVideo,
       .quality = request.quality,
       .policy = found.policy,
       .card = project::default_card(settings, cards)},
      run));
  Value input = TRY(without_preview(probe));
  Value answer = Object{{"input", std::move(input)}};
  answer.set("source", TRY(json::to_value(found.project)));
  return answer;
}

}  // namespace torvane::mcp
