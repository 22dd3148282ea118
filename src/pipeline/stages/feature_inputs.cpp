#include "pipeline/stages/feature_inputs.h"

#include <set>

#include "base/text.h"
#include "media/pictures/image_projection.h"
#include "platform/files.h"
#include "reconstruction/colmap/model_files.h"

namespace torvane::pipeline {
namespace {

std::string shortened(std::string_view name) { return std::string(first_characters(name, 180)); }

std::unexpected<Error> refuse(std::string_view reason, std::string_view name) {
  return fail(fmt::format("COLMAP feature mask preflight: {}; image={}", reason, shortened(name)));
}

// Says which file of which picture it was. An I/O error stays one.
template <class T>
Result<T> checked(Result<T> result, std::string_view role, std::string_view name) {
  if (result || result.error().is_cancelled()) return result;
  const std::string context =
      fmt::format("COLMAP feature mask preflight; role={}; image={}", role, shortened(name));
  if (result.error().io_kind()) return fail(result.error().with_io_context(context));
  return fail(context + ": " + result.error().detail());
}

Result<std::optional<Path>> find_mask(const FeatureInputs& inputs, const std::string& name) {
  const std::string mask = name + ".png";
  const auto status = platform::link_status(inputs.masks / mask);
  if (!status && status.error().is_not_found()) return std::nullopt;
  if (!status) return fail(status.error());
  return TRY(reconstruction::resolve_contained_file(inputs.masks, mask));
}

Result<media::PictureSize> stored_size(const Path& picture) {
  return TRY(media::read_image_projection_info(picture)).stored_size;
}

}  // namespace

Result<bool> check_feature_inputs(const FeatureInputs& inputs, const CancelToken& cancel) {
  if (inputs.names.empty()) return refuse("empty feature image group", "");
  struct Files {
    Path image;
    std::optional<Path> mask;
  };
  std::vector<Files> files;
  std::set<std::string_view> seen;
  for (const std::string& name : inputs.names) {
    TRY(cancel.check());
    if (!reconstruction::is_safe_image_name(name)) return refuse("unsafe feature image name", name);
    if (!seen.insert(name).second) return refuse("duplicate feature image name", name);
    Files found;
    found.image =
        TRY(checked(reconstruction::resolve_contained_file(inputs.images, name), "image", name));
    found.mask = TRY(checked(find_mask(inputs, name), "mask", name));
    files.push_back(std::move(found));
  }

  const auto has_mask = [](const Files& found) { return found.mask.has_value(); };
  const auto without_mask = std::ranges::find_if_not(files, has_mask);
  const bool has_masks = std::ranges::any_of(files, has_mask);
  if (!has_masks && !inputs.masks_required) return false;
  if (without_mask != files.end())
    return refuse("required mask is missing", inputs.names[without_mask - files.begin()]);
  for (size_t i = 0; i < files.size(); ++i) {
    TRY(cancel.check());
    const std::string& name = inputs.names[i];
    const auto image = TRY(checked(stored_size(files[i].image), "image header", name));
    const auto mask = TRY(checked(stored_size(*files[i].mask), "mask header", name));
    if (image != mask) return refuse("mask dimensions differ from the prepared image", name);
  }
  return true;
}

}  // namespace torvane::pipeline
