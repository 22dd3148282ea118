#include "pipeline/inputs/generation_inputs.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(VideoFile, required("path", &VideoFile::path));

JSON_RECORD(ImageFolder, required("path", &ImageFolder::path));

JSON_RECORD(ImageFiles, required("paths", &ImageFiles::paths));

JSON_TAGGED(CaptureFiles, "kind", "video", "imageFolder", "images");

JSON_RECORD(CaptureInput, kRefuseUnknown, required("id", &CaptureInput::id),
            required("source", &CaptureInput::source),
            nullable("identity", &CaptureInput::identity),
            defaulted("projection", &CaptureInput::projection),
            defaulted("imageMatchingStrategy", &CaptureInput::image_matching_strategy),
            nullable("cameraRelation", &CaptureInput::camera_relation),
            defaulted("confirmedSmallImages", &CaptureInput::confirmed_small_images),
            defaulted("confirmedImageOrder", &CaptureInput::confirmed_image_order),
            nullable("frameRemovalFps", &CaptureInput::frame_removal_fps));

JSON_RECORD(CaptureInputs, kRefuseUnknown, required("items", &CaptureInputs::items));

JSON_RECORD(ReconstructionInput, kRefuseUnknown, required("input", &ReconstructionInput::input));

JSON_TAGGED(GenerationInputs, text_only("mode"), "materials", "colmap");

const CaptureInput* find_capture(const GenerationInputs& inputs, std::string_view id) {
  const auto* captures = std::get_if<CaptureInputs>(&inputs.value);
  if (!captures) return nullptr;
  const auto found = std::ranges::find(captures->items, id, &CaptureInput::id);
  return found == captures->items.end() ? nullptr : &*found;
}

}  // namespace torvane::pipeline
