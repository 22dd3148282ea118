// Whether there is a newer version of this program. It downloads and installs nothing: the answer
// has links for the user.
#pragma once

#include <chrono>
#include <expected>
#include <mutex>

#include "base/paths.h"
#include "net/http_client.h"
#include "updates/manifest.h"

namespace torvane::updates {

enum class UpdateFailure { kInvalidManifest, kUnavailable };
ENUM_NAMES(UpdateFailure, "invalidManifest", "unavailable");

struct UpdateCheckError {
  UpdateFailure code = UpdateFailure::kUnavailable;
  static const json::Type& json();
};
using UpdateCheck = std::expected<UpdateCheckReply, UpdateCheckError>;

class UpdateService {
 public:
  struct Setup {
    std::string address = {};  // of the list of releases; without one nobody is asked
    std::string cloud_drive = {};
    std::optional<Path> cache_file = {};  // keeps the last list over a restart
    std::function<Time()> clock = now;
    net::Patience patience = {std::chrono::seconds(3), std::chrono::seconds(10)};
  };
  explicit UpdateService(Setup setup);

  // There is somebody to ask.
  bool can_check() const;

  // Asks once a day, or at once when forced, but not twice within half a minute. Waits while
  // another thread asks.
  UpdateCheck check(bool force);

 private:
  void load_cache();
  UpdateCheck ask();

  const Setup setup_;
  const ReleaseHosts hosts_;

  std::mutex mutex_;  // over all below
  bool loaded_ = false;
  std::optional<CachedManifest> cache_;
  std::optional<std::chrono::steady_clock::time_point> last_attempt_;
  UpdateCheck last_result_ = std::unexpected(UpdateCheckError());
};

}  // namespace torvane::updates
