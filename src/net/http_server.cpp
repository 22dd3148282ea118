#include "net/http_server.h"

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/beast/core.hpp>
#include <boost/beast/http.hpp>
#include <boost/beast/version.hpp>
#include <list>
#include <map>
#include <mutex>
#include <thread>

#include "base/cancel_token.h"
#include "base/log.h"
#include "base/text.h"
#include "platform/files.h"
#include "platform/network.h"

namespace torvane::net {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace http = beast::http;
using asio::ip::tcp;
using boost::system::error_code;
using namespace std::chrono_literals;

using Clock = std::chrono::steady_clock;

constexpr auto kHeaderTime = 10s;  // for the handshake, a request to come in, and the peer's end
constexpr auto kPieceTime = 30s;   // for each piece of a body and of an answer
constexpr uint32_t kHeaderLimit = 32 << 10;
constexpr size_t kPiece = 256 << 10;
constexpr size_t kRead = 64 << 10;  // at once, where so much has come

Error net_error(const error_code& error) { return Error::io(IoKind::kOther, error.message()); }

}  // namespace

// What the listener and its connections share. Whoever holds `mutex` may look at the sockets.
struct HttpServer::State {
  HttpServerSetup setup;
  HttpHandler handler;
  std::optional<asio::ssl::context> tls;

  asio::io_context listening;
  std::optional<tcp::acceptor> acceptor;

  const CancelToken over;
  struct Open {
    int socket;
    asio::ip::address peer;
    bool is_stranger;
    bool ended = false;  // its thread is leaving
  };
  std::mutex mutex;
  std::list<Open> sockets;  // of the open connections

  bool hears(const tcp::endpoint& peer) const;
  bool make_room_for(const asio::ip::address& peer);  // with the mutex held
  void end(Open& open);                               // with the mutex held
  void converse(tcp::socket socket, asio::io_context& context, std::list<Open>::iterator place);
  static void listen(const std::shared_ptr<State>& state);
};

namespace {

// One connection, used from one thread. Each step waits for its end, but not for ever.
class Connection {
 public:
  Connection(asio::io_context& context, tcp::socket socket, asio::ssl::context* tls,
             std::optional<Clock::duration> time)
      : context_(context),
        plain_(std::move(socket)),
        end_(time ? Clock::now() + *time : Clock::time_point::max()) {
    if (tls) secure_.emplace(plain_, *tls);
    buffer_.reserve(kRead);  // else it stays as small as a header, and so does each read
  }

  void stay() {
    if (Clock::now() < end_) end_ = Clock::time_point::max();
  }

  error_code handshake() {
    if (!secure_) return {};
    return wait(kHeaderTime, [&](auto done) {
      secure_->async_handshake(asio::ssl::stream_base::server,
                               [done](const error_code& error) { done(error, 0); });
    });
  }

  template <class Parser>
  error_code read_header(Parser& parser) {
    return wait(kHeaderTime, [&](auto done) {
      on_stream([&](auto& stream) { http::async_read_header(stream, buffer_, parser, done); });
    });
  }
  template <class Parser>
  error_code read_some(Parser& parser) {
    return wait(kPieceTime, [&](auto done) {
      on_stream([&](auto& stream) { http::async_read_some(stream, buffer_, parser, done); });
    });
  }
  error_code write(std::string_view bytes) {
    while (!bytes.empty()) {
      const std::string_view piece = bytes.substr(0, kPiece);
      const error_code error = wait(kPieceTime, [&](auto done) {
        on_stream([&](auto& stream) {
          asio::async_write(stream, asio::buffer(piece.data(), piece.size()), done);
        });
      });
      if (error) return error;
      bytes.remove_prefix(piece.size());
    }
    return {};
  }
  void close() {
    if (secure_)
      wait(kHeaderTime, [&](auto done) {
        secure_->async_shutdown([done](const error_code& error) { done(error, 0); });
      });
    error_code ended;
    plain_.shutdown(tcp::socket::shutdown_send, ended);
    // A peer that is still sending would lose its answer if nobody listened any more.
    std::string piece(kPiece, '\0');
    const auto end = Clock::now() + kHeaderTime;
    while (!ended && Clock::now() < end)
      ended =
          wait(kHeaderTime, [&](auto done) { plain_.async_read_some(asio::buffer(piece), done); });
  }

