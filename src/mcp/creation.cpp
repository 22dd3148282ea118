#include "mcp/creation.h"

#include "json/json.h"
#include "mcp/arguments.h"
#include "mcp/gpu_choice.h"
#include "mcp/questions.h"
#include "mcp/task_view.h"
#include "pipeline/inputs/capture_questions.h"
#include "pipeline/inputs/input_paths.h"
#include "project/app_settings.h"
#include "tasks/requests/generation_choices.h"

namespace torvane::mcp {
namespace {

using json::Object;
using json::Value;
using presets::GenerationPolicy;
using tasks::AllAnswers;
using tasks::TaskRecord;

// What an agent asks for, in whichever form it has come.
struct Order {
  std::variant<tasks::InspectPath, tasks::InspectCaptures> subject;
  std::string client_request_id;
  std::optional<Uuid> preflight_id;
  std::optional<std::string> input_source_identity;
  std::optional<pipeline::ReshootOptions> options;  // in the older form, with the answers in it
  AllAnswers answers;
  std::optional<process::GpuSelection> gpu;
  // What makes two orders the same, however many inspections lie between them. The task keeps it.
  Value intent;
  // What a task from before may have kept in its place.
  std::function<bool(const TaskRecord&)> is_older_form;
};

Value without_inspection(Value request) {
  request.erase("preflight_id");
  request.erase("client_request_id");
  return request;
}

ServiceResult<std::optional<TaskRecord>> find_made(const AgentContext& context,
                                                   const Order& order) {
  for (TaskRecord& task : TRY(context.tasks.list())) {
    if (task.client_request_id != order.client_request_id) continue;
    const auto& saved = task.request_parameters;
    const Value* intent = saved ? saved->find("mcp_intent") : nullptr;
    if ((intent && json::equivalent(*intent, order.intent)) || order.is_older_form(task))
      return std::move(task);
    return fail("IDEMPOTENCY_CONFLICT",
                "client_request_id already identifies different parameters");
  }
  return std::nullopt;
}

// The agent and the user speak of the same files as this inspection.
ServiceResult<> check_same_inspection(const Order& order, const Inspection& found) {
  const auto has = [&](const std::string& id) {
    return std::ranges::find(found.captures, id, &pipeline::CaptureInput::id) !=
           found.captures.end();
  };
  for (const auto& [id, answers] : order.answers.inputs)
    if (!has(id)) return fail("INPUT_CHANGED", "Answers refer to another input");
  const bool other_id = order.preflight_id.value_or(found.preflight_id) != found.preflight_id;
  const bool other_files = order.input_source_identity.value_or(found.identity) != found.identity;
  if ((other_id || other_files) && !found.single_path)
    return fail("INPUT_CHANGED", "Input or configuration changed; inspect and confirm again");
  if (other_id)
    return fail("INPUT_CHANGED", "Preflight is stale or expired; inspect and confirm again.");
  if (other_files) return fail("INPUT_CHANGED", "Input changed; inspect and confirm again.");
  const auto& options = order.options;
  if (options && (!found.project || options->source_identity != found.project->source_identity ||
                  options->input_identity != found.identity))
    return fail("INPUT_CHANGED", "Reshoot source or input changed; inspect again.");
  return {};
}

ServiceResult<> check_answered(const Order& order, const Inspection& found) {
  if (found.single_path && order.answers.about("input").input_projection == VideoProjection::kAuto)
    return fail("INVALID_ARGUMENT", "Projection answers must be explicit");
  auto questions = TRY(open_questions(found, order.answers));
  if (questions.empty()) return {};
  ServiceError error = ServiceError::of(
      "CONFIRMATION_REQUIRED",
      found.single_path ? "Collect the missing answers from the user before creating a task."
                        : "Ask the user the pending input questions before creating a task");
  error.details = TRY(json::compact_text(Value(Object{{"preflight_id", found.preflight_id.text()},
                                                      {"input_source_identity", found.identity},
                                                      {"questions", std::move(questions)}})));
  return std::unexpected(std::move(error));
}

// The capture with all that is known of it now.
pipeline::CaptureInput settle(const pipeline::CaptureInput& given,
                              const pipeline::CaptureAnalysis& analysis,
                              const tasks::CaptureAnswers& answers, bool is_added) {
  pipeline::CaptureInput capture = with_answers(given, analysis, answers);
  if (capture.projection == VideoProjection::kEquirectangular) capture.camera_relation.reset();
  const auto& images = analysis.image_sequence;
  const bool is_large = images && images->image_count > pipeline::kManyImages;
  capture.image_matching_strategy =
      is_large ? answers.image_order.value_or(capture.image_matching_strategy)
               : ImageMatchingStrategy::kExhaustive;
  capture.identity = analysis.identity;
  capture.confirmed_small_images |= is_added;
  return capture;
}

ServiceResult<std::vector<pipeline::CaptureInput>> settle_all(const Order& order,
                                                              const Inspection& found) {
  std::vector<pipeline::CaptureInput> settled;
  for (size_t i = 0; i < found.captures.size(); ++i) {
    const auto& capture = found.captures[i];
    settled.push_back(settle(capture, found.analyses[i], order.answers.about(capture.id),
                             found.project.has_value()));
  }
  const bool is_panorama = settled[0].projection == VideoProjection::kEquirectangular;
  const auto& detection = found.analyses[0].projection_detection;
  if (found.single_path && (is_panorama ? !detection.supported_erp : detection.confirmed_erp))
    return fail("INVALID_PROJECTION",
                "The selected projection is incompatible with this input or source project.");
  return settled;
}

Result<pipeline::ReshootOptions> reshoot_options(const Order& order, const Inspection& found,
                                                 const pipeline::CaptureInput& first) {
  pipeline::ReshootOptions options{.condition = *order.answers.model_condition,
                                   .allow_fallback = found.policy.auto_retry_enabled,
                                   .source_identity = found.project->source_identity,
                                   .input_identity = found.identity,
                                   .projection = VideoProjection::kPerspective};
  if (found.single_path) {
    options.projection = first.projection;
    options.camera_relation = first.camera_relation;
    options.image_matching_strategy = first.image_matching_strategy;
  } else {  // each capture has its own
    json::Array identities;
    for (const auto& analysis : found.analyses) identities.emplace_back(analysis.identity);
    options.input_identity = TRY(json::compact_text(Value(std::move(identities))));
  }
  return options;
}

ServiceResult<Value> parameters_of(const Order& order, const Inspection& found,
                                   const std::vector<pipeline::CaptureInput>& captures,
                                   const process::GpuSelection& gpu) {
  tasks::GenerationChoices choices{
      .inputs = pipeline::GenerationInputs{pipeline::CaptureInputs{captures}},
      .policy = found.policy,
      .gpu = gpu};
  if (found.project) {
    choices.base_project = found.project->project_id;
    choices.reshoot = TRY(reshoot_options(order, found, captures[0]));
  }
  Value parameters = TRY(tasks::request_parameters(choices));
  parameters.set("mcp_intent", order.intent);
  if (!found.single_path) return parameters;
  parameters.set("input_path", *order.intent.find("input_path"));
  parameters.set("quality", name_of(found.quality));
  parameters.set("videoProjection", name_of(captures[0].projection));
  parameters.set("videoSourceIdentity", found.identity);
  parameters.set("imageMatchingStrategy", name_of(captures[0].image_matching_strategy));
  return parameters;
}

ServiceResult<Value> carry_out(const AgentContext& context, const Order& order) {
  if (auto made = TRY(find_made(context, order))) return describe_task(context, *std::move(made));
  const auto gpu = TRY(choose_gpu(context, order.gpu, {}));
  const Inspection found = TRY(
      std::visit([&](const auto& subject) { return inspect(context, subject); }, order.subject));
  TRY(check_same_inspection(order, found));
  TRY(check_answered(order, found));
  const auto captures = TRY(settle_all(order, found));
  auto parameters = TRY(parameters_of(order, found, captures, gpu));
  const auto settings = TRY(project::load_app_settings());
  TaskRecord task = TRY(context.tasks.create(
      {.source = "mcp",
       .input_path = pipeline::primary_input_path({pipeline::CaptureInputs{captures}}),
       .projects_root = settings.projects_root,
       .client_request_id = order.client_request_id,
       .parameters = std::move(parameters),
       .quality = found.quality,
       .planner_enabled = settings.planner_enabled},
      context.caller()));
  return describe_task(context, std::move(task));
}

// The answers about a single path, as they are given for several captures.
AllAnswers answers_of(const tasks::CreateFromPath& request, bool with_image_order) {
  tasks::Answers answers = request.answers;
  const auto take = [](auto& answer, const auto& older) {
    if (!answer) answer = older;
  };
  if (const auto& options = request.reshoot_options) {
    take(answers.model_condition, options->condition);
    take(answers.camera_relation, options->camera_relation);
    take(answers.input_projection, options->projection);
    if (with_image_order) take(answers.image_order, options->image_matching_strategy);
  }
  return {.inputs = {{"input",
                      {.input_projection = answers.input_projection,
                       .small_images = answers.small_images,
                       .image_order = answers.image_order,
                       .camera_relation = answers.camera_relation}}},
          .model_condition = answers.model_condition};
}

// A task that was not made by this tool has kept nothing but what it was made from. Then the agent
// must not have said more either.
ServiceResult<Value> plain_parameters(const tasks::CreateFromPath& request) {
  Value plain =
      Object{{"input_path", shown(request.input_path)}, {"quality", name_of(request.quality)}};
  if (request.generation_policy)
    plain.set("generationPolicy", TRY(json::to_value(*request.generation_policy)));
  if (request.reshoot_options) {
    plain.set("reshootOptions", TRY(json::to_value(*request.reshoot_options)));
    plain.set("source_project_id", request.base_project_id->text());
  }
  return tasks::normalize_request_generation_policy(plain);
}

ServiceResult<Value> create_from_path(const AgentContext& context, const Value& arguments) {
  auto request = TRY(read_arguments<tasks::CreateFromPath>(arguments));
  if (request.reshoot_options && !request.base_project_id)
    return fail("INVALID_ARGUMENT", "reshoot_options requires source_project_id");
  TRY(check_client_request_id(request.client_request_id));
  const bool says_more =
      request.preflight_id || request.input_source_identity || request.answers != tasks::Answers();
  GenerationPolicy policy;
  if (request.reshoot_options) policy.auto_retry_enabled = request.reshoot_options->allow_fallback;
  policy = TRY(presets::current_policy(request.generation_policy.value_or(policy)));
  const Value plain = TRY(plain_parameters(request));  // with the policy as it was given
  request.generation_policy = policy;
  const bool with_image_order = arguments.at("/reshoot_options/imageMatchingStrategy");
  auto intent = without_inspection(TRY(json::to_value(request)));
  return carry_out(context,
                   {.subject = tasks::InspectPath{.input_path = request.input_path,
                                                  .quality = request.quality,
                                                  .generation_policy = request.generation_policy,
                                                  .base_project_id = request.base_project_id},
                    .client_request_id = request.client_request_id,
                    .preflight_id = request.preflight_id,
                    .input_source_identity = request.input_source_identity,
                    .options = request.reshoot_options,
                    .answers = answers_of(request, with_image_order),
                    .gpu = request.gpu_selection,
                    .intent = std::move(intent),
                    .is_older_form = [&](const TaskRecord& task) {
                      const auto saved = tasks::strip_policy_versions(task.request_parameters);
                      return !says_more && saved && json::equivalent(*saved, plain);
                    }});
}

ServiceResult<Value> create_from_captures(const AgentContext& context, const Value& arguments) {
  const auto request = TRY(read_arguments<tasks::CreateFromCaptures>(arguments));
  TRY(check_client_request_id(request.client_request_id));
  const auto policy =
      TRY(presets::current_policy(request.generation_policy.value_or(GenerationPolicy())));
  const Value as_given = without_inspection(arguments);
  Value intent = as_given;
  intent.set("generation_policy", TRY(json::to_value(policy)));
  return carry_out(context,
                   {.subject = tasks::InspectCaptures{.inputs = request.inputs,
                                                      .quality = request.quality,
                                                      .generation_policy = policy,
                                                      .base_project_id = request.base_project_id},
                    .client_request_id = request.client_request_id,
                    .preflight_id = request.preflight_id,
                    .input_source_identity = request.input_source_identity,
                    .answers = request.answers,
                    .gpu = request.gpu_selection,
                    .intent = std::move(intent),
                    .is_older_form = [&](const TaskRecord& task) {
                      const auto& saved = task.request_parameters;
                      const Value* kept = saved ? saved->find("mcp_intent") : nullptr;
                      return kept && json::equivalent(*kept, as_given);
                    }});
}

}  // namespace

ServiceResult<Value> create_generation_task(const AgentContext& context, const Value& arguments) {
  TRY(check_capture_choice(arguments));
  return arguments.find("inputs") ? create_from_captures(context, arguments)
                                  : create_from_path(context, arguments);
}

}  // namespace torvane::mcp
