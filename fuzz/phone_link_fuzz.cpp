// What anybody in the network can send to the phone link: one connection of a phone that is paired
// and has announced a capture, with any bytes.
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/read.hpp>
#include <boost/asio/write.hpp>
#include <cstdlib>

#include "base/log.h"
#include "base/sha256.h"
#include "net/http_server.h"
#include "phone_link/routes.h"
#include "platform/temporary_folder.h"

using namespace torvane;
using namespace torvane::phone_link;
namespace asio = boost::asio;

namespace {

struct Machine {
  platform::TemporaryFolder folder;
  std::shared_ptr<LinkStore> store = std::make_shared<LinkStore>(
      LinkFolders{.link = folder.path() / "link", .captures = folder.path() / "captures"});
  std::unique_ptr<net::HttpServer> server =
      net::HttpServer::start({}, route_phone_link(store)).value();

  // Forgets what earlier inputs have changed.
  void prepare() {
    const auto pair = [](LinkState& state) {
      state.devices = {{.device_id = "phone", .key_sha256 = sha256_text("key")}};
    };
    const CaptureSession capture{
        .session_id = "teapot",
        .device_id = "phone",
        .files = {{"a.jpg", 3, sha256_text("abc")}, {"a.jpg", 2, sha256_text("de")}},
        .status = std::string(kReceiving),
        .folder = store->folders.captures / "teapot"};
    if (!platform::remove_tree(store->folders.captures) || !store->change_link_state(pair) ||
        !store->save_capture_session(capture))
      std::abort();
  }
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static Machine machine;
  log::set_filter("off");
  machine.prepare();

  asio::io_context context;
  asio::ip::tcp::socket socket(context);
  boost::system::error_code ended;
  // On a busy machine one in thousands fails, before anything is read.
  if (socket.connect({asio::ip::address_v4::loopback(), machine.server->port()}, ended)) return 0;
  asio::write(socket, asio::buffer(data, size), ended);
  socket.shutdown(asio::ip::tcp::socket::shutdown_send, ended);
  std::string answers;
  asio::read(socket, asio::dynamic_buffer(answers), ended);

  // Nothing is written beside the captures.
  if (platform::list_folder(machine.folder.path())->size() != 2) std::abort();
  return 0;
}
