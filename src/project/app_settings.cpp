#include "project/app_settings.h"

#include "project/document.h"
#include "project/folders.h"

namespace torvane::project {

JSON_RECORD(McpSettings, defaulted("enabled", &McpSettings::enabled),
            defaulted("port", &McpSettings::port),
            defaulted("inputRoots", &McpSettings::input_roots));

JSON_RECORD(HardwareSettings, optional("defaultGpu", &HardwareSettings::default_gpu),
            defaulted("askOnMultipleGpus", &HardwareSettings::ask_on_multiple_gpus));

JSON_RECORD(ServiceAddresses,
            sparse("statisticsAndReports", &ServiceAddresses::statistics_and_reports),
            sparse("updates", &ServiceAddresses::updates),
            sparse("cloudDrive", &ServiceAddresses::cloud_drive));

JSON_RECORD(AppSettings, defaulted("mcp", &AppSettings::mcp),
            defaulted("schemaVersion", &AppSettings::schema_version),
            defaulted("projectsRoot", &AppSettings::projects_root),
            sparse("earlierProjectsRoots", &AppSettings::earlier_roots),
            defaulted("plannerEnabled", &AppSettings::planner_enabled),
            defaulted("hardware", &AppSettings::hardware),
            optional("addresses", &AppSettings::addresses));

Result<AppSettings> load_app_settings() {
  auto loaded = json::read_file<AppSettings>(TRY(app_data_dir()) / "settings.json");
  if (!loaded && loaded.error().is_not_found())
    loaded = AppSettings{.schema_version = AppSettings::kCurrentSchema};
  AppSettings settings = TRY(std::move(loaded));

  if (settings.projects_root.empty()) {
    settings.projects_root = TRY(default_projects_root());
  } else if (const auto documents = documents_dir();
             documents && same_path(settings.projects_root, *documents / "Merivon/Projects")) {
    settings.projects_root = TRY(default_projects_root());  // it has moved since
  }
  // Before version 2 nobody could choose.
  if (settings.schema_version < 2) settings.planner_enabled = true;
  return settings;
}

namespace {

void remember_earlier_root(AppSettings& settings, const Path& before) {
  if (same_path(settings.projects_root, before)) return;
  std::erase_if(settings.earlier_roots, [&](const Path& root) {
    return same_path(root, before) || same_path(root, settings.projects_root);
  });
  settings.earlier_roots.push_back(before);
}

}  // namespace

Result<AppSettings> update_app_settings(const std::function<Result<bool>(AppSettings&)>& change) {
  static std::mutex mutex;
  const Path folder = TRY(app_data_dir());
  const auto update = [&]() -> Result<AppSettings> {
    const DocumentLock lock = TRY(DocumentLock::take(mutex, folder / "settings.lock"));
    AppSettings settings = TRY(load_app_settings());
    const Path root = settings.projects_root;
    if (TRY(change(settings))) {
      remember_earlier_root(settings, root);
      TRY(save_json_document(folder / "settings.json", settings));
    }
    return settings;
  };
  auto updated = update();
  if (updated || !updated.error().io_kind()) return updated;
  return fail(updated.error().about(folder).with_advice(
      "环境变量 XDG_DATA_HOME 可以为程序自己的文件指定另一个文件夹。"));
}

}  // namespace torvane::project