 private:
  void on_stream(const auto& use) {
    if (secure_) return use(*secure_);
    use(plain_);
  }
  error_code wait(Clock::duration limit, const auto& begin) {
    if (Clock::now() >= end_) return asio::error::timed_out;
    error_code result;
    begin([&result](const error_code& error, size_t) { result = error; });
    context_.restart();
    context_.run_until(std::min(Clock::now() + limit, end_));
    if (context_.stopped()) return result;
    end_ = {};  // whoever was too slow once isn't waited for again
    plain_.cancel(result);
    context_.run();
    return asio::error::timed_out;
  }

  asio::io_context& context_;
  tcp::socket plain_;
  std::optional<asio::ssl::stream<tcp::socket&>> secure_;
  Clock::time_point end_;  // of all waiting
  beast::flat_buffer buffer_{kHeaderLimit + kPiece};
};

using Parser = http::request_parser<http::buffer_body>;

class IncomingBody : public HttpBody {
 public:
  IncomingBody(Connection& connection, Parser& parser) : connection_(connection), parser_(parser) {}

  Result<size_t> read(std::span<char> buffer) override {
    if (failure_) return fail(net_error(failure_));
    if (parser_.is_done() || buffer.empty()) return 0;
    if (!std::exchange(begun_, true) &&
        beast::iequals(parser_.get()[http::field::expect], "100-continue"))
      if (const auto error = connection_.write("HTTP/1.1 100 Continue\r\n\r\n"))
        return fail(net_error(error));
    auto& body = parser_.get().body();
    body.data = buffer.data();
    body.size = buffer.size();
    while (!parser_.is_done() && body.size == buffer.size()) {
      const error_code error = connection_.read_some(parser_);
      if (error && error != http::error::need_buffer) return fail(net_error(failure_ = error));
    }
    return buffer.size() - body.size;
  }

