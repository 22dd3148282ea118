// The model that the window shows.
#pragma once

#include "commands/bytes.h"
#include "commands/one_project.h"
#include "commands/services.h"
#include "reconstruction/colmap/photographed.h"
#include "reconstruction/splats/transform.h"

namespace torvane::commands {

struct GaussianPreview {
  std::string project_id;
  Path model_path;
  std::optional<Path> asset_path;  // what the page loads; a model outside its project has none
  std::string format = "ply";
  uint64_t file_size = 0;
  uint64_t splat_count = 0;
  std::optional<reconstruction::GaussianTransform> transform;
  std::optional<reconstruction::GaussianEditing> editing;
  std::optional<Path> edit_mask_asset_path;  // the deletion bitmap
  std::optional<Uuid> read_token;            // for read_gaussian_preview_chunk()
  std::optional<reconstruction::ReferenceView> reference_view;
  std::optional<std::string> reference_view_unavailable;
  // Nothing for imported models, and where no cameras are known.
  std::optional<reconstruction::Photographed> photographed;
  bool stands_upright = false;  // already in the file: the photos' GPS has placed it
  static const json::Type& json();
};
// Takes the place of the model that was shown before.
Result<GaussianPreview> prepare_gaussian_preview(Services& services, const OneProject& request);

struct PreviewChunk {
  std::optional<Uuid> preview_token;
  std::optional<uint64_t> offset;
  std::optional<uint64_t> length;  // at most 1,024,000, which is also what is meant without it
  static const json::Type& json();
};
Result<Bytes> read_gaussian_preview_chunk(Services& services, const PreviewChunk& chunk);

// False when somebody has changed the file since it was published, or the disk has damaged it.
// Reads the whole model. Imported models have nothing to be compared with.
Result<bool> is_model_as_published(Services& services, const OneProject& request);

// Ends also what was begun with the model. Refused while its export is being finished; a page or a
// video is finished all the same.
Result<> release_gaussian_preview(Services& services, const OneProject& request);

// Releases the preview for whoever holds `operation`.
Result<> close_preview(Services& services, const Uuid& project_id);

// For the end of the program: waits for nobody.
void close_models(Services& services);

}  // namespace torvane::commands
