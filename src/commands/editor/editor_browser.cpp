#include "commands/editor/editor_browser.h"

#include "base/url.h"
#include "commands/services.h"
#include "json/record.h"
#include "platform/detached_process.h"
#include "platform/files.h"
#include "platform/random.h"
#include "platform/user_folders.h"
#include "project/folders.h"

namespace torvane::commands {
namespace {

using net::HttpRequest;
using net::HttpResponse;

constexpr std::string_view kPages = "/editor/";
constexpr std::string_view kWindowClass = "TorvaneEditor";

std::string content_type(const Path& file) {
  const std::pair<std::string_view, std::string_view> kTypes[] = {
      {".html", "text/html; charset=utf-8"},
      {".js", "text/javascript"},
      {".css", "text/css"},
      {".json", "application/json"},
      {".wasm", "application/wasm"},
      {".png", "image/png"},
      {".svg", "image/svg+xml"}};
  for (const auto& [ending, type] : kTypes)
    if (file.extension() == ending) return std::string(type);
  return "application/octet-stream";
}

// The system's list of windows then shows a name and an icon for the browser's.
void write_editor_desktop_entry(const Services& services, const Path& profile) {
  const auto data = platform::application_data_folder();
  const auto icon = services.web_asset("editor/icon.png");
  if (!data || !icon) return;
  const Path picture = profile / "torvane-editor.png";
  const Path entry = data->parent_path() / "applications/torvane-editor.desktop";
  (void)platform::remove_file(picture);
  (void)platform::write_new_file(picture, *icon);
  (void)platform::create_folders(entry.parent_path());
  (void)platform::remove_file(entry);
  (void)platform::write_new_file(
      entry, fmt::format("[Desktop Entry]\nType=Application\nName=Torvane Editor\nIcon={}\n"
                         "Exec=true\nNoDisplay=true\nStartupWMClass={}\n",
                         shown(picture), kWindowClass));
}

std::vector<std::string> browser_arguments(const Path& profile, const std::string& address) {
  return {"--user-data-dir=" + profile.native(),
          "--no-first-run",
          "--no-default-browser-check",
          "--ignore-gpu-blocklist",  // the editor draws with WebGL 2, if need be without a card
          "--ozone-platform=x11",
          fmt::format("--class={}", kWindowClass),
          "--app=" + address};
}

Error because(const char* code, const Error& error) {
  return Error::coded(code, error.detail()).with_facts(error.facts());
}

}  // namespace

// Shared with the server, which may still answer when the program ends.
struct EditorBrowser::Files {
  const std::string key = platform::random_uuid().text();
  std::function<std::optional<std::string>(const std::string&)> web_asset;
  std::mutex mutex;
  std::map<std::string, Path> paths;  // by their ids
  CancelToken shown;                  // cancelled when a browser asks for the editor's page

  HttpResponse answer(const HttpRequest& request) {
    if (request.path.starts_with(kPages)) return page(request.path.substr(kPages.size()));
    // /KEY/file/ID/NAME
    const Path parts = request.path;
    const std::vector<Path> names(parts.begin(), parts.end());
    std::lock_guard lock(mutex);
    if (names.size() != 5 || names[1] != key || names[2] != "file") return {.status = 404};
    const auto file = paths.find(names[3].native());
    if (file == paths.end()) return {.status = 404};
    return {.content_type = "application/octet-stream", .file = file->second};
  }

  HttpResponse page(const std::string& name) {
    const auto asset = name.contains("..") ? std::nullopt : web_asset("editor/" + name);
    if (!asset) return {.status = 404};
    if (name == "index.html") (std::lock_guard(mutex), shown.cancel());
    return {.content_type = content_type(name),
            .body = *asset,
            .headers = {{"Cache-Control", "no-store"}}};
  }
};

JSON_RECORD(OpenEditor, optional("filePath", &OpenEditor::file_path),
            optional("filename", &OpenEditor::filename));

std::string editor_address(uint16_t port, const std::string& key, const std::string& file_id,
                           const std::string& name) {
  const std::string server = fmt::format("http://127.0.0.1:{}", port);
  const std::string page = server + "/editor/index.html";
  if (file_id.empty()) return page;
  const std::string model =
      fmt::format("{}/{}/file/{}/{}", server, key, file_id, percent_encoded(name));
  const auto twice = [](const std::string& text) { return percent_encoded(percent_encoded(text)); };
  return fmt::format("{}?load={}&filename={}", page, twice(model), twice(name));
}

std::optional<BrowserLaunch> find_linux_browser() {
  for (const char* name : {"google-chrome-stable", "google-chrome", "chromium", "chromium-browser"})
    if (auto program = platform::find_program(name)) return BrowserLaunch{*std::move(program)};
  if (auto program = platform::find_program("distrobox-host-exec"))
    return BrowserLaunch{*std::move(program), {"google-chrome"}};
  return std::nullopt;
}

Result<std::string> EditorBrowser::address_for(const Services& services,
                                               const std::optional<Path>& file,
                                               const std::string& name) {
  std::lock_guard lock(mutex_);
  if (!server_) {
    files_ = std::make_shared<Files>();
    files_->web_asset = services.web_asset;
    auto server = net::HttpServer::start(
        {}, [files = files_](const HttpRequest& request) { return files->answer(request); });
    if (!server) return fail(because("editor-server", server.error()));
    server_ = *std::move(server);
  }
  if (!file) return editor_address(server_->port(), files_->key, "", "");
  if (!platform::is_file(*file)) return fail("editor-file-missing");
  const std::string id = platform::random_uuid().text();
  std::lock_guard adding(files_->mutex);
  files_->paths[id] = *file;
  return editor_address(server_->port(), files_->key, id, name);
}

CancelToken EditorBrowser::next_page(const CancelToken& closing) {
  std::lock_guard lock(files_->mutex);
  return files_->shown = closing.child();
}

namespace {

Result<> open_editor(Services& services, const OpenEditor& request) {
  const auto browser = find_linux_browser();
  if (!browser) return fail("browser-not-found");
  const Path file = request.file_path.value_or("");
  const std::string address = TRY(services.editor.address_for(
      services, request.file_path, request.filename.value_or(file.filename().native())));

  const Path profile = TRY(project::app_data_dir()) / "editor-browser";
  if (const auto made = platform::create_folders(profile); !made)
    return fail(because("editor-profile", made.error()));
  write_editor_desktop_entry(services, profile);
  std::vector<std::string> arguments = browser->arguments;
  std::ranges::move(browser_arguments(profile, address), std::back_inserter(arguments));
  const CancelToken shown = services.editor.next_page(services.closing);
  const auto started = platform::start_detached(browser->program, std::move(arguments));
  if (!started) return fail(because("browser-start", started.error()));
  if (!shown.wait_for(services.editor.patience)) return fail("browser-not-shown");
  return {};
}

}  // namespace

std::expected<void, std::string> open_editor_in_browser(Services& services,
                                                        const OpenEditor& request) {
  const auto opened = open_editor(services, request);
  if (!opened) return std::unexpected(opened.error().detail());
  return {};
}

}  // namespace torvane::commands
