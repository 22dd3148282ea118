#include "reconstruction/colmap/validation_error.h"

#include "base/log.h"

namespace torvane::reconstruction {

std::unexpected<Error> colmap_data_mismatch_error() {
  return damaged("COLMAP 数据不完整或与图片不匹配，无法直接训练。");
}

std::unexpected<Error> imported_colmap_validation_error(std::string_view reason) {
  log::warning("reconstruction::direct_input", "Imported COLMAP validation failed: {}", reason);
  return colmap_data_mismatch_error();
}

std::unexpected<Error> artifact_unavailable_error() {
  return damaged("Generation artifact is missing, changed, or inconsistent");
}

}  // namespace torvane::reconstruction
