#include "net/http_client.h"

#include <curl/curl.h>

#include <cstdlib>

#include "base/text.h"

namespace torvane::net {
namespace {

using namespace std::chrono_literals;
using Take = std::function<Result<>(std::string_view piece)>;
using Clock = std::chrono::steady_clock;

constexpr long kSilentSeconds = 60;

template <auto function>
struct Free {
  template <class T>
  void operator()(T* object) const {
    function(object);
  }
};
using Handle = std::unique_ptr<CURL, Free<curl_easy_cleanup>>;
using Headers = std::unique_ptr<curl_slist, Free<curl_slist_free_all>>;

// One request and its answer.
class Exchange {
 public:
  Exchange(const HttpCall& call, const Take& take, const CancelToken& cancel)
      : call_(call), take_(take), cancel_(cancel) {}

  Result<HttpAnswer> run(const std::string& url, std::optional<Clock::time_point> end) {
    static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
    if (ready != CURLE_OK || !curl_) return fail("libcurl can't be used");
    prepare(url);
    if (end) {
      const auto left = std::chrono::ceil<std::chrono::milliseconds>(*end - Clock::now());
      set(CURLOPT_TIMEOUT_MS, static_cast<long>(std::max(left, 1ms).count()));
    }
    const CURLcode code = curl_easy_perform(curl_.get());
    TRY(cancel_.check());
    TRY(std::move(result_));
    HttpAnswer answer{.status = status(),
                      .too_large = too_large_ || code == CURLE_FILESIZE_EXCEEDED};
    if (code != CURLE_OK && !answer.too_large)
      return fail(Error::io(code == CURLE_OPERATION_TIMEDOUT ? IoKind::kTimedOut : IoKind::kOther,
                            curl_easy_strerror(code)));
    return answer;
  }

  // Where the answer sends us; empty when it doesn't.
  std::string redirect() const {
    const char* url = nullptr;
    curl_easy_getinfo(curl_.get(), CURLINFO_REDIRECT_URL, &url);
    return url ? url : "";
  }

 private:
  template <class T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(curl_.get(), option, value);
  }

  void prepare(const std::string& url) {
    set(CURLOPT_URL, url.c_str());
    set(CURLOPT_PROTOCOLS_STR, "http,https");
    set(CURLOPT_NOSIGNAL, 1L);
    set(CURLOPT_CONNECTTIMEOUT_MS, static_cast<long>(call_.patience.connecting.count()));
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);
    set(CURLOPT_LOW_SPEED_TIME, kSilentSeconds);
    set(CURLOPT_MAXFILESIZE_LARGE, static_cast<curl_off_t>(call_.limit));
    if (const char* certificates = std::getenv("SSL_CERT_FILE")) set(CURLOPT_CAINFO, certificates);
    for (const HttpHeader& header : call_.headers)
      headers_.reset(
          curl_slist_append(headers_.release(), (header.name + ": " + header.value).c_str()));
    set(CURLOPT_HTTPHEADER, headers_.get());
    if (call_.body) {
      set(CURLOPT_POST, 1L);
      set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(call_.body->size()));
      set(CURLOPT_POSTFIELDS, call_.body->data());
    }
    set(CURLOPT_WRITEDATA, this);
    set(
        CURLOPT_WRITEFUNCTION, +[](const char* bytes, size_t, size_t size, void* exchange) {
          return static_cast<Exchange*>(exchange)->take({bytes, size}) ? size
                                                                       : CURL_WRITEFUNC_ERROR;
        });
    set(CURLOPT_NOPROGRESS, 0L);
    set(CURLOPT_XFERINFODATA, &cancel_);
    set(
        CURLOPT_XFERINFOFUNCTION,
        +[](void* cancel, curl_off_t, curl_off_t, curl_off_t, curl_off_t) -> int {
          return static_cast<const CancelToken*>(cancel)->cancelled();
        });
  }

  int status() const {
    long status = 0;
    curl_easy_getinfo(curl_.get(), CURLINFO_RESPONSE_CODE, &status);
    return static_cast<int>(status);
  }

  bool take(std::string_view piece) {
    received_ += piece.size();
    too_large_ = received_ > call_.limit;
    if (too_large_) return false;
    if (HttpAnswer{.status = status()}.succeeded()) result_ = take_(piece);
    return result_.has_value();
  }

  const HttpCall& call_;
  const Take& take_;
  const CancelToken& cancel_;
  const Handle curl_{curl_easy_init()};
  Headers headers_;
  uint64_t received_ = 0;
  bool too_large_ = false;
  Result<> result_ = {};  // why the receiver has ended it, if it has
};

}  // namespace

Result<HttpAnswer> call_server(const HttpCall& call, const Take& take, const CancelToken& cancel) {
  std::optional<Clock::time_point> end;
  if (call.patience.all) end = Clock::now() + *call.patience.all;
  std::string url(trim(call.url));
  for (int followed = 0;; ++followed) {
    Exchange exchange(call, take, cancel);
    const HttpAnswer answer = TRY(exchange.run(url, end));
    const std::string target = exchange.redirect();
    if (target.empty() || followed == call.redirects || !call.may_follow(target)) return answer;
    url = target;
  }
}

Result<HttpAnswer> call_server(const HttpCall& call, const CancelToken& cancel) {
  std::string body;
  const Take keep = [&](std::string_view piece) -> Result<> {
    body += piece;
    return {};
  };
  HttpAnswer answer = TRY(call_server(call, keep, cancel));
  answer.body = std::move(body);
  return answer;
}

}  // namespace torvane::net
