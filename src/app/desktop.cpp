#include "app/desktop.h"

#include "app/main_loop.h"
#include "base/failure_name.h"
#include "platform/files.h"

namespace torvane::app {
namespace {

using commands::PathKind;
using commands::PathQuestion;
using Paths = std::vector<Path>;

Error error_of(GError* error) {
  const std::string text = error ? error->message : "unknown";
  g_clear_error(&error);
  return Error::message(text);
}

std::string address_of(const Path& path) {
  char* address = g_filename_to_uri(path.c_str(), nullptr, nullptr);
  const std::string text = address ? address : "";
  g_free(address);
  return text;
}

Result<> open_folder(const Path& folder) {
  const std::string address = address_of(folder);
  return ask_main_loop<Result<>>([&](auto answer) {
    GError* error = nullptr;
    if (g_app_info_launch_default_for_uri(address.c_str(), nullptr, &error)) return answer({});
    answer(fail(named(FailureName::kNoFileManager, error_of(error)).about(folder)));
  });
}

// File managers select the file when they are asked this way. Without one that answers, its folder
// is opened.
Result<> reveal_file(const Path& file) {
  const std::string address = address_of(file);
  const bool shown = ask_main_loop<bool>([&](auto answer) {
    GDBusConnection* bus = g_bus_get_sync(G_BUS_TYPE_SESSION, nullptr, nullptr);
    if (!bus) return answer(false);
    const char* const addresses[] = {address.c_str(), nullptr};
    GVariant* reply = g_dbus_connection_call_sync(
        bus, "org.freedesktop.FileManager1", "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1", "ShowItems", g_variant_new("(^ass)", addresses, ""),
        nullptr, G_DBUS_CALL_FLAGS_NONE, 2000, nullptr, nullptr);
    if (reply) g_variant_unref(reply);
    g_object_unref(bus);
    answer(reply != nullptr);
  });
  return shown ? Result<>() : open_folder(file.parent_path());
}

void add_types(GtkFileChooser* chooser, const PathQuestion& question) {
  for (const commands::FileType& type : question.types) {
    GtkFileFilter* filter = gtk_file_filter_new();
    gtk_file_filter_set_name(filter, type.name.c_str());
    for (const std::string& extension : type.extensions) {
      std::string pattern = "*.";
      for (const char c : extension)
        pattern += g_ascii_isalpha(c)
                       ? fmt::format("[{}{}]", g_ascii_tolower(c), g_ascii_toupper(c))
                       : std::string(1, c);
      gtk_file_filter_add_pattern(filter, pattern.c_str());
    }
    gtk_file_chooser_add_filter(chooser, filter);
  }
}

Paths chosen_paths(GtkFileChooser* chooser) {
  Paths paths;
  GSList* files = gtk_file_chooser_get_filenames(chooser);
  for (GSList* file = files; file; file = file->next)
    paths.emplace_back(static_cast<const char*>(file->data));
  g_slist_free_full(files, g_free);
  return paths;
}

// Where the user was last. A dialog that is given no folder shows what any program has used
// recently, which may be nothing.
Path& last_folder(PathKind kind) {
  static std::map<PathKind, Path> folders;
  Path& folder = folders[kind];
  if (!platform::is_folder(folder)) folder = g_get_home_dir();
  return folder;
}

void choose(GtkWindow* parent, const PathQuestion& question, std::function<void(Paths)> answer) {
  const auto action = question.kind == PathKind::kFolder    ? GTK_FILE_CHOOSER_ACTION_SELECT_FOLDER
                      : question.kind == PathKind::kNewFile ? GTK_FILE_CHOOSER_ACTION_SAVE
                                                            : GTK_FILE_CHOOSER_ACTION_OPEN;
  GtkFileChooserNative* dialog = gtk_file_chooser_native_new(
      question.title ? question.title->c_str() : nullptr, parent, action, nullptr, nullptr);
  GtkFileChooser* chooser = GTK_FILE_CHOOSER(dialog);
  gtk_file_chooser_set_select_multiple(chooser, question.kind == PathKind::kFiles);
  gtk_file_chooser_set_do_overwrite_confirmation(chooser, TRUE);
  const bool is_told = question.begins_in && platform::is_folder(*question.begins_in);
  const Path& folder = is_told ? *question.begins_in : last_folder(question.kind);
  gtk_file_chooser_set_current_folder(chooser, folder.c_str());
  if (question.suggested_name)
    gtk_file_chooser_set_current_name(chooser, question.suggested_name->c_str());
  add_types(chooser, question);
  auto remember = [kind = question.kind, answer = std::move(answer)](Paths paths) {
    if (!paths.empty()) last_folder(kind) = paths[0].parent_path();
    answer(std::move(paths));
  };
  const auto answered = [](GtkNativeDialog* dialog, int response, gpointer given) {
    const auto* answer = static_cast<std::function<void(Paths)>*>(given);
    (*answer)(response == GTK_RESPONSE_ACCEPT ? chosen_paths(GTK_FILE_CHOOSER(dialog)) : Paths());
    delete answer;
    g_object_unref(dialog);
  };
  g_signal_connect(dialog, "response",
                   G_CALLBACK((void (*)(GtkNativeDialog*, int, gpointer))answered),
                   new std::function<void(Paths)>(std::move(remember)));
  gtk_native_dialog_show(GTK_NATIVE_DIALOG(dialog));
}

}  // namespace

commands::Desktop gtk_desktop(std::function<GtkWindow*()> parent) {
  return {
      .open_folder = open_folder,
      .reveal_file = reveal_file,
      .choose_paths = [parent = std::move(parent)](const PathQuestion& question) -> Result<Paths> {
        return ask_main_loop<Paths>(
            [&](auto answer) { choose(parent(), question, std::move(answer)); });
      }};
}

}  // namespace torvane::app
