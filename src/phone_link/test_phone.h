// For tests: a phone that speaks with the machine as docs/phone-link.md tells, over a connection
// that can break after any byte.
#pragma once

#include "base/sha256.h"
#include "json/json.h"
#include "phone_link/routes.h"
#include "platform/temporary_folder.h"

namespace torvane::phone_link {

struct PhoneAnswer {
  int status;
  std::string text;
  // Null where there is none.
  json::Value member(std::string_view key) const {
    const auto all = json::read<json::Value>(text);
    const json::Value* found = all ? all->find(key) : nullptr;
    return found ? *found : json::Value();
  }
};
struct Sent {
  std::string body;
  std::string range;            // Content-Range
  size_t cut_after = SIZE_MAX;  // the connection breaks behind so many bytes
  std::string type = "application/json";
};

class TestPhone {
 public:
  TestPhone(std::shared_ptr<LinkStore> store, std::string id)
      : id(std::move(id)), store_(store), handler_(route_phone_link(std::move(store))) {}

  PhoneAnswer send(std::string method, std::string path, const Sent& sent = {}) const {
    Body body(sent);
    net::HttpRequest request{.method = std::move(method),
                             .path = std::move(path),
                             .headers = {{"Content-Type", sent.type}},
                             .body_size = sent.body.size(),
                             .body = body};
    if (!authorization.empty()) request.headers.push_back({"Authorization", authorization});
    if (!sent.range.empty()) request.headers.push_back({"Content-Range", sent.range});
    net::HttpResponse response = handler_(request);
    return {response.status, std::move(response.body)};
  }

  PhoneAnswer pair(const std::string& code) {
    const PhoneAnswer answer = send(
        "POST", "/v1/pair",
        {fmt::format(R"({{"pair":"{}","deviceName":"Blue phone","deviceId":"{}"}})", code, id)});
    if (const json::Value key = answer.member("deviceKey"); key.string())
      authorization = "Bearer " + *key.string();
    return answer;
  }
  void pair() {
    store_->pairing_code.renew();
    pair(store_->pairing_code.shown()->value);
  }

  // The path of the capture, or the refusal.
  std::string announce(const std::vector<SessionFile>& files) {
    const SessionBody body{.title = "Teapot", .mode = "turntable", .files = files};
    const PhoneAnswer answer = send("POST", "/v1/sessions", {json::compact_text(body).value()});
    const json::Value id = answer.member("sessionId");
    return id.string() ? "/v1/sessions/" + *id.string() : answer.text;
  }
  // From the byte that the machine has asked for.
  PhoneAnswer upload(const std::string& capture, size_t index, std::string_view content,
                     size_t cut_after = SIZE_MAX) const {
    const std::string path = fmt::format("{}/files/{}", capture, index);
    const auto received = static_cast<size_t>(send("GET", path).member("received").number());
    return send(
        "PUT", path,
        {.body = std::string(content.substr(received)),
         .range = fmt::format("bytes {}-{}/{}", received, content.size() - 1, content.size()),
         .cut_after = cut_after});
  }

  std::string authorization;
  const std::string id;

 private:
  class Body : public net::HttpBody {
   public:
    explicit Body(const Sent& sent) : rest_(sent.body), left_(sent.cut_after) {}
    Result<size_t> read(std::span<char> buffer) override {
      const size_t size = std::min({buffer.size(), rest_.size(), left_});
      if (size == 0 && !rest_.empty()) return fail("the connection is gone");
      rest_.copy(buffer.data(), size);
      rest_.remove_prefix(size);
      left_ -= size;
      return size;
    }

   private:
    std::string_view rest_;
    size_t left_;
  };

  const std::shared_ptr<LinkStore> store_;
  const net::HttpHandler handler_;
};

inline SessionFile announced(std::string name, std::string_view content) {
  return {std::move(name), content.size(), sha256_text(content)};
}

// A machine whose phone link has folders and a clock of its own.
struct TestMachine {
  platform::TemporaryFolder folder;
  PairingCode::Instant now = PairingCode::Instant(std::chrono::hours(1));
  std::mutex mutex;  // phones complete their captures on threads of their own
  std::vector<CaptureSession> captured;
  std::shared_ptr<LinkStore> store = std::make_shared<LinkStore>(
      LinkFolders{.link = folder.path() / "link", .captures = folder.path() / "captures"},
      [this](const CaptureSession& session) {
        std::lock_guard lock(mutex);
        captured.push_back(session);
      },
      [this] { return now; });
};

}  // namespace torvane::phone_link
