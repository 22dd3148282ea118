#include "pipeline/recovery/finished_work.h"

#include "base/log.h"
#include "platform/files.h"

namespace torvane::pipeline {
namespace {

constexpr std::string_view kArchives[] = {"cache-archive", "initialization-archive"};
constexpr std::string_view kModels[] = {"sparse-attempt-", "initialization-attempt-", "previous-"};

void drop(const Path& folder) {
  if (const auto removed = platform::remove_tree(folder); !removed)
    log::warning("pipeline::publication", "{} stays: {}", shown(folder), removed.error().text());
}

}  // namespace

void remove_finished_work(const project::ProjectPaths& paths) {
  for (const std::string_view name : kArchives) drop(paths.work_dir / name);
  const auto names = platform::list_folder(paths.colmap_dir);
  if (!names) return;
  for (const std::string& name : *names)
    if (std::ranges::any_of(kModels, [&](auto prefix) { return name.starts_with(prefix); }))
      drop(paths.colmap_dir / name);
}

}  // namespace torvane::pipeline
