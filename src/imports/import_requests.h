// What the desktop program's pages say to make a project of a splat model that the user has.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "base/uuid.h"
#include "json/type.h"

namespace torvane::imports {

// The user has chosen one of the models that were found, and a name.
struct BeginGaussianImportRequest {
  Uuid probe_id;  // of the search
  Uuid model_id;
  std::optional<Uuid> colmap_id;
  std::string project_name;

  bool operator==(const BeginGaussianImportRequest&) const = default;
  static const json::Type& json();
};

// The page has read the model.
struct CompleteGaussianImportRequest {
  Uuid import_id;
  uint64_t splat_count = 0;  // 0: unknown
  uint8_t sh_bands = 0;
  std::optional<std::string> model;  // the page's word for its kind

  bool operator==(const CompleteGaussianImportRequest&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::imports
