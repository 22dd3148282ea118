#include "net/web_address.h"

#include <curl/curl.h>

#include <memory>

#include "base/numbers.h"
#include "base/text.h"

namespace torvane::net {

std::optional<WebAddress> parse_web_address(std::string_view text) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
  const std::string address(trim(text));
  if (!url || curl_url_set(url.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK)
    return std::nullopt;
  const auto part = [&](CURLUPart what) -> std::optional<std::string> {
    char* value = nullptr;
    if (curl_url_get(url.get(), what, &value, CURLU_DEFAULT_PORT) != CURLUE_OK) return std::nullopt;
    const std::unique_ptr<char, decltype(&curl_free)> owner(value, curl_free);
    return value;
  };
  const auto scheme = part(CURLUPART_SCHEME), host = part(CURLUPART_HOST);
  const auto port = parse_number<uint16_t>(part(CURLUPART_PORT).value_or(""));
  if (!scheme || !host || !port) return std::nullopt;
  return WebAddress{.scheme = lower_ascii(*scheme),
                    .host = lower_ascii(*host),
                    .port = *port,
                    .path = part(CURLUPART_PATH).value_or("/"),
                    .names_user = part(CURLUPART_USER) || part(CURLUPART_PASSWORD)};
}

}  // namespace torvane::net
