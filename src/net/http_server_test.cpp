#include "net/http_server.h"

#include <gmock/gmock.h>
#include <pthread.h>
#include <unistd.h>

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/ssl.hpp>
#include <boost/asio/write.hpp>
#include <list>
#include <semaphore>

#include "net/server_threads.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::net {
namespace {

namespace asio = boost::asio;
using asio::ip::tcp;
using namespace std::literals;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

class Client {
 public:
  explicit Client(uint16_t port, const char* address = "127.0.0.1")
      : socket_(context_, {asio::ip::make_address(address), 0}) {
    socket_.connect({asio::ip::address_v4::loopback(), port});
  }
  // All that comes until the server ends the connection.
  std::string say(const std::string& text) {
    boost::system::error_code ended;
    std::string answer;
    asio::write(socket_, asio::buffer(text), ended);
    asio::read(socket_, asio::dynamic_buffer(answer), ended);
    return answer;
  }
  tcp::socket& socket() { return socket_; }

 private:
  asio::io_context context_;
  tcp::socket socket_;
};

HttpResponse echo(const HttpRequest& request) {
  const auto body = request.read_body(10);
  if (!body) return {.status = 500};
  if (!*body) return {.status = 413};
  return {.body = fmt::format("{} {} {} {} {}", request.method, request.path, request.query,
                              request.header("X-NAME").value_or("-"), **body)};
}

TEST(HttpServer, AnswersOneRequestAfterAnother) {
  const auto server = HttpServer::start({}, echo).value();
  const std::string answers =
      Client(server->port())
          .say(
              "POST /a?b=1 HTTP/1.1\r\nHost: x\r\nx-name: n\r\nContent-Length: 3\r\n\r\nabc"
              "GET / HTTP/1.1\r\nHost: x\r\nConnection: close\r\n\r\n");
  EXPECT_THAT(answers, StartsWith("HTTP/1.1 200 OK\r\nContent-Length: 17\r\n"));
  EXPECT_THAT(answers, HasSubstr("\r\n\r\nPOST /a b=1 n abcHTTP/1.1 200 OK"));
  EXPECT_THAT(answers, EndsWith("\r\n\r\nGET /  - "));
}

TEST(HttpServer, RefusesWhatItCantUse) {
  const auto server = HttpServer::start({}, echo).value();
  const auto say = [&](const std::string& text) { return Client(server->port()).say(text); };
  const std::string post = "POST / HTTP/1.1\r\nHost: x\r\n";
  EXPECT_THAT(say(post + "Content-Length: 11\r\n\r\n"), StartsWith("HTTP/1.1 413"));
  EXPECT_THAT(say(post + "Content-Length: 9000000\r\n\r\n" + std::string(9'000'000, 'x')),
              StartsWith("HTTP/1.1 413"))
      << "also to a peer that sends all of it first";
  EXPECT_THAT(say(post + "Transfer-Encoding: chunked\r\n\r\nb\r\nhello world\r\n"),
              StartsWith("HTTP/1.1 413"));
  EXPECT_THAT(say("no request\r\n\r\n"), StartsWith("HTTP/1.1 400"));
  EXPECT_THAT(say(post + "x: " + std::string(40'000, 'x')), StartsWith("HTTP/1.1 431"));
}

TEST(HttpServer, WaitsForNoMoreOfABodyThatIsCutOff) {
  const auto server = HttpServer::start({}, [](const HttpRequest& request) {
                        const bool whole = request.read_body(10) || request.read_body(10);
                        return HttpResponse{.status = whole ? 200 : 400};
                      }).value();
  const std::string begun = "PUT / HTTP/1.1\r\nContent-Length: 3\r\n\r\nab";
  Client client(server->port());
  asio::write(client.socket(), asio::buffer(begun));
  client.socket().shutdown(tcp::socket::shutdown_send);
  EXPECT_THAT(client.say(""), StartsWith("HTTP/1.1 400"));
}

TEST(HttpServer, SendsFilesAndSaysWhenThereIsNone) {
  const platform::TemporaryFolder folder;
  const std::string content(1 << 20, 'x');
  ASSERT_TRUE(platform::write_new_file(folder.path() / "a", content));
  const auto server = HttpServer::start({}, [&](const HttpRequest& request) {
                        return HttpResponse{.file = folder.path() / request.path.substr(1)};
                      }).value();
  EXPECT_THAT(Client(server->port()).say("GET /a HTTP/1.1\r\nConnection: close\r\n\r\n"),
              EndsWith("\r\n\r\n" + content));
  EXPECT_THAT(Client(server->port()).say("GET /b HTTP/1.1\r\nConnection: close\r\n\r\n"),
              StartsWith("HTTP/1.1 404"));
}

TEST(HttpServer, EndsEveryConnectionAndFreesItsPort) {
  auto server = HttpServer::start({.connections = 1}, echo).value();
  const uint16_t port = server->port();
  Client half(port);
  asio::write(half.socket(), asio::buffer(std::string("POST / HTTP/1.1\r\n")));
  EXPECT_FALSE(HttpServer::start({.ports = {port}}, echo));
  EXPECT_EQ(Client(port).say("GET / HTTP/1.1\r\n\r\n"), "") << "there is one connection already";
  server.reset();
  EXPECT_EQ(half.say(""), "");
  EXPECT_TRUE(HttpServer::start({.ports = {port}}, echo));
}

TEST(HttpServer, EndsAtOnceForAPeerThatHasNoRoomToSend) {
  std::binary_semaphore begun(0), leave(0);
  auto server = HttpServer::start({}, [&](const HttpRequest&) {
                  begun.release();
                  leave.acquire();
                  return HttpResponse();
                }).value();
  const std::string body(20'000'000, 'x');  // more than the system holds on the way
  Client client(server->port());
  std::jthread sending([&] {
    asio::write(client.socket(),
                asio::buffer("POST / HTTP/1.1\r\nContent-Length: 20000000\r\n\r\n"s));
    client.say(body);
  });
  begun.acquire();
  std::this_thread::sleep_for(300ms);  // until nothing more fits between the two
  const auto end = std::chrono::steady_clock::now();
  server.reset();
  leave.release();
  sending.join();
  EXPECT_LT(std::chrono::steady_clock::now() - end, 50s) << "the system itself would take 107 s";
}

TEST(HttpServer, GivesStrangersLittleTime) {
  constexpr std::chrono::milliseconds kTime = 3s;
  std::binary_semaphore known(0);
  const auto handler = [&](const HttpRequest& request) {
    if (request.path == "/known") {
      request.stay();
      known.release();
    }
    return HttpResponse{.status = request.read_body(100) ? 200 : 400};
  };
  const auto server = HttpServer::start({.stranger_time = kTime}, handler).value();
  const auto begin = [](Client& client, const std::string& path) {
    const std::string header = " HTTP/1.1\r\nConnection: close\r\nContent-Length: 100\r\n\r\n";
    asio::write(client.socket(), asio::buffer("POST " + path + header));
  };
  Client phone(server->port()), stranger(server->port());
  begin(phone, "/known");
  known.acquire();
  begin(stranger, "/");
  boost::system::error_code ended;
  int sent = 0;
  for (; sent < 100 && !ended; ++sent) {
    asio::write(stranger.socket(), asio::buffer("x", 1), ended);
    std::this_thread::sleep_for(2 * kTime / 100);
  }
  EXPECT_LT(sent, 100) << "each byte came in time, but not the whole";
  EXPECT_THAT(phone.say(std::string(100, 'x')), StartsWith("HTTP/1.1 200"));
}

TEST(HttpServer, HearsNoOtherUserOfTheMachine) {
  if (::getuid() != 0) GTEST_SKIP() << "only root can be somebody else";
  const auto server = HttpServer::start({}, echo).value();
  const auto ask_as = [&](int user) {
    const std::string command = fmt::format(
        "setpriv --reuid={} --clear-groups bash -c 'exec 3<>/dev/tcp/127.0.0.1/{}; "
        "printf \"GET / HTTP/1.1\\r\\nConnection: close\\r\\n\\r\\n\" >&3; cat <&3' 2>&1",
        user, server->port());
    const std::unique_ptr<FILE, decltype(&pclose)> asking(popen(command.c_str(), "r"), &pclose);
    std::string answer(100, '\0');
    answer.resize(fread(answer.data(), 1, answer.size(), asking.get()));
    return answer;
  };
  EXPECT_THAT(ask_as(0), StartsWith("HTTP/1.1 200"));
  EXPECT_THAT(ask_as(65534), testing::Not(HasSubstr("HTTP/1.1")));
}

TEST(HttpServer, LeavesRoomForOtherAddresses) {
  const auto server =
      HttpServer::start({.callers = Callers::kNetwork, .connections = 2}, echo).value();
  const std::string request = "GET / HTTP/1.1\r\nConnection: close\r\n\r\n";
  const Client greedy(server->port());
  EXPECT_EQ(Client(server->port()).say(request), "");
  EXPECT_THAT(Client(server->port(), "127.0.0.2").say(request), StartsWith("HTTP/1.1 200"));
}

TEST(HttpServer, StrangersKeepNobodyOut) {
  const auto handler = [](const HttpRequest& request) {
    request.stay();
    return HttpResponse{.status = request.read_body(1) ? 200 : 400};
  };
  const auto server =
      HttpServer::start({.callers = Callers::kNetwork, .connections = 4, .stranger_time = 10min},
                        handler)
          .value();
  std::list<Client> strangers, phones;
  for (const char* address : {"127.0.0.2", "127.0.0.2", "127.0.0.3", "127.0.0.3"})
    strangers.emplace_back(server->port(), address);
  for (const char* address : {"127.0.0.4", "127.0.0.4", "127.0.0.5", "127.0.0.6"}) {
    std::string answer(12, 0);
    asio::write(phones.emplace_back(server->port(), address).socket(),
                asio::buffer("GET / HTTP/1.1\r\n\r\n"s));
    asio::read(phones.back().socket(), asio::buffer(answer));
    EXPECT_EQ(answer, "HTTP/1.1 200");
  }
  EXPECT_EQ(Client(server->port(), "127.0.0.7").say(""), "") << "those who are known stay";
}

TEST(HttpServer, GoesOnWhenTheSystemGivesNoThread) {
  const auto server = HttpServer::start({}, echo).value();
  const std::string request = "GET / HTTP/1.1\r\nConnection: close\r\n\r\n";
  pthread_attr_t usual, too_large;
  pthread_getattr_default_np(&usual);
  pthread_getattr_default_np(&too_large);
  pthread_attr_setstacksize(&too_large, size_t{1} << 50);
  pthread_setattr_default_np(&too_large);
  EXPECT_EQ(Client(server->port()).say(request), "");
  pthread_setattr_default_np(&usual);
  EXPECT_THAT(Client(server->port()).say(request), StartsWith("HTTP/1.1 200"));
}

TEST(HttpServer, SpeaksTlsAsThePeerWasTold) {
  const auto identity = std::make_shared<TlsIdentity>(make_tls_identity("Torvane").value());
  EXPECT_TRUE(identity->matches());
  EXPECT_FALSE((TlsIdentity{identity->certificate, make_tls_identity("x")->private_key}.matches()));
  const auto server = HttpServer::start({.identity = identity}, echo).value();

  asio::ssl::context tls(asio::ssl::context::tls_client);
  Client client(server->port());
  asio::ssl::stream<tcp::socket&> stream(client.socket(), tls);
  stream.handshake(asio::ssl::stream_base::client);
  asio::write(stream, asio::buffer(std::string("GET / HTTP/1.1\r\nConnection: close\r\n\r\n")));
  std::string answer;
  boost::system::error_code ended;
  asio::read(stream, asio::dynamic_buffer(answer), ended);
  EXPECT_THAT(answer, EndsWith("GET /  - "));
  const std::unique_ptr<X509, decltype(&X509_free)> shown(
      SSL_get1_peer_certificate(stream.native_handle()), X509_free);
  unsigned char* der = nullptr;
  const int size = i2d_X509(shown.get(), &der);
  EXPECT_EQ(std::string(reinterpret_cast<char*>(der), size), identity->certificate);
  OPENSSL_free(der);
}

}  // namespace
}  // namespace torvane::net
