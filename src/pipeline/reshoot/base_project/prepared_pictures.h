// The pictures of a finished project as its own run has prepared them for COLMAP.
#pragma once

#include "media/pictures/picture_header.h"
#include "pipeline/state/state_file.h"
#include "project/project_paths.h"

namespace torvane::pipeline {

struct PreparedPicture {
  // Of the rules for photos, which also tell where a mask must be. Frames of videos and panoramas
  // have none.
  std::optional<uint32_t> preparation_version;
  bool has_mask = false;
};

// By name.
Result<std::map<std::string, PreparedPicture>> collect_prepared_image_policies(
    const project::ProjectPaths& paths, const PipelineStateFile& state, const CancelToken& cancel);

// Every picture is there, and so are COLMAP's copy and the mask that belong to it. Gives the sizes
// in which COLMAP has seen them.
Result<std::map<std::string, media::PictureSize>> check_prepared_pictures(
    const project::ProjectPaths& paths, const PipelineStateFile& state, const CancelToken& cancel);

}  // namespace torvane::pipeline
