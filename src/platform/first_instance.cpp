#include "platform/first_instance.h"

#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>

#include <thread>

#include "platform/files.h"
#include "platform/random.h"

namespace torvane::platform {
namespace {

using namespace std::chrono_literals;

// Such an address is no file: it is gone with its program. Who may read the folder knows it.
struct Address {
  explicit Address(const std::string& name) {
    address.sun_family = AF_UNIX;
    length = offsetof(sockaddr_un, sun_path) + 1 +
             name.copy(address.sun_path + 1, sizeof(address.sun_path) - 1);
  }
  const sockaddr* get() const { return reinterpret_cast<const sockaddr*>(&address); }

  sockaddr_un address = {};
  socklen_t length;
};

Descriptor local_socket() {
  return Descriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
}

Result<Descriptor> listen_for_requests(const Path& name_file) {
  const std::string name = "torvane-" + random_uuid().text();
  const Address address(name);
  Descriptor listening = local_socket();
  if (::bind(listening.number(), address.get(), address.length) != 0 ||
      ::listen(listening.number(), 16) != 0)
    return fail(Error::io(errno));
  // On a full disk the window opens all the same. Only a second start doesn't find it then.
  (void)remove_file(name_file);
  (void)write_new_file(name_file, name);
  return listening;
}

bool ask_to_show(const Path& name_file) {
  const auto name = read_file(name_file, 64);
  if (!name || name->empty()) return false;
  const Address address(*name);
  const Descriptor asking = local_socket();
  if (::connect(asking.number(), address.get(), address.length) != 0) return false;
  // A program that was just killed seems to listen until all its memory is given back. One that
  // lives hangs up, at the latest when it has time again.
  pollfd answer = {.fd = asking.number(), .events = POLLIN};
  char nothing = 0;
  return ::poll(&answer, 1, 10'000) != 1 || ::recv(asking.number(), &nothing, 1, 0) == 0;
}

}  // namespace

Result<std::optional<FirstInstance>> FirstInstance::become(const Path& folder) {
  TRY(create_folders(folder));
  const Path name_file = folder / "window.name";
  for (auto patience = 10s / 50ms; patience > 0; --patience) {
    auto lock = FileLock::take(folder / "window.lock", LockWait::kNo);
    if (lock) {
      Descriptor requests = TRY(listen_for_requests(name_file));
      return FirstInstance(*std::move(lock), std::move(requests));
    }
    if (lock.error().io_kind() != IoKind::kWouldBlock) return fail(lock.error());
    if (ask_to_show(name_file)) return std::nullopt;
    std::this_thread::sleep_for(50ms);
  }
  return fail(Error::io(IoKind::kWouldBlock, "Torvane is still closing"));
}

bool FirstInstance::take_requests() const {
  bool any = false;
  while (Descriptor(::accept4(requests_.number(), nullptr, nullptr, SOCK_CLOEXEC)).is_open())
    any = true;
  return any;
}

}  // namespace torvane::platform
