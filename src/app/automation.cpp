#include "app/automation.h"

#include <cstdlib>

namespace torvane::app {

bool is_automated() { return std::getenv("TORVANE_AUTOMATION") != nullptr; }

void allow_automation(WebKitWebContext* context, WebKitWebView* page) {
  const auto give_page = [](WebKitAutomationSession*, gpointer page) {
    return static_cast<WebKitWebView*>(page);
  };
  using GivePage = WebKitWebView* (*)(WebKitAutomationSession*, gpointer);
  static const GivePage give = give_page;
  const auto started = [](WebKitWebContext*, WebKitAutomationSession* session, gpointer page) {
    g_signal_connect(session, "create-web-view", G_CALLBACK(give), page);
  };
  webkit_web_context_set_automation_allowed(context, TRUE);
  g_signal_connect(
      context, "automation-started",
      G_CALLBACK((void (*)(WebKitWebContext*, WebKitAutomationSession*, gpointer))started), page);
}

}  // namespace torvane::app
