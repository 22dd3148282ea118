#include "app/window.h"

#include <thread>

#include "app/assets.h"
#include "app/automation.h"
#include "app/file_drop.h"
#include "app/page_server.h"
#include "base/log.h"
#include "commands/desktop/files_dropped.h"

namespace torvane::app {
namespace {

constexpr int kLeastWidth = 760, kLeastHeight = 560;

WebKitWebContext* create_context(const Path& data_folder) {
  WebKitWebsiteDataManager* data = webkit_website_data_manager_new(
      "base-data-directory", (data_folder / "pages").c_str(), "base-cache-directory",
      (data_folder / "pages/cache").c_str(), nullptr);
  WebKitWebContext* context = webkit_web_context_new_with_website_data_manager(data);
  g_object_unref(data);
  // One page, whose files come out of the program's own memory.
  webkit_web_context_set_cache_model(context, WEBKIT_CACHE_MODEL_DOCUMENT_VIEWER);
  return context;
}

WebKitSettings* page_settings() {
  WebKitSettings* settings = webkit_settings_new();
  webkit_settings_set_enable_page_cache(settings, false);
  webkit_settings_set_javascript_can_access_clipboard(settings, true);
  // For those who work on the pages: what they log, and the inspector.
  const gboolean inspected = std::getenv("TORVANE_PAGE_LOG") != nullptr;
  webkit_settings_set_enable_write_console_messages_to_stdout(settings, inspected);
  webkit_settings_set_enable_developer_extras(settings, inspected);
  return settings;
}

// Also where the program isn't installed, and the desktop knows nothing of it.
void set_icon(GtkWindow* window) {
  gtk_window_set_icon_name(window, "app.torvane.desktop");
  const auto icon = load_web_asset("icon.svg");
  if (!icon) return;
  GInputStream* data = g_memory_input_stream_new_from_bytes(icon->data.get());
  GdkPixbuf* picture = gdk_pixbuf_new_from_stream_at_scale(data, 256, 256, TRUE, nullptr, nullptr);
  if (picture) gtk_window_set_icon(window, picture);
  g_clear_object(&picture);
  g_object_unref(data);
}

// Links lead to the browser; nothing else than our pages is ever shown here.
gboolean decide(WebKitWebView*, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type,
                gpointer given) {
  if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) return FALSE;
  WebKitNavigationAction* action = webkit_navigation_policy_decision_get_navigation_action(
      WEBKIT_NAVIGATION_POLICY_DECISION(decision));
  const std::string address =
      webkit_uri_request_get_uri(webkit_navigation_action_get_request(action));
  if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION && is_own_page(address)) return FALSE;
  webkit_policy_decision_ignore(decision);
  const bool leads_out = address.starts_with("https:") || address.starts_with("http:") ||
                         address.starts_with("mailto:") || address.starts_with("tel:");
  if (leads_out && webkit_navigation_action_is_user_gesture(action))
    gtk_show_uri_on_window(static_cast<GtkWindow*>(given), address.c_str(), GDK_CURRENT_TIME,
                           nullptr);
  return TRUE;
}

// The page also encodes for agents, and decodes what is imported. What the one before was at is
// over.
void retire_old_page(WebKitWebView*, WebKitLoadEvent event, gpointer given) {
  if (event != WEBKIT_LOAD_STARTED) return;
  auto& services = *static_cast<commands::Services*>(given);
  services.agent_exports.page_begins();
  std::thread([&services] {
    services.imports.cancel_running();
    services.agent_exports.retire_old_page();
  }).detach();
}

std::optional<wording::Language> language_of_page(WebKitWebView* page, GAsyncResult* result) {
  JSCValue* value = webkit_web_view_call_async_javascript_function_finish(page, result, nullptr);
  if (!value) return std::nullopt;
  char* name = jsc_value_to_string(value);
  const auto language = value_of<wording::Language>(name);
  g_free(name);
  g_object_unref(value);
  return language;
}

// Until the page is drawn. Else a dark desktop would flash white.
void begin_in_the_colour_of(GtkWindow* window, WebKitWebView* page) {
  GdkRGBA colour;
  GtkStyleContext* style = gtk_widget_get_style_context(GTK_WIDGET(window));
  if (gtk_style_context_lookup_color(style, "theme_bg_color", &colour))
    webkit_web_view_set_background_color(page, &colour);
}

