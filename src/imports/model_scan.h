// The splat models in what the user has picked: a file, or a folder with what it holds.
#pragma once

#include "base/cancel_token.h"
#include "base/enumerations.h"
#include "base/result.h"
#include "base/uuid.h"

namespace torvane::imports {

// By its name; nothing for what is no splat model.
std::optional<GaussianFileFormat> format_of(const Path& file);

// What the file is called where it is shown. A SOG of several files has its folder's name.
Path shown_model(const Path& file);

struct FoundModel {
  Uuid id;
  Path path;                // of a SOG in several files its meta.json
  std::vector<Path> files;  // all that may be read for it
  uint64_t file_size = 0, total_size = 0;
  GaussianFileFormat format = GaussianFileFormat::kPly;
  bool direct_ply = false;  // can be used as it is; all others are decoded by the page
  std::optional<uint64_t> splat_count;
  std::optional<Error> problem;  // why it can't be opened
};

struct FoundModels {
  std::vector<FoundModel> models;  // by path
  std::string suggested_name;
};

// Goes four folders deep, follows no links, and gives up after 20,000 entries. A model with a
// problem is none for the others of its folder.
Result<FoundModels> scan_for_models(const Path& picked, const CancelToken& cancel = {});

}  // namespace torvane::imports
