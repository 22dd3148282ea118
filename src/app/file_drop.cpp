#include "app/file_drop.h"

namespace torvane::app {
namespace {

// Called at every movement of the mouse.
gboolean move(GtkWidget* window, GdkDragContext*, int, int, guint, gpointer drop) {
  if (g_object_get_data(G_OBJECT(window), "files-are-here")) return FALSE;
  g_object_set_data(G_OBJECT(window), "files-are-here", window);
  static_cast<FileDrop*>(drop)->dragged(true);
  return FALSE;
}

// Also before they are dropped.
void leave(GtkWidget* window, GdkDragContext*, guint, gpointer drop) {
  g_object_set_data(G_OBJECT(window), "files-are-here", nullptr);
  static_cast<FileDrop*>(drop)->dragged(false);
}

void receive(GtkWidget*, GdkDragContext*, int, int, GtkSelectionData* data, guint, guint,
             gpointer drop) {
  char** addresses = gtk_selection_data_get_uris(data);
  std::vector<Path> paths;
  bool others = false;
  for (char** address = addresses; address && *address; ++address) {
    GFile* file = g_file_new_for_uri(*address);
    char* path = g_file_get_path(file);  // also on a phone that the desktop has mounted
    if (path) paths.emplace_back(path);
    others |= path == nullptr;
    g_free(path);
    g_object_unref(file);
  }
  g_strfreev(addresses);
  if (!paths.empty() || others) static_cast<FileDrop*>(drop)->dropped(std::move(paths), others);
}

}  // namespace

void take_dropped_files(GtkWidget* window, GtkWidget* page, FileDrop drop) {
  gtk_drag_dest_unset(page);
  gtk_drag_dest_set(window, GTK_DEST_DEFAULT_ALL, nullptr, 0, GDK_ACTION_COPY);
  gtk_drag_dest_add_uri_targets(window);
  auto* kept = new FileDrop(std::move(drop));
  g_signal_connect(window, "drag-motion", G_CALLBACK(move), kept);
  g_signal_connect(window, "drag-leave", G_CALLBACK(leave), kept);
  g_signal_connect(window, "drag-data-received", G_CALLBACK(receive), kept);
  g_object_set_data_full(G_OBJECT(window), "file-drop", kept,
                         [](gpointer given) { delete static_cast<FileDrop*>(given); });
}

}  // namespace torvane::app
