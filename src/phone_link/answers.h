// How a phone's request is answered: with a JSON object, or with an error that the phone's program
// knows by its code and shows to its user by its message.
#pragma once

#include <mutex>

#include "json/json.h"
#include "json/value.h"
#include "net/http_server.h"
#include "phone_link/store.h"

namespace torvane::phone_link {

// The largest body, and so the largest piece of a file.
inline constexpr uint64_t kBodyLimit = (16 << 20) + (64 << 10);

// A failure of ours gives 500 and its own text.
struct ApiError {
  int status = 500;
  std::string code = "internal";  // empty for what has to do with HTTP alone: that is plain text
  std::string message;

  ApiError(int status, std::string code, std::string message)
      : status(status), code(std::move(code)), message(std::move(message)) {}
  // Implicit, so that TRY() takes the library's errors into an answer.
  ApiError(const Error& error) : message(error.detail()) {}
};

template <class T>
using ApiResult = std::expected<T, ApiError>;

inline std::unexpected<ApiError> refuse(int status, std::string code, std::string message) {
  return std::unexpected(ApiError(status, std::move(code), std::move(message)));
}

struct Call {
  LinkStore& store;
  const net::HttpRequest& request;
  // Of the routes that name a capture and one of its files.
  std::string session_id = {};
  uint64_t index = 0;
};

// Of now.
int64_t seconds_since_1970();

// The members stand in the order of their keys.
net::HttpResponse json_answer(json::Object members, int status = 200);
net::HttpResponse error_answer(const ApiError& error);

// The body that is said to be JSON.
ApiResult<std::string> read_json(const net::HttpRequest& request, uint64_t limit);
// For a text that is not the record that it should be, or no JSON at all. To tell that takes many
// times the text's memory, so nobody asks before.
std::unexpected<ApiError> refuse_json(const std::string& text, const Error& error);

template <class T>
ApiResult<T> read_record(const net::HttpRequest& request, uint64_t limit = kBodyLimit) {
  const std::string text = TRY(read_json(request, limit));
  // It takes many times the text's memory, so that is done for one phone after another.
  static std::mutex reading;
  const std::lock_guard lock(reading);
  auto record = json::read<T>(text);
  if (!record) return refuse_json(text, record.error());
  return *std::move(record);
}

}  // namespace torvane::phone_link
