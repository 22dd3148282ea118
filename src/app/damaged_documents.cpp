#include "app/damaged_documents.h"

#include "app/wording.h"
#include "pipeline/project_list/project_summary.h"
#include "platform/files.h"
#include "project/app_settings.h"
#include "project/catalog.h"

namespace torvane::app {
namespace {

bool is_damaged(const Error& error) { return error.kind() == Error::Kind::kUnparsableOutput; }
bool is_damaged(const ServiceError& error) { return error.code == "INVALID_DATA"; }

// A folder stands in its place, or it is another user's: the program was once started as root.
bool is_out_of_reach(const Path& document) {
  const auto read = platform::read_file(document);
  const auto reason = read ? std::nullopt : read.error().io_kind();
  return reason == IoKind::kIsADirectory || reason == IoKind::kFilesystemLoop ||
         reason == IoKind::kPermissionDenied;
}

// "settings-damaged.json", "settings-damaged-2.json" ...
Result<Path> set_aside(const Path& document) {
  for (int number = 1;; ++number) {
    const std::string ending = number == 1 ? "" : fmt::format("-{}", number);
    const Path kept =
        document.parent_path() / fmt::format("{}-damaged{}.json", document.stem().string(), ending);
    const auto moved = platform::move_new(document, kept);
    if (moved) return kept;
    if (moved.error().io_kind() != IoKind::kAlreadyExists) return fail(moved.error());
  }
}

}  // namespace

std::vector<std::string> set_aside_damaged_documents(const Path& folder,
                                                     commands::Services& services) {
  std::vector<std::string> told;
  const auto check = [&](const auto& loaded, const char* name, std::string_view sentence) {
    if (loaded || !(is_damaged(loaded.error()) || is_out_of_reach(folder / name))) return;
    if (const auto kept = set_aside(folder / name))
      told.push_back(in_words(fmt::format("{}{}", sentence, shown(*kept))));
  };
  check(project::load_app_settings(), "settings.json",
        "设置无法读取，已恢复默认设置。原文件保留为：");
  check(project::load_project_index(), "project-index.json",
        "模型目录无法读取，已重新查找模型文件夹。原文件保留为：");
  check(services.tasks.find_active(), "tasks.json",
        "生成记录无法读取，已有模型不受影响。原文件保留为：");
  check(services.agent_exports.status(), "mcp-exports.json",
        "代理的导出记录无法读取，已导出的文件不受影响。原文件保留为：");
  for (const auto& [file, is_forbidden] :
       pipeline::find_unreadable_projects().value_or(std::vector<pipeline::UnreadableProject>()))
    told.push_back(in_words(fmt::format(
        "{}{}",
        is_forbidden ? "有一个模型不在列表中，因为你没有权限读取它的一个文件。请更改权限："
                     : "有一个模型不在列表中，因为它的一个文件已损坏。请从备份中恢复：",
        shown(file))));
  for (const Path& folder : pipeline::find_misnamed_projects().value_or(std::vector<Path>()))
    told.push_back(in_words(
        fmt::format("有一个模型不在列表中，因为它的文件夹名称含有无法识别的字符。请重命名：{}",
                    shown(folder))));
  return told;
}

}  // namespace torvane::app
