#include "app/damaged_documents.h"

#include <gtk/gtk.h>

#include "app/wording.h"
#include "json/file.h"
#include "mcp/exports/export_job.h"
#include "pipeline/project_list/project_summary.h"
#include "platform/files.h"
#include "project/app_settings.h"
#include "project/catalog.h"
#include "project/damaged_document.h"
#include "tasks/records/task_store.h"
#include "wording/failure.h"

namespace torvane::app {
namespace {

struct Document {
  const char* name;
  project::DocumentForm form;
  std::function<Result<>(const Path&)> load;
  std::function<bool(const std::string&)> reads = [](const std::string& text) {
    return json::read<json::Value>(text).has_value();
  };
};

const Document kDocuments[] = {
    {"settings.json",
     {"{", "}"},
     [](const Path&) -> Result<> {
       TRY(project::load_app_settings());
       return {};
     },
     [](const std::string& text) { return json::read<project::AppSettings>(text).has_value(); }},
    {"project-index.json",
     {"{\"projects\": [", "]}", 4},
     [](const Path&) -> Result<> {
       TRY(project::load_project_index());
       return {};
     }},
    {"tasks.json",
     {"{\"tasks\": {", "}}", 4},
     [](const Path& folder) -> Result<> {
       if (const auto loaded = tasks::TaskStore(folder).load(); !loaded)
         return fail(loaded.error().as_error());
       return {};
     }},
    {"mcp-exports.json",
     {"[", "]"},
     [](const Path& folder) -> Result<> {
       TRY(json::read_file<std::vector<mcp::ExportJob>>(folder / "mcp-exports.json"));
       return {};
     }},
};

enum Answer { kAgain = 1, kBegin };

int ask(const Path& document, const Error& failure) {
  const auto told = wording::explain(failure.about(document), wording::system_language());
  GtkWidget* window = gtk_message_dialog_new(nullptr, GTK_DIALOG_MODAL, GTK_MESSAGE_WARNING,
                                             GTK_BUTTONS_NONE, "%s", told.sentence.c_str());
  std::string more = in_words(failure.facts().advice);  // which line is wrong
  if (!more.empty()) more += '\n';
  more +=
      in_words("请更正它，然后再试一次；或者重新开始：能读取的内容会保留，原文件会留在它旁边。");
  gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(window), "%s", more.c_str());
  gtk_dialog_add_buttons(GTK_DIALOG(window), in_words("关闭").c_str(), GTK_RESPONSE_CLOSE,
                         in_words("重新开始").c_str(), kBegin, in_words("再试一次").c_str(), kAgain,
                         nullptr);
  gtk_dialog_set_default_response(GTK_DIALOG(window), kAgain);
  gtk_window_set_title(GTK_WINDOW(window), "Torvane");
  const int answer = gtk_dialog_run(GTK_DIALOG(window));
  gtk_widget_destroy(window);
  return answer;
}

// Also where a folder stands in its place, or another user's file: the program was once started as
// root.
Result<> begin_anew(const Path& path, const Document& document) {
  const auto text = platform::read_file(path);
  if (!text) return project::replace_damaged_document(path, std::nullopt);
  return project::replace_damaged_document(
      path, project::readable_document(*text, document.form, document.reads));
}

}  // namespace

bool settle_damaged_documents(const Path& folder) {
  for (const Document& document : kDocuments) {
    for (auto loaded = document.load(folder); !loaded && !loaded.error().is_not_found();
         loaded = document.load(folder)) {
      const Path path = folder / document.name;
      const int answer = ask(path, loaded.error());
      if (answer != kAgain && answer != kBegin) return false;
      if (answer == kBegin) (void)begin_anew(path, document);  // else it is asked again
    }
  }
  return true;
}

std::vector<std::string> unlisted_projects() {
  std::vector<std::string> told;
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
