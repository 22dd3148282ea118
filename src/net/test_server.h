// For tests of those who call servers elsewhere: one on this machine, over https. Its certificate
// is trusted as long as it lives, unless it is made for another host.
#pragma once

#include <gtest/gtest.h>

#include <mutex>

#include "base/base64.h"
#include "net/http_client.h"
#include "net/http_server.h"
#include "net/server_threads.h"
#include "platform/files.h"
#include "platform/temporary_folder.h"

namespace torvane::net {

// For those who call it: however busy the machine is.
inline const Patience kEndlessPatience{std::chrono::minutes(5), std::chrono::minutes(5)};

class TestServer {
 public:
  struct Request {
    std::string method, path, body;
    std::vector<HttpHeader> headers;

    std::string header(std::string_view name) const {
      for (const HttpHeader& header : headers)
        if (header.name == name) return header.value;
      return "";
    }
  };
  using Answer = std::function<HttpResponse(const Request&)>;

  explicit TestServer(Answer answer, const std::string& host = "localhost")
      : state_(new State{.answer = std::move(answer)}) {
    const auto identity = std::make_shared<TlsIdentity>(make_tls_identity("Test", host).value());
    const Path trusted = folder_.path() / "trusted.pem";
    EXPECT_TRUE(platform::write_new_file(trusted, pem(identity->certificate)));
    setenv("SSL_CERT_FILE", trusted.c_str(), 1);
    // Its threads may outlive this object.
    server_ =
        HttpServer::start({.identity = identity}, [state = state_](const HttpRequest& request) {
          return state->answer_to(request);
        }).value();
  }
  ~TestServer() { unsetenv("SSL_CERT_FILE"); }

  std::string url(std::string_view path) const {
    return fmt::format("https://localhost:{}{}", server_->port(), path);
  }
  // All so far.
  std::vector<Request> requests() const {
    const std::lock_guard lock(state_->mutex);
    return state_->requests;
  }

 private:
  struct State {
    const Answer answer;
    std::mutex mutex = {};
    std::vector<Request> requests = {};

    HttpResponse answer_to(const HttpRequest& request) {
      const Request seen{request.method, request.path,
                         request.read_body(1 << 20).value_or(std::nullopt).value_or("too large"),
                         request.headers};
      {
        const std::lock_guard lock(mutex);
        requests.push_back(seen);
      }
      return answer(seen);
    }
  };

  static std::string pem(const std::string& certificate) {
    std::string text = "-----BEGIN CERTIFICATE-----\n";
    const std::string encoded = base64(certificate);
    for (size_t at = 0; at < encoded.size(); at += 64) text += encoded.substr(at, 64) + '\n';
    return text + "-----END CERTIFICATE-----\n";
  }

  const platform::TemporaryFolder folder_;
  const std::shared_ptr<State> state_;
  std::unique_ptr<HttpServer> server_;
};

}  // namespace torvane::net
