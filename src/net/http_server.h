// The HTTP server behind everything that others may call: agents, phones and the editor in the
// browser. HTTP/1.1, with TLS where an identity is given. Limits of size and time stand here, once.
//
//   auto server = TRY(HttpServer::start({.ports = {0}}, [](const HttpRequest& request) {
//     return HttpResponse{.body = "hello"};
//   }));
//
// Each connection has a thread, on which its requests are answered one after another.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <thread>
#include <vector>

#include "net/http_header.h"
#include "net/tls_identity.h"

namespace torvane::net {

class HttpBody {
 public:
  virtual ~HttpBody() = default;
  // 0 at the end.
  virtual Result<size_t> read(std::span<char> buffer) = 0;
};

struct HttpRequest {
  std::string method;
  std::string path, query;  // as they were sent, without the "?" between them
  std::vector<HttpHeader> headers;
  std::optional<uint64_t> body_size;  // as announced

  // The first one of this name, whatever its case.
  std::optional<std::string_view> header(std::string_view name) const;
  // A body that is not read costs the peer its connection.
  HttpBody& body;
  // For a handler that knows the peer: its connection is none of a stranger any more.
  std::function<void()> stay = [] {};
  // The whole body, or nothing when it is larger.
  Result<std::optional<std::string>> read_body(uint64_t limit) const;
};

struct HttpResponse {
  int status = 200;
  std::string content_type;
  std::string body;
  std::optional<Path> file = {};  // is sent in place of the body, piece by piece
  std::vector<HttpHeader> headers = {};
};

// Comes from many threads at once, and may still work when the server is gone: it holds what it
// needs. Then nobody gets its answer.
using HttpHandler = std::function<HttpResponse(const HttpRequest&)>;

// Who is heard. Others are closed at once, and so take no place.
enum class Callers {
  kOwnUser,  // programs of this machine that run for the same user as this one
  kNetwork,
};

struct HttpServerSetup {
  std::vector<uint16_t> ports = {0};  // the first free one; 0 leaves the choice to the system
  Callers callers = Callers::kOwnUser;
  std::shared_ptr<const TlsIdentity> identity = {};  // without one there is no TLS
  // At once; further ones are closed. One address of the network has half of them at most, and
  // strangers make room for others.
  size_t connections = 64;
  // For all that a stranger wants, from the handshake to the end of the answer. Without a limit, a
  // connection lasts as long as something comes.
  std::optional<std::chrono::steady_clock::duration> stranger_time = {};
};

class HttpServer {
 public:
  static Result<std::unique_ptr<HttpServer>> start(const HttpServerSetup& setup,
                                                   HttpHandler handler);
  // Ends all connections and waits for none.
  ~HttpServer();

  uint16_t port() const { return port_; }

 private:
  struct State;
  HttpServer(std::shared_ptr<State> state, uint16_t port);

  const std::shared_ptr<State> state_;
  const uint16_t port_;
  const std::jthread listener_;
};

}  // namespace torvane::net
