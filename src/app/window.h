// The program's one window. All of this is for the main thread.
#pragma once

#include <gtk/gtk.h>
#include <webkit2/webkit2.h>

#include "app/window_size.h"
#include "commands/services.h"
#include "wording/dictionary.h"

namespace torvane::app {

class Window {
 public:
  struct Setup {
    std::shared_ptr<commands::Services> services;
    Path data_folder;  // what the pages keep: the user's choices, pictures of models
    // Of closing now, in a sentence; nothing while no model is being made. The user has to agree.
    std::function<std::optional<std::string_view>()> cost;
    std::function<void()> closed;
  };
  // Opens the window and loads the pages.
  explicit Window(Setup setup);
  Window(const Window&) = delete;
  Window& operator=(const Window&) = delete;

  void raise();
  void keep_size() const;  // for the next start
  void load_page();
  // An event for the page; the payload is JSON. Lost while no page is loaded.
  void send(const std::string& event, const std::string& payload);
  // A sentence above the page, until the user closes it.
  void tell(const std::string& sentence);

  GtkWindow* widget() const { return window_; }

 private:
  void open_as_it_was();
  void create_page();
  void close();
  void ask_to_close(std::string_view cost, wording::Language language);

  const Setup setup_;
  GtkWindow* window_ = nullptr;
  WindowSize size_;
  GtkBox* content_ = nullptr;
  WebKitWebView* page_ = nullptr;
  GtkWidget* question_ = nullptr;  // while it is open
};

}  // namespace torvane::app
