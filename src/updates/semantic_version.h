// Versions as https://semver.org defines them: "0.10.0", "1.0.0-beta.2+build.7".
#pragma once

#include <compare>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace torvane::updates {

struct SemanticVersion {
  uint64_t major = 0, minor = 0, patch = 0;
  std::vector<std::string> pre_release;  // the parts between the dots

  // A "v" may stand before it.
  static std::optional<SemanticVersion> parse(std::string_view text);

  std::strong_ordering operator<=>(const SemanticVersion& other) const;
  bool operator==(const SemanticVersion&) const = default;
};

}  // namespace torvane::updates