 private:
  Connection& connection_;
  Parser& parser_;
  bool begun_ = false;
  error_code failure_;  // a peer's end is told once: another read would wait for it in vain
};

HttpRequest request_of(const Parser& parser, HttpBody& body, const std::function<void()>& stay) {
  const auto& message = parser.get();
  const std::string_view target(message.target().data(), message.target().size());
  const size_t query = std::min(target.find('?'), target.size());
  HttpRequest request{.method = std::string(message.method_string()),
                      .path = std::string(target.substr(0, query)),
                      .query = std::string(target.substr(std::min(query + 1, target.size()))),
                      .body = body,
                      .stay = stay};
  for (const auto& field : message)
    request.headers.push_back({std::string(field.name_string()), std::string(field.value())});
  if (const auto size = parser.content_length()) request.body_size = *size;
  return request;
}

std::string header_of(const HttpResponse& response, uint64_t size, bool stays_open) {
  std::string text = fmt::format("HTTP/1.1 {} {}\r\nContent-Length: {}\r\n", response.status,
                                 std::string(http::obsolete_reason(
                                     http::int_to_status(static_cast<unsigned>(response.status)))),
                                 size);
  if (!response.content_type.empty())
    text += fmt::format("Content-Type: {}\r\n", response.content_type);
  for (const HttpHeader& header : response.headers)
    text += fmt::format("{}: {}\r\n", header.name, header.value);
  return text + (stays_open ? "Connection: keep-alive\r\n\r\n" : "Connection: close\r\n\r\n");
}

bool send_file(Connection& connection, const platform::File& file, uint64_t size) {
  std::string piece(kPiece, '\0');
  while (size > 0) {
    const auto read = file.read(std::span(piece).first(std::min<uint64_t>(size, kPiece)));
    if (!read || *read == 0) return false;  // it has become shorter
    if (connection.write(std::string_view(piece).substr(0, *read))) return false;
    size -= *read;
  }
  return true;
}

// False when the connection is of no use afterwards.
bool send(Connection& connection, HttpResponse response, bool with_body, bool stays_open) {
  std::optional<platform::File> file;
  uint64_t size = response.body.size();
  if (response.file) {
    auto opened = platform::File::open(*response.file);
    const auto status = opened ? opened->status() : Result<platform::FileStatus>();
    if (opened && status && status->is_regular()) {
      file = std::move(*opened);
      size = status->size;
    } else {
      response = {.status = 404};
      size = 0;
    }
  }
  if (connection.write(header_of(response, size, stays_open))) return false;
  if (!with_body) return true;
  return file ? send_file(connection, *file, size) : !connection.write(response.body);
}

// True when another request may follow.
bool answer_request(Connection& connection, const HttpHandler& handler,
                    const std::function<void()>& stay) {
  Parser parser;
  parser.header_limit(kHeaderLimit);
  parser.body_limit(
      std::numeric_limits<uint64_t>::max());  // whoever reads it knows how much there may be
  if (const error_code error = connection.read_header(parser)) {
    const bool spoken = error.category() == error_code(http::error::bad_field).category() &&
                        error != http::error::end_of_stream &&
                        error != http::error::partial_message;
    const int status = error == http::error::header_limit ? 431 : 400;
    if (spoken) send(connection, {.status = status}, true, false);
    return false;
  }
  IncomingBody body(connection, parser);
  const HttpRequest request = request_of(parser, body, stay);
  HttpResponse response{.status = 500};
  try {
    response = handler(request);
  } catch (const std::exception& exception) {  // no memory, for one
    log::error("net", "{} {}: {}", request.method, request.path, exception.what());
  }
  const bool stays_open = parser.keep_alive() && parser.is_done();
  return send(connection, std::move(response), request.method != "HEAD", stays_open) && stays_open;
}

Result<tcp::acceptor> open_port(asio::io_context& context, const HttpServerSetup& setup) {
  const auto address = setup.callers == Callers::kNetwork ? asio::ip::address_v4::any()
                                                          : asio::ip::address_v4::loopback();
  error_code error;
  for (const uint16_t port : setup.ports) {
    tcp::acceptor acceptor(context);
    const tcp::endpoint endpoint(address, port);
    acceptor.open(endpoint.protocol(), error);
    // A port that was just left is free; one that somebody listens on isn't.
    if (!error) acceptor.set_option(tcp::acceptor::reuse_address(true), error);
    if (!error) acceptor.bind(endpoint, error);
    if (!error) acceptor.listen(tcp::acceptor::max_listen_connections, error);
    if (error) continue;
    platform::keep_from_engines(acceptor.native_handle());
    return acceptor;
  }
  return fail(Error::io(error.value()));
}

Result<asio::ssl::context> tls_context(const TlsIdentity& identity) {
  asio::ssl::context context(asio::ssl::context::tls_server);
  error_code error;
  context.set_options(asio::ssl::context::no_tlsv1 | asio::ssl::context::no_tlsv1_1, error);
  if (!error)
    context.use_certificate(asio::buffer(identity.certificate), asio::ssl::context::asn1, error);
  if (!error)
    context.use_private_key(asio::buffer(identity.private_key), asio::ssl::context::asn1, error);
  if (error) return fail(net_error(error));
  return context;
}

}  // namespace

std::optional<std::string_view> HttpRequest::header(std::string_view name) const {
  const auto found = std::ranges::find_if(
      headers, [&](const HttpHeader& header) { return equal_ignoring_case(header.name, name); });
  if (found == headers.end()) return std::nullopt;
  return found->value;
}

Result<std::optional<std::string>> HttpRequest::read_body(uint64_t limit) const {
  if (body_size.value_or(0) > limit) return std::nullopt;
  std::string bytes;
  bytes.reserve(body_size.value_or(0));
  std::string piece(64 << 10, '\0');
  while (const size_t size = TRY(body.read(piece))) {
    if (bytes.size() + size > limit) return std::nullopt;
    bytes.append(piece, 0, size);
  }
  return bytes;
}

