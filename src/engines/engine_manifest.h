// manifest.json in the engine folder says which builds are installed there and what they need. The
// tool that fills the folder writes it (tools/engine-manifest).
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "base/result.h"
#include "process/hardware.h"

namespace torvane::engines {

// The first two numbers of a version: "580.88.1" is {580, 88}, "12" is {12, 0}.
struct VersionPair {
  uint32_t major = 0;
  uint32_t minor = 0;
  auto operator<=>(const VersionPair&) const = default;
};
std::optional<VersionPair> parse_version_pair(std::string_view text);

// What COLMAP needs of a graphics card; both versions can be parsed. The error is a message for the
// user.
Result<process::AccelerationRequirements> read_colmap_cuda_requirements(const Path& engine_folder);

// The camera models (by COLMAP's numbers, ascending) that the trainer reads without conversion. It
// holds only for the trainer program with this digest.
struct NativeColmapCapability {
  std::string runtime_binary_sha256;
  std::vector<uint32_t> native_colmap_model_ids;
  static const json::Type& json();
};
// Nothing when the manifest doesn't say it, or not in a sound way.
std::optional<NativeColmapCapability> native_colmap_capability(const Path& engine_folder);

// The file that COLMAP finds loops with, as it was when the folder was filled.
struct VocabularyIdentity {
  std::string path;    // below the folder of COLMAP
  std::string sha256;  // in lower case
  uint64_t bytes = 0;
  static const json::Type& json();
};
Result<VocabularyIdentity> read_vocabulary_identity(const Path& engine_folder);

}  // namespace torvane::engines
