#include "net/http_client.h"

#include <gmock/gmock.h>

#include <latch>

#include "net/test_server.h"

namespace torvane::net {
namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

TEST(HttpClient, SendsWhatItIsGivenAndReadsTheAnswer) {
  const TestServer server([](const TestServer::Request& request) {
    return HttpResponse{.status = request.method == "GET" ? 200 : 403, .body = "answer"};
  });
  const auto got =
      call_server({.url = server.url("/a"), .headers = {{"X-Name", "n"}}, .limit = 6}).value();
  EXPECT_TRUE(got.succeeded());
  EXPECT_EQ(got.body, "answer");
  const auto posted = call_server({.url = server.url("/b"), .body = "text", .limit = 6}).value();
  EXPECT_EQ(posted.status, 403);
  EXPECT_EQ(posted.body, "");  // of a success only
  const auto requests = server.requests();
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(requests[0].header("X-Name"), "n");
  EXPECT_EQ(requests[1].method + requests[1].path + requests[1].body, "POST/btext");
}

TEST(HttpClient, ReadsNoMoreThanItWants) {
  const TestServer server([](const TestServer::Request& request) {
    return HttpResponse{.body = std::string(request.path == "/long" ? 100'001 : 100'000, 'x')};
  });
  const auto get = [&](std::string_view path) {
    return call_server({.url = server.url(path), .limit = 100'000}).value();
  };
  EXPECT_EQ(get("/").body.size(), 100'000u);
  EXPECT_FALSE(get("/").too_large);
  EXPECT_TRUE(get("/long").too_large);
  EXPECT_TRUE(call_server({.url = server.url("/")})->too_large);
}

TEST(HttpClient, FollowsRedirectsAsFarAsItIsAllowed) {
  const TestServer server([](const TestServer::Request& request) {
    const int step = request.path[1] - '0';
    if (step == 0) return HttpResponse{.body = "end"};
    return HttpResponse{.status = 302, .headers = {{"Location", fmt::format("/{}", step - 1)}}};
  });
  const auto status = [&](std::string_view path, std::string_view refused = "none") {
    const HttpCall call{
        .url = server.url(path),
        .limit = 10,
        .redirects = 3,
        .may_follow = [&](const std::string& url) { return !url.ends_with(refused); }};
    return call_server(call)->status;
  };
  EXPECT_EQ(status("/3"), 200);
  EXPECT_EQ(status("/4"), 302);
  EXPECT_EQ(status("/2", "/1"), 302);
  EXPECT_EQ(call_server({.url = server.url("/1")})->status, 302);
}

TEST(HttpClient, GivesUpOnServersThatAreSlowOrCannotBeTrusted) {
  const auto end = std::make_shared<std::latch>(1);
  const auto wait = [end](const TestServer::Request&) {
    end->wait();
    return HttpResponse{};
  };
  {
    const TestServer slow(wait);
    const auto late = call_server({.url = slow.url("/"), .patience = {.all = 300ms}});
    EXPECT_EQ(late.error().io_kind(), IoKind::kTimedOut);
    end->count_down();
  }
  const TestServer other(wait, "elsewhere");
  EXPECT_THAT(call_server({.url = other.url("/")}).error().detail(), HasSubstr("certificate"));
  setenv("SSL_CERT_FILE", "/etc/ssl/certs/ca-certificates.crt", 1);
  EXPECT_THAT(call_server({.url = other.url("/")}).error().detail(), HasSubstr("certificate"));
  EXPECT_TRUE(other.requests().empty());
  EXPECT_FALSE(call_server({.url = "file:///etc/passwd", .limit = 10'000}));
}

}  // namespace
}  // namespace torvane::net
