// The editor in a browser window of its own: for changes that the program's own window doesn't
// offer. A small server on this machine gives the browser the editor's pages and, under a name that
// nobody can guess, the model.
#pragma once

#include <map>
#include <mutex>

#include "base/cancel_token.h"
#include "json/type.h"
#include "net/http_server.h"

namespace torvane::commands {

struct Services;

class EditorBrowser {
 public:
  // The page's address with the model in it. Starts the server when there is none.
  Result<std::string> address_for(const Services& services, const std::optional<Path>& file,
                                  const std::string& name);
  // Is cancelled as soon as a browser shows the editor. After address_for().
  CancelToken next_page(const CancelToken& closing);

  std::chrono::milliseconds patience = std::chrono::seconds(15);  // with a browser that starts

 private:
  struct Files;

  std::mutex mutex_;
  std::shared_ptr<Files> files_;
  std::unique_ptr<net::HttpServer> server_;
};

struct OpenEditor {
  std::optional<Path> file_path;
  std::optional<std::string> filename;  // to show for it
  static const json::Type& json();
};
// Refused with a code such as "browser-not-found".
std::expected<void, std::string> open_editor_in_browser(Services& services,
                                                        const OpenEditor& request);

// Parts, for tests.
std::string editor_address(uint16_t port, const std::string& key, const std::string& file_id,
                           const std::string& name);
struct BrowserLaunch {
  Path program;
  std::vector<std::string> arguments;
};
std::optional<BrowserLaunch> find_linux_browser();

}  // namespace torvane::commands
