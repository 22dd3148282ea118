// The COLMAP that this system knows and trusts.
#pragma once

#include <array>
#include <optional>
#include <string_view>

#include "base/cancel_token.h"
#include "base/paths.h"
#include "base/time.h"

namespace torvane::engines {

inline constexpr std::string_view kColmapVersion = "4.2.1";
inline constexpr std::string_view kColmapCommit = "bd1fcf654d2dd8fefa1466999c190a246f83f4b9";

// The text, COLMAP's own, names the known version and commit; or no commit, and that version or a
// later one of the same series.
bool check_colmap_version_banner(std::string_view text);

// The description files beside the program tell of exactly the known build.
bool check_colmap_build_identity(const Path& colmap);

// Equal as long as nobody has exchanged the program or its description.
struct ColmapRuntimeFingerprint {
  Path program;
  uint64_t size = 0;
  Time modified;
  std::string description_sha256;
  bool operator==(const ColmapRuntimeFingerprint&) const = default;
};
std::optional<ColmapRuntimeFingerprint> colmap_runtime_fingerprint(const Path& colmap);

// The program itself says that it is the known build. It is asked once, until someone exchanges it.
bool runs_known_colmap_build(const Path& colmap, const CancelToken& cancel);

}  // namespace torvane::engines