void reload_after_crash(WebKitWebView* page, WebKitWebProcessTerminationReason, gpointer) {
  log::error("app", "The page's process has ended; it is loaded again");
  webkit_web_view_load_uri(page, kStartPage);
}

}  // namespace

Window::Window(Setup setup) : setup_(std::move(setup)) {
  window_ = GTK_WINDOW(gtk_window_new(GTK_WINDOW_TOPLEVEL));
  gtk_window_set_title(window_, "Torvane");
  set_icon(window_);
  open_as_it_was();
  const GdkGeometry least = {.min_width = kLeastWidth, .min_height = kLeastHeight};
  gtk_window_set_geometry_hints(window_, nullptr, const_cast<GdkGeometry*>(&least),
                                GDK_HINT_MIN_SIZE);
  content_ = GTK_BOX(gtk_box_new(GTK_ORIENTATION_VERTICAL, 0));
  gtk_container_add(GTK_CONTAINER(window_), GTK_WIDGET(content_));
  create_page();
  const auto close = [](GtkWidget*, GdkEvent*, gpointer self) -> gboolean {
    static_cast<Window*>(self)->close();
    return TRUE;
  };
  g_signal_connect(window_, "delete-event",
                   G_CALLBACK((gboolean(*)(GtkWidget*, GdkEvent*, gpointer))close), this);
  gtk_widget_show_all(GTK_WIDGET(window_));
}

// Or as large as the screen allows.
void Window::open_as_it_was() {
  size_ = last_window_size(setup_.data_folder);
  GdkDisplay* display = gtk_widget_get_display(GTK_WIDGET(window_));
  GdkMonitor* monitor = gdk_display_get_primary_monitor(display);
  if (!monitor) monitor = gdk_display_get_monitor(display, 0);
  GdkRectangle room = {.width = size_.width, .height = size_.height};
  if (monitor) gdk_monitor_get_workarea(monitor, &room);
  gtk_window_set_default_size(window_, std::min(size_.width, room.width),
                              std::min(size_.height, room.height));
  if (size_.is_maximized) gtk_window_maximize(window_);

  const auto resized = [](GtkWidget*, GdkRectangle*, gpointer given) {
    auto& self = *static_cast<Window*>(given);
    self.size_.is_maximized = gtk_window_is_maximized(self.window_);
    if (!self.size_.is_maximized)
      gtk_window_get_size(self.window_, &self.size_.width, &self.size_.height);
  };
  g_signal_connect(window_, "size-allocate",
                   G_CALLBACK((void (*)(GtkWidget*, GdkRectangle*, gpointer))resized), this);
}

void Window::keep_size() const { keep_window_size(setup_.data_folder, size_); }

void Window::create_page() {
  WebKitWebContext* context = create_context(setup_.data_folder);
  serve_pages(context, setup_.services);
  WebKitSettings* settings = page_settings();
  page_ = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context, "settings",
                                       settings, "is-controlled-by-automation",
                                       gboolean(is_automated()), nullptr));
  begin_in_the_colour_of(window_, page_);
  if (is_automated()) allow_automation(context, page_);
  g_object_unref(settings);
  g_object_unref(context);
  g_signal_connect(page_, "decide-policy", G_CALLBACK(decide), window_);
  g_signal_connect(page_, "load-changed", G_CALLBACK(retire_old_page), setup_.services.get());
  g_signal_connect(page_, "web-process-terminated", G_CALLBACK(reload_after_crash), nullptr);
  // What a browser offers for links and pictures has no place here.
  const auto no_menu = [](WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult* hit,
                          gpointer) -> gboolean {
    return !webkit_hit_test_result_context_is_editable(hit);
  };
  g_signal_connect(page_, "context-menu",
                   G_CALLBACK((gboolean(*)(WebKitWebView*, WebKitContextMenu*, GdkEvent*,
                                           WebKitHitTestResult*, gpointer))no_menu),
                   nullptr);
  take_dropped_files(
      GTK_WIDGET(window_), GTK_WIDGET(page_),
      {.dropped =
           [this](std::vector<Path> paths, bool others) {
             auto& services = *setup_.services;
             services.events.send(commands::kFilesDropped,
                                  commands::sort_dropped_files(services, std::move(paths), others));
           },
       .dragged =
           [this](bool are_here) {
             setup_.services->events.send(commands::kFilesDragged, {.are_here = are_here});
           }});
  gtk_box_pack_end(content_, GTK_WIDGET(page_), TRUE, TRUE, 0);
  load_page();
}

