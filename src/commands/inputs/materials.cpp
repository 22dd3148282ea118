#include "commands/inputs/materials.h"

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

Result<CaptureAnalysis> look_at(const CaptureInput& material, const MaterialsQuestion& question,
                                const Services& services) {
  process::RunContext run{.cancel = services.closing};
  return pipeline::look_at_capture(services.engines, material, question.quality,
                                   question.generation_policy, run);
}

// What doesn't depend on a single capture. One that has vanished is refused where it is looked at.
Result<std::vector<CaptureInput>> requested_materials(const MaterialsQuestion& question) {
  const auto* all = std::get_if<pipeline::CaptureInputs>(&question.inputs.value);
  pipeline::GenerationInputs present = question.inputs;
  if (all)
    std::erase_if(
        std::get<pipeline::CaptureInputs>(present.value).items,
        [](const CaptureInput& material) { return pipeline::has_vanished(material.source); });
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

JSON_RECORD(MaterialsQuestion, required("inputs", &MaterialsQuestion::inputs),
            required("quality", &MaterialsQuestion::quality),
            optional("generationPolicy", &MaterialsQuestion::generation_policy),
            optional("sourceImageCount", &MaterialsQuestion::source_image_count),
            optional("gpuSelection", &MaterialsQuestion::gpu_selection),
            defaulted("isAdded", &MaterialsQuestion::is_added));
JSON_RECORD(MaterialsInspection, required("materials", &MaterialsInspection::materials),
            required("errors", &MaterialsInspection::errors),
            required("questions", &MaterialsInspection::questions),
            required("titles", &MaterialsInspection::titles));
JSON_RECORD(MaterialGpsQuestion, required("item", &MaterialGpsQuestion::item),
            required("identity", &MaterialGpsQuestion::identity));
JSON_RECORD(ImageGpsQuestion, required("path", &ImageGpsQuestion::path),
            required("sourceIdentity", &ImageGpsQuestion::source_identity));

Result<MaterialsInspection> inspect_material_inputs(Services& services,
                                                    const MaterialsQuestion& question) {
  MaterialsInspection found;
  for (const CaptureInput& material : TRY(requested_materials(question))) {
    if (auto title = pipeline::phone_title(material.source))
      found.titles[material.id] = *std::move(title);
    auto analysis = look_at(material, question, services);
    if (!analysis) {
      found.errors[material.id] = wording::text_with_facts(analysis.error());
      continue;
    }
    found.questions[material.id] = pipeline::capture_questions(*analysis, question.is_added);
    found.materials.push_back(*std::move(analysis));
  }
  return found;
}

Result<std::optional<pipeline::RuntimeEstimate>> estimate_material_inputs(
    Services& services, const MaterialsQuestion& question) {
  std::vector<CaptureInput> usable;
  std::vector<CaptureAnalysis> analyses;
  for (const CaptureInput& material : TRY(requested_materials(question))) {
    auto analysis = look_at(material, question, services);
    if (!analysis) continue;
    usable.push_back(material);
    analyses.push_back(*std::move(analysis));
  }
  return pipeline::estimate_materials_generation_time(
      usable, analyses, question.quality, TRY(training_card(services, question.gpu_selection)),
      question.source_image_count.value_or(0));
}

Result<bool> detect_material_gps(Services&, const MaterialGpsQuestion& question) {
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
