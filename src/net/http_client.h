// Requests to servers elsewhere, over http and https. Certificates have to be good: for the system,
// or for whoever is named in the file that SSL_CERT_FILE names. Limits of size and time stand here,
// once.
//
//   const HttpAnswer answer = TRY(call_server({.url = url, .limit = 65'536}));
#pragma once

#include <chrono>
#include <functional>

#include "base/cancel_token.h"
#include "net/http_header.h"

namespace torvane::net {

struct Patience {
  std::chrono::milliseconds connecting = std::chrono::seconds(30);
  // For the whole exchange. Without one it may take its time, as long as something comes.
  std::optional<std::chrono::milliseconds> all = {};
};

struct HttpCall {
  std::string url;
  std::vector<HttpHeader> headers = {};
  std::optional<std::string> body = {};  // is posted; without one the call is a GET
  Patience patience = {};
  uint64_t limit = 0;  // of the answer's body
  // Redirects are followed at most so often, and only to addresses that this agrees to. The last
  // answer counts, even when it is one more redirect.
  int redirects = 0;
  std::function<bool(const std::string& url)> may_follow = [](const std::string&) { return true; };
};

struct HttpAnswer {
  int status = 0;
  std::string body;
  bool too_large = false;  // its body is longer than the limit, and was not read to its end

  bool succeeded() const { return status >= 200 && status < 300; }
};

// A cancel is heard within a second, also while nothing comes.
Result<HttpAnswer> call_server(const HttpCall& call, const CancelToken& cancel = {});
// A call with a long answer: `take` gets the body of a success piece by piece, and may end it.
Result<HttpAnswer> call_server(const HttpCall& call,
                               const std::function<Result<>(std::string_view piece)>& take,
                               const CancelToken& cancel);

}  // namespace torvane::net
