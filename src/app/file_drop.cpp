#include "app/file_drop.h"

namespace torvane::app {
namespace {

using Dropped = std::function<void(std::vector<Path>)>;

void receive(GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint, guint,
             gpointer dropped) {
  char** addresses = gtk_selection_data_get_uris(data);
  std::vector<Path> paths;
  for (char** address = addresses; address && *address; ++address) {
    char* path = g_filename_from_uri(*address, nullptr, nullptr);  // null for what is no file here
    if (path) paths.emplace_back(path);
    g_free(path);
  }
  g_strfreev(addresses);
  if (!paths.empty()) (*static_cast<Dropped*>(dropped))(std::move(paths));
}

}  // namespace

void take_dropped_files(GtkWidget* window, GtkWidget* page, Dropped dropped) {
  gtk_drag_dest_unset(page);
  gtk_drag_dest_set(window, GTK_DEST_DEFAULT_ALL, nullptr, 0, GDK_ACTION_COPY);
  gtk_drag_dest_add_uri_targets(window);
  g_signal_connect_data(
      window, "drag-data-received", G_CALLBACK(receive), new Dropped(std::move(dropped)),
      [](gpointer given, GClosure*) { delete static_cast<Dropped*>(given); }, GConnectFlags());
}

}  // namespace torvane::app
