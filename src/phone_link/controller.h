// The phone link as the program's pages steer it: a server that runs only while the user wants it
// to, and the code that pairs a phone. Every answer is how things stand afterwards.
//
// Called from any thread. Files are looked for when they are first needed.
#pragma once

#include "net/http_server.h"
#include "phone_link/cutout.h"
#include "phone_link/lan_hosts.h"
#include "phone_link/store.h"

namespace torvane::phone_link {

struct PhoneLinkSetup {
  // Told each capture that is complete.
  std::function<void(const CaptureView&)> captured = {};
  std::function<void(const CutoutProgress&)> cutout = [](const CutoutProgress&) {};
  std::function<Result<LinkFolders>()> folders = LinkFolders::of_user;
  std::vector<uint16_t> ports = {47820, 47821, 47822, 47823, 47824,
                                 47825, 47826, 47827, 47828, 47829};  // the first free one
  std::function<std::vector<std::string>()> hosts = [] { return list_lan_hosts(); };
};

class PhoneLinkController {
 public:
  explicit PhoneLinkController(PhoneLinkSetup setup = {}) : setup_(std::move(setup)) {}

  Result<PhoneLinkStatus> start();  // with a new code, unless it runs already
  Result<PhoneLinkStatus> stop();   // with every connection
  Result<PhoneLinkStatus> status();
  Result<PhoneLinkStatus> new_code();
  // Its captures stay.
  Result<PhoneLinkStatus> remove_device(std::string_view device_id);

  // Removes the background of a capture's photos.
  Result<> cut_out(std::string_view session_id);
  void cancel_cutout_job() { cutouts_.cancel(); }

 private:
  struct RunningServer {
    std::unique_ptr<net::HttpServer> server;
    std::string certificate_digest;
  };

  // Under the mutex.
  Result<std::shared_ptr<LinkStore>> open_link_store();
  Result<> start_server();
  Result<PhoneLinkStatus> phone_link_status_view();

  const PhoneLinkSetup setup_;
  std::mutex mutex_;
  std::shared_ptr<LinkStore> store_;  // once it has been opened
  std::optional<RunningServer> server_;
  Cutouts cutouts_;
};

}  // namespace torvane::phone_link
