#include "net/download.h"

#include "net/http_client.h"
#include "platform/files.h"

namespace torvane::net {

Result<> download(const Download& download, const CancelToken& cancel) {
  constexpr int kMostRedirects = 10;
  TRY(platform::remove_file(download.file));
  auto file = TRY(platform::File::create_new(download.file));
  uint64_t received = 0;
  const auto answer = TRY(call_server(
      {.url = download.url, .limit = download.limit, .redirects = kMostRedirects},
      [&](std::string_view piece) -> Result<> {
        TRY(file.write(piece));
        download.progress(received += piece.size());
        return {};
      },
      cancel));
  if (!answer.succeeded()) return fail(fmt::format("HTTP status {}", answer.status));
  if (answer.too_large) return fail("download is larger than expected");
  return file.close();
}

}  // namespace torvane::net
