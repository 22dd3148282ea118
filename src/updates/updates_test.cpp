#include <gmock/gmock.h>

#include "json/json.h"
#include "net/test_server.h"
#include "updates/semantic_version.h"
#include "updates/update_service.h"

namespace torvane::updates {
namespace {

using net::HttpResponse;
using net::TestServer;
using namespace std::chrono_literals;

constexpr std::string_view kWebsite = "https://torvane.example/download/torvane.deb";

std::string release(const std::string& version, std::string_view website = kWebsite,
                    const std::string& more = "") {
  return fmt::format(R"({{"version":"{}","publishedAt":"2027-01-02T03:04:05Z",)"
                     R"("notes":{{"zh-CN":"新","en":"new"}},"downloads":{{"website":"{}"{}}}}})",
                     version, website, more);
}

std::string manifest(const std::string& releases, int schema = 1) {
  return fmt::format(R"({{"schemaVersion":{},"releases":{{{}}}}})", schema, releases);
}

std::string for_linux(const std::string& release) { return "\"linux-x86_64\":" + release; }

const ReleaseHosts kHosts =
    ReleaseHosts::of("https://www.torvane.example/updates/latest.json", "pan.example");

// What a version 0.9.1 on Linux is told.
std::string verdict(const std::string& text) {
  const auto read = json::read<Manifest>(text);
  if (!read || !is_valid(*read, kHosts)) return "invalid";
  const auto reply = find_update({now(), *read}, "linux-x86_64", "0.9.1", false);
  return reply ? std::string(name_of(reply->status)) : "invalid";
}

TEST(Manifest, TellsWhetherThereIsANewerRelease) {
  const std::pair<std::string, std::string> cases[] = {
      {"0.9.1", "upToDate"},          {"v0.9.1", "upToDate"}, {"0.9.2-beta.1", "upToDate"},
      {"0.9.1+build.7", "upToDate"},  {"0.9.0", "upToDate"},  {"0.9.2", "updateAvailable"},
      {"v0.10.0", "updateAvailable"}, {"V0.9.2", "invalid"},  {"0.9", "invalid"},
      {"0.9.02", "invalid"},
  };
  for (const auto& [version, expected] : cases)
    EXPECT_EQ(verdict(manifest(for_linux(release(version)))), expected) << version;
  EXPECT_EQ(verdict(manifest("")), "platformUnavailable");
  EXPECT_EQ(verdict(manifest("\"windows-x86_64\":" + release("1.0.0"))), "platformUnavailable");
}

TEST(Manifest, IsNotBelievedWithASingleFault) {
  const auto with = [](std::string_view website, const std::string& more = "") {
    return verdict(manifest("\"another\":" + release("1.0.0", website, more)));
  };
  const auto good = "platformUnavailable", bad = "invalid";
  EXPECT_EQ(verdict(manifest(for_linux(release("0.9.2")), 2)), bad);
  EXPECT_EQ(verdict(manifest(for_linux(release("0.9.2")) + ",\"another\":" + release("x"))), bad);
  EXPECT_EQ(with("https://www.torvane.example//download//a"), good);
  for (const char* link :
       {"https://torvane.example/download/", "http://torvane.example/download/a",
        "https://torvane.example:8443/download/a", "https://ann@torvane.example/download/a",
        "https://other.example/download/a", "https://torvane.example/a/download",
        "https://torvane.example/download/../a"})
    EXPECT_EQ(with(link), bad) << link;
  EXPECT_EQ(with(kWebsite, R"(,"quark":"https://pan.example/s/aB3","quarkCode":")" +
                               std::string(64, 'x') + "\""),
            good);
  EXPECT_EQ(with(kWebsite, R"(,"quarkCode":")" + std::string(65, 'x') + "\""), bad);
  for (const char* path : {"s/a_b", "s/", "s/a/b"})
    EXPECT_EQ(with(kWebsite, fmt::format(R"(,"quark":"https://pan.example/{}")", path)), bad);
}

TEST(SemanticVersion, OrdersAsTheStandardSays) {
  const char* const ordered[] = {"1.0.0-alpha",  "1.0.0-alpha.1", "1.0.0-alpha.beta", "1.0.0-beta",
                                 "1.0.0-beta.2", "1.0.0-beta.11", "1.0.0-rc.1",       "1.0.0",
                                 "1.0.9",        "1.0.10"};
  for (size_t i = 0; i + 1 < std::size(ordered); ++i)
    EXPECT_LT(*SemanticVersion::parse(ordered[i]), *SemanticVersion::parse(ordered[i + 1]));
}

class Updates : public testing::Test {
 protected:
  UpdateService service() {
    return UpdateService({.address = server.url("/updates/latest.json"),
                          .cache_file = folder.path() / "data/update-notice.json",
                          .clock = [this] { return time; },
                          .patience = net::kEndlessPatience});
  }
  static std::string told(const UpdateCheck& check) {
    if (!check) return std::string(name_of(check.error().code));
    return std::string(name_of(check->status)) + (check->from_cache ? " (cache)" : "");
  }

  const platform::TemporaryFolder folder;
  Time time = now();
  HttpResponse answer{.body =
                          manifest(for_linux(release("0.9.2", "https://localhost/download/a")))};
  const TestServer server{[this](const TestServer::Request&) { return answer; }};
};

TEST_F(Updates, AreLookedForOnceADay) {
  {
    auto first = service();
    EXPECT_TRUE(first.can_check());
    EXPECT_EQ(told(first.check(false)), "updateAvailable");
    EXPECT_EQ(told(first.check(false)), "updateAvailable (cache)");
    EXPECT_EQ(told(first.check(true)), "updateAvailable") << "asked a moment ago";
  }
  EXPECT_EQ(server.requests().size(), 1u);
  time += 24h - 1s;
  EXPECT_EQ(told(service().check(false)), "updateAvailable (cache)") << "after a restart";
  EXPECT_EQ(server.requests().size(), 1u);
  time += 1s;
  EXPECT_EQ(told(service().check(false)), "updateAvailable");
  time -= 48h;
  EXPECT_EQ(told(service().check(false)), "updateAvailable") << "the clock was set back";
  EXPECT_EQ(server.requests().size(), 3u);
}

TEST_F(Updates, SayWhatIsWrongWithTheAnswer) {
  const std::string good = answer.body;
  const auto padded = [&](size_t size) { return good + std::string(size - good.size(), ' '); };
  const std::pair<HttpResponse, std::string> cases[] = {
      {{.body = padded(65'536)}, "updateAvailable"},
      {{.body = padded(65'537)}, "invalidManifest"},
      {{.body = good + "x"}, "invalidManifest"},
      {{.status = 404, .body = good}, "unavailable"},
      {{.status = 302, .headers = {{"Location", server.url("/updates/latest.json")}}},
       "unavailable"},
      {{.status = 302, .headers = {{"Location", "https://other.example/"}}}, "unavailable"},
  };
  for (const auto& [response, expected] : cases) {
    answer = response;
    auto checked = service();
    EXPECT_EQ(told(checked.check(true)), expected);
    const size_t asked = server.requests().size();
    EXPECT_EQ(told(checked.check(true)), expected);
    EXPECT_EQ(server.requests().size(), asked) << "within half a minute";
  }
}

TEST_F(Updates, AreNotLookedForWithoutAnAddress) {
  for (const std::string address : {"", "http://localhost/updates/latest.json"}) {
    UpdateService nobody({.address = address});
    EXPECT_FALSE(nobody.can_check());
    EXPECT_EQ(told(nobody.check(true)), "unavailable");
  }
}

}  // namespace
}  // namespace torvane::updates