Result<std::unique_ptr<HttpServer>> HttpServer::start(const HttpServerSetup& setup,
                                                      HttpHandler handler) {
  const auto state = std::make_shared<State>();
  state->setup = setup;
  state->handler = std::move(handler);
  if (setup.identity) state->tls = TRY(tls_context(*setup.identity));
  state->acceptor = TRY(open_port(state->listening, setup));
  const uint16_t port = state->acceptor->local_endpoint().port();

  return std::unique_ptr<HttpServer>(new HttpServer(state, port));
}

bool HttpServer::State::hears(const tcp::endpoint& peer) const {
  return setup.callers != Callers::kOwnUser ||
         platform::is_own_connection(peer.address().to_string(), peer.port(),
                                     acceptor->local_endpoint().port());
}

bool HttpServer::State::make_room_for(const asio::ip::address& peer) {
  std::map<asio::ip::address, size_t> by_peer;
  size_t all = 0;
  for (const Open& open : sockets)
    if (!open.ended) ++all, ++by_peer[open.peer];
  const size_t own = by_peer[peer];
  if (setup.callers == Callers::kNetwork && 2 * own >= setup.connections) return false;
  if (all < setup.connections) return true;
  // Among strangers, whoever has the most gives way: they can't keep anybody out.
  Open* last = nullptr;
  for (Open& open : sockets)
    if (open.is_stranger && !open.ended && by_peer[open.peer] > (last ? by_peer[last->peer] : own))
      last = &open;
  if (last) end(*last);
  return last;
}

void HttpServer::State::end(Open& open) {
  open.ended = true;
  platform::end_connection(open.socket);
}

// Until its socket is listed, nobody can end the connection; it is open as long as it is listed.
void HttpServer::State::converse(tcp::socket socket, asio::io_context& context,
                                 std::list<Open>::iterator place) {
  // An answer goes out in two parts, and the second would wait until the peer has confirmed the
  // first.
  error_code error;
  socket.set_option(tcp::no_delay(true), error);
  Connection connection(context, std::move(socket), tls ? &*tls : nullptr, setup.stranger_time);
  const auto stay = [&] {
    connection.stay();
    const std::lock_guard lock(mutex);
    place->is_stranger = false;
  };
  if (!error && !connection.handshake())
    while (answer_request(connection, handler, stay)) {
    }
  connection.close();
  std::lock_guard lock(mutex);
  sockets.erase(place);
}

void HttpServer::State::listen(const std::shared_ptr<State>& state) {
  while (!state->over.cancelled()) {
    try {
      const auto context = std::make_shared<asio::io_context>();
      tcp::endpoint peer;
      tcp::socket socket = state->acceptor->accept(*context, peer);
      if (!state->hears(peer)) continue;
      const std::lock_guard lock(state->mutex);
      if (state->over.cancelled() || !state->make_room_for(peer.address())) continue;
      platform::keep_from_engines(socket.native_handle());
      std::list<Open> listed = {
          {socket.native_handle(), peer.address(), state->setup.stranger_time.has_value()}};
      std::thread([=, place = listed.begin(), socket = std::move(socket)]() mutable {
        state->converse(std::move(socket), *context, place);
      }).detach();
      state->sockets.splice(state->sockets.end(), listed);
    } catch (const std::exception&) {  // no open files or threads are left, for one
      state->over.wait_for(100ms);
    }
  }
  const std::lock_guard lock(state->mutex);
  state->acceptor->close();  // the port is free at once, whoever still works
}

HttpServer::HttpServer(std::shared_ptr<State> state, uint16_t port)
    : state_(std::move(state)),
      port_(port),
      listener_([state = state_] { State::listen(state); }) {}

HttpServer::~HttpServer() {
  std::lock_guard lock(state_->mutex);
  state_->over.cancel();
  for (State::Open& open : state_->sockets) state_->end(open);
  platform::end_connection(state_->acceptor->native_handle());  // wakes the listener
}

}  // namespace torvane::net
