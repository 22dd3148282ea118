#include "engines/colmap/version.h"

#include <algorithm>

#include "base/numbers.h"
#include "base/sha256.h"
#include "base/text.h"
#include "base/threads.h"
#include "engines/probe.h"
#include "json/json.h"
#include "platform/files.h"

namespace torvane::engines {
namespace {

constexpr const char* kDescriptions[] = {"BUILD-INFO.json", "BUNDLED-COMPONENTS.json"};

// The program lies in the "bin" folder of its package.
Result<std::string> read_description(const Path& colmap, const char* name) {
  return platform::read_file(colmap.parent_path().parent_path() / name, 65'536);
}

std::optional<json::Value> description(const Path& colmap, const char* name) {
  const auto text = read_description(colmap, name);
  if (!text) return std::nullopt;
  auto value = json::read<json::Value>(*text);
  return value ? std::optional(*std::move(value)) : std::nullopt;
}

bool is_text(const json::Value* value, std::string_view expected) {
  return value && value->string() && *value->string() == expected;
}

// The list holds an object with this name whose member has this value.
bool lists(const json::Value* list, std::string_view name, std::string_view member,
           std::string_view value) {
  return list && list->array() && std::ranges::any_of(*list->array(), [&](const json::Value& item) {
           return is_text(item.find("name"), name) && is_text(item.find(member), value);
         });
}

// COLMAP shortens the commit to seven digits or more. Distributions build it without one.
bool is_known_build(std::string_view version, std::string_view commit) {
  if (commit != "Unknown")
    return version == kColmapVersion && commit.size() >= 7 && kColmapCommit.starts_with(commit);
  std::vector<uint32_t> numbers;
  for (std::string_view part : split(version, '.')) {
    const auto number = parse_number<uint32_t>(part);
    if (!number) return false;
    numbers.push_back(*number);
  }
  return numbers >= std::vector<uint32_t>{4, 2, 1} && numbers.front() == 4;
}

}  // namespace

bool check_colmap_version_banner(std::string_view text) {
  constexpr std::string_view kStart = "COLMAP ", kMiddle = " (Commit ";
  for (size_t start = 0; (start = text.find(kStart, start)) != std::string_view::npos;) {
    start += kStart.size();
    const std::string_view rest = text.substr(start, text.find('\n', start) - start);
    const size_t middle = rest.find(kMiddle);
    if (middle == std::string_view::npos) continue;
    const std::string_view after = rest.substr(middle + kMiddle.size());
    const size_t end = after.find_first_of(" \t\r\v\f)");
    if (end == std::string_view::npos) continue;
    if (is_known_build(rest.substr(0, middle), after.substr(0, end))) return true;
  }
  return false;
}

bool check_colmap_build_identity(const Path& colmap) {
  const auto build = description(colmap, kDescriptions[0]);
  const auto bundled = description(colmap, kDescriptions[1]);
  if (!build || !bundled) return false;
  const json::Value* revision = build->find("runtimeRevision");
  const json::Value* components = bundled->find("components");
  constexpr std::string_view kImageLibrary = "openimageio", kImageLibraryVersion = "3.1.14.0";
  return is_text(build->find("sourceCommit"), kColmapCommit) &&
         is_text(build->find("colmapVersion"), kColmapVersion) && revision &&
         *revision == json::Value(1) &&
         lists(build->find("dependencyVersions"), kImageLibrary, "version", kImageLibraryVersion) &&
         lists(components, "COLMAP", "version", kColmapVersion) &&
         lists(components, kImageLibrary, "version", kImageLibraryVersion) &&
         lists(components, "COLMAP", "source", kColmapCommit);
}

std::optional<ColmapRuntimeFingerprint> colmap_runtime_fingerprint(const Path& colmap) {
  const auto program = platform::real_path(colmap);
  if (!program) return std::nullopt;
  const auto status = platform::link_status(*program);
  if (!status || !status->is_regular()) return std::nullopt;
  Sha256 digest;
  for (const char* name : kDescriptions) {
    const auto text = read_description(*program, name);
    if (!text) return std::nullopt;
    digest.add_text(*text);
  }
  return ColmapRuntimeFingerprint{*program, status->size, status->modified, digest.hex()};
}

bool runs_known_colmap_build(const Path& colmap, const CancelToken& cancel) {
  struct Answer {
    ColmapRuntimeFingerprint program;
    bool is_known;
  };
  static std::timed_mutex mutex;
  static std::optional<Answer> last;

  const auto program = colmap_runtime_fingerprint(colmap);
  const auto turn = lock_unless_cancelled(mutex, cancel);
  if (!program || !turn) return false;
  if (last && last->program == *program) return last->is_known;
  const auto help =
      probe_once({.executable = colmap, .arguments = {"feature_extractor", "-h"}}, cancel);
  if (!help || !help->success() || colmap_runtime_fingerprint(colmap) != program) return false;
  last = Answer{*program, check_colmap_version_banner(help->both_streams())};
  return last->is_known;
}

}  // namespace torvane::engines
