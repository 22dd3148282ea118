#include "app/page_server.h"

#include <gio/gunixinputstream.h>
#include <libsoup/soup.h>

#include <thread>

#include "app/assets.h"
#include "app/main_loop.h"
#include "base/log.h"
#include "base/text.h"
#include "base/url.h"
#include "platform/files.h"
#include "reconstruction/splats/flat_model.h"

namespace torvane::app {
namespace {

using commands::Answer;
using commands::Call;
using Request = std::shared_ptr<WebKitURISchemeRequest>;

constexpr std::string_view kOrigin = "torvane://app";
constexpr std::string_view kCommands = "/command/";
constexpr std::string_view kUserFiles = "/staged";  // an absolute path follows, and maybe ?flat

constexpr const char* kPolicy =
    "default-src 'self'; script-src 'self' 'wasm-unsafe-eval'; img-src 'self' blob: data:; "
    "media-src 'self' blob:; style-src 'self' 'unsafe-inline'; font-src 'self' data:; "
    "connect-src 'self' blob: data:; worker-src 'self' blob:; object-src 'none'; base-uri 'none'; "
    "form-action 'none'";

struct Reply {
  guint status = 200;
  std::string content_type;
  std::string facts = {};  // of a refusal
};

// The stream goes to the page piece by piece.
void finish(const Request& request, const Reply& reply, GInputStream* stream, gint64 size) {
  WebKitURISchemeResponse* response = webkit_uri_scheme_response_new(stream, size);
  webkit_uri_scheme_response_set_status(response, reply.status, nullptr);
  SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
  soup_message_headers_append(headers, "Content-Type", reply.content_type.c_str());
  soup_message_headers_append(headers, "Content-Security-Policy", kPolicy);
  soup_message_headers_append(headers, "X-Content-Type-Options", "nosniff");
  soup_message_headers_append(headers, "Cache-Control", "no-store");
  if (!reply.facts.empty())
    soup_message_headers_append(headers, "X-Kestrano-Failure",
                                percent_encoded(reply.facts).c_str());
  webkit_uri_scheme_response_set_http_headers(response, headers);  // takes them
  webkit_uri_scheme_request_finish_with_response(request.get(), response);
  g_object_unref(response);
  g_object_unref(stream);
}

void finish(const Request& request, const Reply& reply, GBytes* body) {
  GInputStream* stream = g_memory_input_stream_new_from_bytes(body);
  finish(request, reply, stream, static_cast<gint64>(g_bytes_get_size(body)));
}

void finish(const Request& request, const Reply& reply, std::string text) {
  auto* kept = new std::string(std::move(text));
  GBytes* body = g_bytes_new_with_free_func(
      kept->data(), kept->size(), [](gpointer given) { delete static_cast<std::string*>(given); },
      kept);
  finish(request, reply, body);
  g_bytes_unref(body);
}

void finish(const Request& request, Answer answer) {
  finish(request,
         {.status = answer.refused ? 400u : 200u,
          .content_type = answer.is_json ? "application/json" : "application/octet-stream",
          .facts = std::move(answer.facts)},
         std::move(answer.body));
}

// WebKit asks for a few kilobytes at a time. Of a file GLib would read each of them on another
// thread.
Result<> send(const Request& request, uint64_t size,
              std::function<void(const platform::File& pipe)> write) {
  GInputStream* stream =
      g_unix_input_stream_new(TRY(platform::read_from(std::move(write))).release(), TRUE);
  finish(request, {.content_type = "application/octet-stream"}, stream, static_cast<gint64>(size));
  return {};
}

Result<> send_file(const Request& request, const Path& path) {
  const auto file = std::make_shared<platform::File>(TRY(platform::File::open(path)));
  return send(request, TRY(file->status()).size, [file](const platform::File& pipe) {
    std::string block(1 << 20, '\0');
    for (auto size = file->read(block); size && *size > 0; size = file->read(block))
      if (!pipe.write({block.data(), *size})) return;
  });
}

Result<> send_flat(const Request& request, const Path& path) {
  const auto model =
      std::make_shared<reconstruction::FlatModel>(TRY(reconstruction::FlatModel::open(path)));
  return send(request, model->size(),
              [model](const platform::File& pipe) { (void)model->write_to(pipe); });
}

void serve_user_file(const Request& request, const std::string& encoded,
                     const commands::Services& services) {
  const auto path = percent_decoded(encoded);
  const bool is_flat =
      std::string_view(webkit_uri_scheme_request_get_uri(request.get())).ends_with("?flat");
  if (!path || !services.assets.allows(*path) ||
      !(is_flat ? send_flat(request, *path) : send_file(request, *path)))
    finish(request, {.status = 404, .content_type = "text/plain"}, "");
}

void serve_file(const Request& request, const std::string& path) {
  const auto asset = load_web_asset(path.substr(1));
  if (!asset) return finish(request, {.status = 404, .content_type = "text/plain"}, "");
  finish(request, {.content_type = asset->content_type}, asset->data.get());
}

std::map<std::string, std::string> headers_of(const Request& request) {
  std::map<std::string, std::string> headers;
  soup_message_headers_foreach(
      webkit_uri_scheme_request_get_http_headers(request.get()),
      [](const char* name, const char* value, gpointer map) {
        (*static_cast<std::map<std::string, std::string>*>(map))[lower_ascii(name)] = value;
      },
      &headers);
  return headers;
}

std::string read_body(const Request& request) {
  // Ours to release, with all that it holds.
  GInputStream* stream = webkit_uri_scheme_request_get_http_body(request.get());
  if (!stream) return {};
  std::string body;
  for (size_t part = 1 << 16;; part = body.size()) {
    const size_t before = body.size();
    body.resize(before + part);
    gsize read = 0;
    g_input_stream_read_all(stream, body.data() + before, part, &read, nullptr, nullptr);
    body.resize(before + read);
    if (read < part) break;
  }
  g_object_unref(stream);
  return body;
}

void run_command(const Request& request, std::string name,
                 std::shared_ptr<commands::Services> services) {
  const auto work = [request, name = std::move(name), services = std::move(services),
                     headers = headers_of(request)]() mutable {
    const Call call = {.name = std::move(name),
                       .body = read_body(request),
                       .header = [&](const std::string& header) -> std::optional<std::string> {
                         const auto found = headers.find(header);
                         if (found == headers.end()) return std::nullopt;
                         return found->second;
                       }};
    Answer answer = commands::answer_call(*services, call);
    on_main_loop([request = std::move(request), answer = std::move(answer)]() mutable {
      finish(request, std::move(answer));
    });
  };
  try {
    std::thread(work).detach();
  } catch (const std::system_error& error) {  // the system gives no more threads
    finish(request, commands::refuse(commands::refusal(Error::message(error.what()))));
  }
}

// The page that asks is the one in the window, or a worker of it.
bool comes_from_own_page(const Request& request) {
  const auto headers = headers_of(request);
  const auto origin = headers.find("origin");
  if (origin != headers.end()) return origin->second == kOrigin;
  WebKitWebView* view = webkit_uri_scheme_request_get_web_view(request.get());
  const char* page = view ? webkit_web_view_get_uri(view) : nullptr;
  return page && is_own_page(page);
}

void answer(WebKitURISchemeRequest* asked, gpointer given) {
  const auto& services = *static_cast<std::shared_ptr<commands::Services>*>(given);
  const Request request(WEBKIT_URI_SCHEME_REQUEST(g_object_ref(asked)), g_object_unref);
  const std::string path = webkit_uri_scheme_request_get_path(asked);
  const std::string_view method = webkit_uri_scheme_request_get_http_method(asked);
  if (!is_own_page(webkit_uri_scheme_request_get_uri(asked)))
    return finish(request, {.status = 404, .content_type = "text/plain"}, "");
  if (path.starts_with(kUserFiles))
    return serve_user_file(request, path.substr(kUserFiles.size()), *services);
  if (!path.starts_with(kCommands)) return serve_file(request, path);
  if (method != "POST" || !comes_from_own_page(request))
    return finish(request, {.status = 403, .content_type = "application/json"},
                  R"("Only the program's own pages may call it")");
  run_command(request, path.substr(kCommands.size()), services);
}

}  // namespace

bool is_own_page(std::string_view address) {
  return address.starts_with(kOrigin) && address.substr(kOrigin.size()).starts_with('/');
}

void serve_pages(WebKitWebContext* context, std::shared_ptr<commands::Services> services) {
  WebKitSecurityManager* security = webkit_web_context_get_security_manager(context);
  webkit_security_manager_register_uri_scheme_as_secure(security, kScheme);
  webkit_security_manager_register_uri_scheme_as_cors_enabled(security, kScheme);
  webkit_web_context_register_uri_scheme(
      context, kScheme, answer, new std::shared_ptr<commands::Services>(std::move(services)),
      [](gpointer given) { delete static_cast<std::shared_ptr<commands::Services>*>(given); });
}

}  // namespace torvane::app