void Window::load_page() { webkit_web_view_load_uri(page_, kStartPage); }

void Window::raise() {
  gtk_window_deiconify(window_);
  gtk_widget_show(GTK_WIDGET(window_));
  gtk_window_present_with_time(window_, GDK_CURRENT_TIME);
}

void Window::close() {
  const auto ask = [](GObject* page, GAsyncResult* result, gpointer given) {
    auto& self = *static_cast<Window*>(given);
    const auto language = page ? language_of_page(WEBKIT_WEB_VIEW(page), result) : std::nullopt;
    if (const auto cost = self.setup_.cost())
      return self.ask_to_close(*cost, language.value_or(wording::system_language()));
    gtk_widget_hide(GTK_WIDGET(self.window_));
    self.setup_.closed();
  };
  // The user may have chosen a language there. A page that hangs is asked nothing.
  if (!setup_.cost() || !webkit_web_view_get_is_web_process_responsive(page_))
    return ask(nullptr, nullptr, this);
  webkit_web_view_call_async_javascript_function(page_, "return document.documentElement.lang", -1,
                                                 nullptr, nullptr, nullptr, nullptr, ask, this);
}

void Window::ask_to_close(std::string_view cost, wording::Language language) {
  if (question_) return gtk_window_present(GTK_WINDOW(question_));
  const auto in_words = [&](std::string_view text) { return wording::translated(text, language); };
  question_ = gtk_message_dialog_new(window_, GTK_DIALOG_MODAL, GTK_MESSAGE_QUESTION,
                                     GTK_BUTTONS_NONE, "%s", in_words("正在生成模型。").c_str());
  gtk_message_dialog_format_secondary_text(GTK_MESSAGE_DIALOG(question_), "%s",
                                           in_words(cost).c_str());
  gtk_dialog_add_buttons(GTK_DIALOG(question_), in_words("继续生成").c_str(), GTK_RESPONSE_CANCEL,
                         in_words("停止并关闭").c_str(), GTK_RESPONSE_ACCEPT, nullptr);
  gtk_dialog_set_default_response(GTK_DIALOG(question_), GTK_RESPONSE_CANCEL);
  const auto answered = [](GtkDialog* question, int response, gpointer given) {
    auto& self = *static_cast<Window*>(given);
    self.question_ = nullptr;
    gtk_widget_destroy(GTK_WIDGET(question));
    if (response != GTK_RESPONSE_ACCEPT) return;
    gtk_widget_hide(GTK_WIDGET(self.window_));
    self.setup_.closed();
  };
  g_signal_connect(question_, "response", G_CALLBACK((void (*)(GtkDialog*, int, gpointer))answered),
                   this);
  gtk_widget_show(question_);
}

void Window::send(const std::string& event, const std::string& payload) {
  GVariantBuilder arguments;
  g_variant_builder_init(&arguments, G_VARIANT_TYPE_VARDICT);
  g_variant_builder_add(&arguments, "{sv}", "name", g_variant_new_string(event.c_str()));
  g_variant_builder_add(&arguments, "{sv}", "payload", g_variant_new_string(payload.c_str()));
  webkit_web_view_call_async_javascript_function(
      page_, "dispatchEvent(new CustomEvent(name, {detail: JSON.parse(payload)}))", -1,
      g_variant_builder_end(&arguments), nullptr, nullptr, nullptr, nullptr, nullptr);
}

void Window::tell(const std::string& sentence) {
  GtkWidget* bar = gtk_info_bar_new();
  gtk_info_bar_set_message_type(GTK_INFO_BAR(bar), GTK_MESSAGE_WARNING);
  gtk_info_bar_set_show_close_button(GTK_INFO_BAR(bar), TRUE);
  GtkWidget* label = gtk_label_new(sentence.c_str());
  gtk_label_set_line_wrap(GTK_LABEL(label), TRUE);
  gtk_container_add(GTK_CONTAINER(gtk_info_bar_get_content_area(GTK_INFO_BAR(bar))), label);
  g_signal_connect(bar, "response", G_CALLBACK(gtk_widget_destroy), nullptr);
  gtk_box_pack_start(content_, bar, FALSE, FALSE, 0);
  gtk_widget_show_all(bar);
}

}  // namespace torvane::app
