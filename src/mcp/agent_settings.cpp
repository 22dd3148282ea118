#include "mcp/agent_settings.h"

#include "platform/files.h"
#include "project/projects_root.h"

namespace torvane::mcp {
namespace {

// One that was open before stays so while it is away, as with its disk: agents find nothing there,
// and the user can change all the rest.
ServiceResult<Path> input_folder(const Path& path, const std::vector<Path>& open_before) {
  const auto folder = platform::real_path(path);
  if (folder && platform::is_folder(*folder)) return *folder;
  if (std::ranges::find(open_before, path) != open_before.end()) return path;
  if (!folder) return std::unexpected(folder.error());
  return fail("INVALID_PATH", "授权素材目录不存在");
}

ServiceResult<Path> make_default_root(const Path& projects_root) {
  if (!projects_root.is_absolute()) return fail("INVALID_PATH", "项目根目录必须为绝对路径");
  if (project::is_projects_root_away(projects_root)) return projects_root / "Inputs";
  TRY(project::prepare_projects_root(projects_root));
  const Path root = TRY(platform::real_path(projects_root)) / "Inputs";
  TRY(platform::create_folders(root));
  // Who can write to the projects could otherwise open any folder to agents.
  if (TRY(platform::real_path(root)) != root)
    return fail("INVALID_INPUT_ROOT", "默认素材目录不能是符号链接或重定向目录");
  return root;
}

}  // namespace

Path default_input_root(const project::AppSettings& settings) {
  return settings.projects_root / "Inputs";
}

ServiceResult<CheckedSettings> check_settings(project::McpSettings settings) {
  if (settings.port == 0) return fail("INVALID_PORT", "端口必须为 1–65535");
  const auto saved = TRY(project::load_app_settings());
  std::vector<Path> roots;
  const auto add = [&](const Path& root) {
    if (std::ranges::find(roots, root) == roots.end()) roots.push_back(root);
  };
  // Two of them may be links to one folder.
  for (const Path& root : settings.input_roots) add(TRY(input_folder(root, saved.mcp.input_roots)));
  Path default_root = default_input_root(saved);
  if (settings.enabled) add(default_root = TRY(make_default_root(saved.projects_root)));
  settings.input_roots = std::move(roots);
  return CheckedSettings{std::move(settings), std::move(default_root)};
}

}  // namespace torvane::mcp
