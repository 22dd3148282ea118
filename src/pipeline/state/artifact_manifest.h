// The fingerprints of what each stage has made. A later run uses a stage's files again only while
// they still match.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "base/enumerations.h"
#include "json/type.h"

namespace torvane::pipeline {

struct ArtifactFile {
  std::string relative_path;  // in the project folder, with "/"
  ArtifactFileType file_type = ArtifactFileType::kRegularFile;
  uint64_t file_size = 0;
  std::optional<__int128> modified_nanos;  // since 1970; absent for older files
  std::optional<std::string> sha256;       // earlier versions kept none of pictures

  bool operator==(const ArtifactFile&) const = default;
  static const json::Type& json();
};

struct ArtifactManifest {
  std::string attempt_id;         // the run that made the files
  std::string upstream_identity;  // the artifact identity of the stage before
  uint64_t expected_count = 0;
  std::optional<std::string> semantic_identity;  // of the content, beyond its files
  std::string artifact_identity;                 // of everything above but the attempt
  std::vector<ArtifactFile> files;               // by relative path

  bool operator==(const ArtifactManifest&) const = default;
  static const json::Type& json();
};

struct ArtifactManifestSet {
  uint32_t version = 0;  // only version 2 may be used again
  std::map<std::string, ArtifactManifest> entries;

  bool operator==(const ArtifactManifestSet&) const = default;
  static const json::Type& json();
};

}  // namespace torvane::pipeline
