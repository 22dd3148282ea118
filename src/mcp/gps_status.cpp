#include "mcp/gps_status.h"

#include <thread>

#include "media/photos/gps_fix.h"
#include "pipeline/inputs/input_identity.h"
#include "platform/files.h"

namespace torvane::mcp {
namespace {

struct Finding {
  const char* status = "pending";
  bool detected = false;
};

struct KnownFolders {
  std::mutex mutex;
  std::map<std::string, Finding> findings;  // by the folder's identity
};
// Never destroyed: a look-up may still be busy when the program ends.
KnownFolders& known_folders() {
  static auto& known = *new KnownFolders;
  return known;
}

Finding look_up(const Path& folder, const std::string& identity) {
  const auto found = media::folder_has_gps(folder, folder);
  const pipeline::CaptureFiles source{pipeline::ImageFolder{folder}};
  if (!found || pipeline::compute_input_identity(source) != identity) return {"unavailable"};
  return {"checked", *found};
}

}  // namespace

json::Value gps_status(const Path& input, const std::string& identity) {
  const auto describe = [](const Finding& finding) {
    return json::Object{{"detected", finding.detected}, {"status", finding.status}};
  };
  if (!platform::is_folder(input)) return describe({"unavailable"});
  KnownFolders& known = known_folders();
  const std::lock_guard lock(known.mutex);
  if (const auto found = known.findings.find(identity); found != known.findings.end())
    return describe(found->second);
  if (known.findings.size() >= 64) known.findings.clear();
  known.findings[identity] = {};
  std::thread([input, identity, &known] {
    const Finding finding = look_up(input, identity);
    const std::lock_guard lock(known.mutex);
    if (const auto asked = known.findings.find(identity); asked != known.findings.end())
      asked->second = finding;
  }).detach();
  return describe({});
}

}  // namespace torvane::mcp
