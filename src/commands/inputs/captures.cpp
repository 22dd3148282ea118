#include "commands/inputs/captures.h"

#include "commands/settings/graphics_cards.h"
#include "json/record.h"
#include "pipeline/gps/true_scale.h"
#include "pipeline/inputs/input_paths.h"
#include "pipeline/inputs/phone_title.h"
#include "pipeline/inputs/request_validation.h"
#include "platform/files.h"
#include "wording/failure.h"

namespace torvane::commands {
namespace {

using pipeline::CaptureAnalysis;
using pipeline::CaptureInput;

Result<CaptureAnalysis> look_at(const CaptureInput& capture, const CapturesQuestion& question,
                                const Services& services) {
  process::RunContext run{.cancel = services.closing};
  return pipeline::look_at_capture(services.engines, capture, question.quality,
                                   question.generation_policy, run);
}

// What doesn't depend on a single capture. One that has vanished is refused where it is looked at.
Result<std::vector<CaptureInput>> requested_captures(const CapturesQuestion& question) {
  const auto* all = std::get_if<pipeline::CaptureInputs>(&question.inputs.value);
  pipeline::GenerationInputs present = question.inputs;
  if (all)
    std::erase_if(
        std::get<pipeline::CaptureInputs>(present.value).items,
        [](const CaptureInput& capture) { return pipeline::has_vanished(capture.source); });
  const bool none_is_left =
      all && !all->items.empty() && pipeline::primary_input_path(present).empty();
  if (!none_is_left) {
    TRY(pipeline::list_distinct_paths(present));
    TRY(pipeline::refuse_colmap_inputs(present));
  }
  TRY(presets::validate_generation_policy(
      question.generation_policy.value_or(presets::GenerationPolicy())));
  return all->items;
}

}  // namespace

JSON_RECORD(CapturesQuestion, required("inputs", &CapturesQuestion::inputs),
            required("quality", &CapturesQuestion::quality),
            optional("generationPolicy", &CapturesQuestion::generation_policy),
            optional("sourceImageCount", &CapturesQuestion::source_image_count),
            optional("gpuSelection", &CapturesQuestion::gpu_selection),
            defaulted("isAdded", &CapturesQuestion::is_added));
JSON_RECORD(CapturesInspection, required("materials", &CapturesInspection::captures),
            nullable("colmap", &CapturesInspection::colmap),
            required("errors", &CapturesInspection::errors),
            sparse("errorFacts", &CapturesInspection::error_facts),
            required("questions", &CapturesInspection::questions),
            required("titles", &CapturesInspection::titles));
JSON_RECORD(CaptureGpsQuestion, required("item", &CaptureGpsQuestion::item),
            required("identity", &CaptureGpsQuestion::identity));
JSON_RECORD(ImageGpsQuestion, required("path", &ImageGpsQuestion::path),
            required("sourceIdentity", &ImageGpsQuestion::source_identity));

Result<CapturesInspection> inspect_material_inputs(Services& services,
                                                   const CapturesQuestion& question) {
  CapturesInspection found;
  for (const CaptureInput& capture : TRY(requested_captures(question))) {
    if (auto title = pipeline::phone_title(capture.source))
      found.titles[capture.id] = *std::move(title);
    auto analysis = look_at(capture, question, services);
    if (!analysis) {
      found.errors[capture.id] = analysis.error().text();
      found.error_facts[capture.id] = analysis.error().facts();
      continue;
    }
    found.questions[capture.id] = pipeline::capture_questions(*analysis, question.is_added);
    found.captures.push_back(*std::move(analysis));
  }
  return found;
}

Result<std::optional<pipeline::RuntimeEstimate>> estimate_material_inputs(
    Services& services, const CapturesQuestion& question) {
  std::vector<CaptureInput> usable;
  std::vector<CaptureAnalysis> analyses;
  for (const CaptureInput& capture : TRY(requested_captures(question))) {
    auto analysis = look_at(capture, question, services);
    if (!analysis) continue;
    usable.push_back(capture);
    analyses.push_back(*std::move(analysis));
  }
  return pipeline::estimate_materials_generation_time(
      usable, analyses, question.quality, TRY(training_card(services, question.gpu_selection)),
      question.source_image_count.value_or(0));
}

Result<bool> detect_material_gps(Services&, const CaptureGpsQuestion& question) {
  const pipeline::CaptureFiles& source = question.item.source;
  if (std::holds_alternative<pipeline::VideoFile>(source.value)) return false;
  const std::vector<Path> photos = TRY(pipeline::list_capture_files(source));
  std::vector<pipeline::GpsRecord> records;
  for (const media::GpsFix& fix : media::sample_gps_fixes(photos)) records.push_back({.fix = fix});
  const auto origin = pipeline::choose_gps_origin({}, records);
  return origin && pipeline::has_metric_gps_reference(records, *origin);
}

Result<bool> detect_image_gps(Services&, const ImageGpsQuestion& question) {
  return media::read_gps_metadata(question.path).has_value();
}

}  // namespace torvane::commands
