#include "app/main_loop.h"

#include <glib.h>

namespace torvane::app {

void on_main_loop(std::function<void()> work) {
  const auto run = [](gpointer given) -> gboolean {
    (*static_cast<std::function<void()>*>(given))();
    return G_SOURCE_REMOVE;
  };
  const auto forget = [](gpointer given) { delete static_cast<std::function<void()>*>(given); };
  g_idle_add_full(G_PRIORITY_DEFAULT, run, new std::function(std::move(work)), forget);
}

}  // namespace torvane::app
