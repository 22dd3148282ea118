// The list of the newest releases, one for each system, as the makers publish it. A list with a
// single fault in it is not believed: its links are shown to the user.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "base/enum_names.h"
#include "base/time.h"
#include "json/type.h"

namespace torvane::updates {

struct ReleaseNotes {
  std::string chinese, english;
  static const json::Type& json();
};

struct DownloadLinks {
  std::string website;
  std::optional<std::string> quark;       // the same on a cloud drive
  std::optional<std::string> quark_code;  // which that one asks for
  static const json::Type& json();
};

struct UpdateRelease {
  std::string version;
  Time published_at;
  ReleaseNotes notes;
  DownloadLinks downloads;
  static const json::Type& json();
};

struct Manifest {
  uint32_t schema_version = 0;
  std::map<std::string, UpdateRelease> releases;  // by system: "linux-x86_64"
  static const json::Type& json();
};

// The hosts on which releases may lie.
struct ReleaseHosts {
  std::string product;  // without "www."
  std::string cloud_drive;

  // The list lies on the product's own host.
  static ReleaseHosts of(std::string_view manifest_address, std::string_view cloud_drive);
  // An https address there, on the usual port and without a user.
  bool is_product_address(std::string_view address) const;
};

bool is_valid(const Manifest& manifest, const ReleaseHosts& hosts);

struct CachedManifest {
  Time checked_at;
  Manifest manifest;
  static const json::Type& json();
};

enum class UpdateStatus { kUpdateAvailable, kUpToDate, kPlatformUnavailable };
ENUM_NAMES(UpdateStatus, "updateAvailable", "upToDate", "platformUnavailable");

struct UpdateCheckReply {
  std::string current_version;
  UpdateStatus status = UpdateStatus::kUpToDate;
  std::optional<UpdateRelease> release;
  Time checked_at;
  bool from_cache = false;
  static const json::Type& json();
};

// What a valid list says to this version on this system; nothing when a version can't be read.
std::optional<UpdateCheckReply> find_update(const CachedManifest& found, std::string_view platform,
                                            std::string_view current_version, bool from_cache);

}  // namespace torvane::updates
