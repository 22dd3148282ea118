#include "pipeline/inputs/generation_inputs.h"

#include "json/record.h"

namespace torvane::pipeline {

JSON_RECORD(VideoFile, required("path", &VideoFile::path));

JSON_RECORD(ImageFolder, required("path", &ImageFolder::path));

JSON_RECORD(ImageFiles, required("paths", &ImageFiles::paths));

JSON_TAGGED(InputSource, "kind", "video", "imageFolder", "images");

JSON_RECORD(MaterialInput, kRefuseUnknown, required("id", &MaterialInput::id),
            required("source", &MaterialInput::source),
            nullable("identity", &MaterialInput::identity),
            defaulted("projection", &MaterialInput::projection),
            defaulted("imageMatchingStrategy", &MaterialInput::image_matching_strategy),
            nullable("cameraRelation", &MaterialInput::camera_relation),
            defaulted("confirmedSmallImages", &MaterialInput::confirmed_small_images),
            defaulted("confirmedImageOrder", &MaterialInput::confirmed_image_order),
            nullable("frameRemovalFps", &MaterialInput::frame_removal_fps));

JSON_RECORD(MaterialInputs, kRefuseUnknown, required("items", &MaterialInputs::items));

JSON_RECORD(ReconstructionInput, kRefuseUnknown, required("input", &ReconstructionInput::input));

JSON_TAGGED(GenerationInputs, text_only("mode"), "materials", "colmap");

const MaterialInput* find_material(const GenerationInputs& inputs, std::string_view id) {
  const auto* materials = std::get_if<MaterialInputs>(&inputs.value);
  if (!materials) return nullptr;
  const auto found = std::ranges::find(materials->items, id, &MaterialInput::id);
  return found == materials->items.end() ? nullptr : &*found;
}

}  // namespace torvane::pipeline
