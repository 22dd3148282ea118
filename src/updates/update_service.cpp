#include "updates/update_service.h"

#include "base/log.h"
#include "base/version.h"
#include "json/record.h"
#include "net/web_address.h"
#include "project/document.h"

namespace torvane::updates {

using namespace std::chrono_literals;

JSON_RECORD(UpdateCheckError, required("code", &UpdateCheckError::code));

namespace {

constexpr uint64_t kLongestManifest = 65'536, kLongestCache = 131'072;

std::unexpected<UpdateCheckError> failure(UpdateFailure code) {
  return std::unexpected(UpdateCheckError{code});
}

std::string own_system() { return fmt::format("{}-{}", kSystem, kArchitecture); }

}  // namespace

UpdateService::UpdateService(Setup setup)
    : setup_(std::move(setup)), hosts_(ReleaseHosts::of(setup_.address, setup_.cloud_drive)) {}

bool UpdateService::can_check() const {
  const auto address = net::parse_web_address(setup_.address);
  return address && address->is_secure();
}

UpdateCheck UpdateService::check(bool force) {
  const std::lock_guard lock(mutex_);
  if (!can_check()) return failure(UpdateFailure::kUnavailable);
  if (!std::exchange(loaded_, true)) load_cache();
  if (!force && cache_) {
    const auto age = setup_.clock() - cache_->checked_at;
    if (age >= 0s && age < 24h)
      if (auto reply = find_update(*cache_, own_system(), kVersion, true)) return *std::move(reply);
  }
  const auto time = std::chrono::steady_clock::now();
  if (last_attempt_ && time - *last_attempt_ < 30s) return last_result_;
  last_attempt_ = time;
  last_result_ = ask();
  return last_result_;
}

void UpdateService::load_cache() {
  if (!setup_.cache_file) return;
  const auto text = platform::read_file(*setup_.cache_file, kLongestCache);
  if (!text) return;
  auto cached = json::read<CachedManifest>(*text);
  if (cached && is_valid(cached->manifest, hosts_)) cache_ = *std::move(cached);
}

UpdateCheck UpdateService::ask() {
  const auto may_follow = [&](const std::string& address) {
    const bool allowed = hosts_.is_product_address(address);
    if (!allowed) log::warning("updates", "Update manifest redirect rejected");
    return allowed;
  };
  const auto answer = net::call_server(
      {.url = setup_.address,
       .headers = {{"Accept", "application/json"}, {"Accept-Encoding", "identity"}},
       .patience = setup_.patience,
       .limit = kLongestManifest,
       .redirects = 3,
       .may_follow = may_follow});
  if (!answer || !answer->succeeded()) return failure(UpdateFailure::kUnavailable);
  if (answer->too_large) return failure(UpdateFailure::kInvalidManifest);

  auto manifest = json::read<Manifest>(answer->body);
  if (!manifest || !is_valid(*manifest, hosts_)) return failure(UpdateFailure::kInvalidManifest);
  CachedManifest found{setup_.clock(), *std::move(manifest)};
  auto reply = find_update(found, own_system(), kVersion, false);
  if (!reply) return failure(UpdateFailure::kInvalidManifest);

  // Without the file the next start of the program asks again.
  if (setup_.cache_file && platform::create_folders(setup_.cache_file->parent_path()))
    (void)project::save_json_document(*setup_.cache_file, found);
  cache_ = std::move(found);
  return *std::move(reply);
}

}  // namespace torvane::updates
