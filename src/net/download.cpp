#include "net/download.h"

#include <curl/curl.h>

#include "platform/files.h"

namespace torvane::net {
namespace {

struct Transfer {
  const Download& download;
  const CancelToken& cancel;
  platform::File file;
  uint64_t received = 0;
  Result<> result = {};  // why we have ended it, if we have

  bool take(std::string_view bytes) {
    received += bytes.size();
    if (received > download.limit)
      result = fail("download is larger than expected");
    else
      result = file.write(bytes);
    if (result) download.progress(received);
    return result.has_value();
  }
};

size_t write(const char* bytes, size_t, size_t size, void* transfer) {
  return static_cast<Transfer*>(transfer)->take({bytes, size}) ? size : CURL_WRITEFUNC_ERROR;
}

int look(void* transfer, curl_off_t, curl_off_t, curl_off_t, curl_off_t) {
  return static_cast<const Transfer*>(transfer)->cancel.cancelled();
}

}  // namespace

Result<> download(const Download& download, const CancelToken& cancel) {
  constexpr long kConnectSeconds = 30, kSilentSeconds = 60;
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  const std::unique_ptr<CURL, decltype(&curl_easy_cleanup)> request(curl_easy_init(),
                                                                    curl_easy_cleanup);
  if (ready != CURLE_OK || !request) return fail("libcurl can't be used");
  TRY(platform::remove_file(download.file));
  auto file = TRY(platform::File::create_new(download.file));
  Transfer transfer{download, cancel, std::move(file)};

  CURL* const curl = request.get();
  curl_easy_setopt(curl, CURLOPT_URL, download.url.c_str());
  curl_easy_setopt(curl, CURLOPT_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(curl, CURLOPT_FOLLOWLOCATION, 1L);
  curl_easy_setopt(curl, CURLOPT_FAILONERROR, 1L);
  curl_easy_setopt(curl, CURLOPT_NOSIGNAL, 1L);
  curl_easy_setopt(curl, CURLOPT_CONNECTTIMEOUT, kConnectSeconds);
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(curl, CURLOPT_LOW_SPEED_TIME, kSilentSeconds);
  curl_easy_setopt(curl, CURLOPT_WRITEFUNCTION, write);
  curl_easy_setopt(curl, CURLOPT_WRITEDATA, &transfer);
  curl_easy_setopt(curl, CURLOPT_NOPROGRESS, 0L);
  curl_easy_setopt(curl, CURLOPT_XFERINFOFUNCTION, look);
  curl_easy_setopt(curl, CURLOPT_XFERINFODATA, &transfer);
  const CURLcode code = curl_easy_perform(curl);
  TRY(cancel.check());
  TRY(std::move(transfer.result));
  if (code != CURLE_OK) return fail(Error::io(IoKind::kOther, curl_easy_strerror(code)));
  return transfer.file.close();
}

}  // namespace torvane::net
