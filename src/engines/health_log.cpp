#include "engines/health_log.h"

#include "base/time.h"
#include "platform/files.h"
#include "platform/user_folders.h"

namespace torvane::engines {
namespace {

constexpr uint64_t kLongestLog = 524'287;

Result<> append(std::string_view message) {
  const Path folder = TRY(platform::application_data_folder());
  TRY(platform::create_folders(folder));
  const Path path = folder / "engine-health.log";
  if (const auto status = platform::link_status(path); status && status->size > kLongestLog)
    TRY(platform::remove_file(path));
  const auto seconds = std::chrono::floor<std::chrono::seconds>(now()).time_since_epoch().count();
  return TRY(platform::File::append(path)).write(fmt::format("{} {}\n", seconds, message));
}

}  // namespace

void append_engine_health_log(std::string_view message) { (void)append(message); }

}  // namespace torvane::engines
