#include "updates/manifest.h"

#include "base/text.h"
#include "json/record.h"
#include "net/web_address.h"
#include "updates/semantic_version.h"

namespace torvane::updates {

JSON_RECORD(ReleaseNotes, required("zh-CN", &ReleaseNotes::chinese),
            required("en", &ReleaseNotes::english));

JSON_RECORD(DownloadLinks, required("website", &DownloadLinks::website).also("github"),
            nullable("quark", &DownloadLinks::quark),
            nullable("quarkCode", &DownloadLinks::quark_code));

JSON_RECORD(UpdateRelease, required("version", &UpdateRelease::version),
            required("publishedAt", &UpdateRelease::published_at),
            required("notes", &UpdateRelease::notes),
            required("downloads", &UpdateRelease::downloads));

JSON_RECORD(Manifest, required("schemaVersion", &Manifest::schema_version),
            required("releases", &Manifest::releases));

JSON_RECORD(CachedManifest, required("checkedAt", &CachedManifest::checked_at),
            required("manifest", &CachedManifest::manifest));

JSON_RECORD(UpdateCheckReply, required("currentVersion", &UpdateCheckReply::current_version),
            required("status", &UpdateCheckReply::status),
            nullable("release", &UpdateCheckReply::release),
            required("checkedAt", &UpdateCheckReply::checked_at),
            required("fromCache", &UpdateCheckReply::from_cache));

namespace {

constexpr std::string_view kLettersAndDigits =
    "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";

std::optional<net::WebAddress> public_address(std::string_view text) {
  auto address = net::parse_web_address(text);
  if (!address || !address->is_secure() || address->names_user || address->port != 443)
    return std::nullopt;
  return address;
}

std::string without_www(std::string host) {
  if (host.starts_with("www.")) host.erase(0, 4);
  return host;
}

std::vector<std::string_view> steps(std::string_view path) {
  std::vector<std::string_view> steps = split(path, '/');
  std::erase(steps, "");
  return steps;
}

// "/download/" and something in it.
bool is_website_link(std::string_view link, const ReleaseHosts& hosts) {
  if (!hosts.is_product_address(link)) return false;
  const auto address = public_address(link);
  const auto path = steps(address->path);
  return path.size() >= 2 && path[0] == "download";
}

// "/s/" and the name of what is shared.
bool is_cloud_link(std::string_view link, const ReleaseHosts& hosts) {
  const auto address = public_address(link);
  if (!address || address->host != hosts.cloud_drive) return false;
  const auto path = steps(address->path);
  return path.size() == 2 && path[0] == "s" &&
         path[1].find_first_not_of(kLettersAndDigits) == std::string_view::npos;
}

}  // namespace

ReleaseHosts ReleaseHosts::of(std::string_view manifest_address, std::string_view cloud_drive) {
  const auto address = net::parse_web_address(manifest_address);
  return {address ? without_www(address->host) : "", lower_ascii(trim(cloud_drive))};
}

bool ReleaseHosts::is_product_address(std::string_view text) const {
  const auto address = public_address(text);
  return address && (address->host == product || address->host == "www." + product);
}

bool is_valid(const Manifest& manifest, const ReleaseHosts& hosts) {
  constexpr size_t kLongestCode = 64;
  if (manifest.schema_version != 1) return false;
  return std::ranges::all_of(manifest.releases, [&](const auto& entry) {
    const auto& [version, published, notes, links] = entry.second;
    return SemanticVersion::parse(version) && is_website_link(links.website, hosts) &&
           (!links.quark || is_cloud_link(*links.quark, hosts)) &&
           (!links.quark_code || links.quark_code->size() <= kLongestCode);
  });
}

std::optional<UpdateCheckReply> find_update(const CachedManifest& found, std::string_view platform,
                                            std::string_view current_version, bool from_cache) {
  UpdateCheckReply reply{.current_version = std::string(current_version),
                         .status = UpdateStatus::kPlatformUnavailable,
                         .checked_at = found.checked_at,
                         .from_cache = from_cache};
  const auto current = SemanticVersion::parse(current_version);
  if (!current) return std::nullopt;
  const auto release = found.manifest.releases.find(std::string(platform));
  if (release == found.manifest.releases.end()) return reply;
  const auto newest = SemanticVersion::parse(release->second.version);
  if (!newest) return std::nullopt;
  reply.release = release->second;
  reply.status = newest->pre_release.empty() && *newest > *current ? UpdateStatus::kUpdateAvailable
                                                                   : UpdateStatus::kUpToDate;
  return reply;
}

}  // namespace torvane::updates
