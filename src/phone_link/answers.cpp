#include "phone_link/answers.h"

#include "base/text.h"

namespace torvane::phone_link {
namespace {

bool is_json_type(std::string_view type) {
  const std::string name = lower_ascii(trim(type.substr(0, type.find(';'))));
  return name == "application/json" ||
         (name.starts_with("application/") && name.ends_with("+json"));
}

}  // namespace

int64_t seconds_since_1970() {
  return std::chrono::floor<std::chrono::seconds>(now().time_since_epoch()).count();
}

net::HttpResponse json_answer(json::Object members, int status) {
  auto text = json::compact_text(json::Value(std::move(members)));
  if (!text) return error_answer(text.error());
  return {.status = status, .content_type = "application/json", .body = *std::move(text)};
}

net::HttpResponse error_answer(const ApiError& error) {
  if (error.code.empty())
    return {.status = error.status, .content_type = "text/plain", .body = error.message};
  return json_answer({{"error", error.code}, {"message", to_utf8(error.message)}}, error.status);
}

ApiResult<std::string> read_json(const net::HttpRequest& request, uint64_t limit) {
  if (!is_json_type(request.header("content-type").value_or("")))
    return refuse(415, "", "Expected request with `Content-Type: application/json`");
  auto body = TRY(request.read_body(limit));
  if (!body) return refuse(413, "", "The request is too large");
  return *std::move(body);
}

std::unexpected<ApiError> refuse_json(const std::string& text, const Error& error) {
  const auto value = json::read<json::Value>(text);
  return value ? refuse(422, "", error.detail()) : refuse(400, "", value.error().detail());
}

}  // namespace torvane::phone_link
