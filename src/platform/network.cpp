#include "platform/network.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <ifaddrs.h>
#include <sys/socket.h>
#include <unistd.h>

#include <cstring>

#include "base/text.h"
#include "platform/files.h"

namespace torvane::platform {

bool is_network_address(std::string_view text) {
  const std::string address(text);
  in6_addr parsed;  // the larger of the two forms
  return ::inet_pton(AF_INET, address.c_str(), &parsed) == 1 ||
         ::inet_pton(AF_INET6, address.c_str(), &parsed) == 1;
}

std::string host_name() {
  char name[256] = {};
  return ::gethostname(name, sizeof name - 1) == 0 ? name : "";
}

std::vector<Ipv4Address> ipv4_addresses() {
  ifaddrs* first = nullptr;
  if (::getifaddrs(&first) != 0) return {};
  std::vector<Ipv4Address> addresses;
  for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
    if (!entry->ifa_addr || entry->ifa_addr->sa_family != AF_INET) continue;
    const auto* address = reinterpret_cast<const sockaddr_in*>(entry->ifa_addr);
    std::memcpy(addresses.emplace_back().data(), &address->sin_addr, sizeof(Ipv4Address));
  }
  ::freeifaddrs(first);
  return addresses;
}

void end_connection(int socket) {
  // Else a peer whose bytes nobody has taken goes on asking for room, for two minutes.
  const linger none{.l_onoff = 1, .l_linger = 0};
  ::setsockopt(socket, SOL_SOCKET, SO_LINGER, &none, sizeof none);
  ::shutdown(socket, SHUT_RDWR);
}

bool is_own_connection(const std::string& peer, uint16_t peer_port, uint16_t port) {
  in_addr address;
  if (::inet_pton(AF_INET, peer.c_str(), &address) != 1) return false;
  // The system's lists of connections give each end as hexadecimal digits, and its user.
  const std::string end = fmt::format("{:08X}:{:04X}", address.s_addr, peer_port);
  const std::string other_end = fmt::format("{:08X}:{:04X}", htonl(INADDR_LOOPBACK), port);
  for (const char* list : {"/proc/net/tcp", "/proc/net/tcp6"}) {
    const auto text = read_file(list);
    if (!text) continue;
    for (std::string_view line : lines(*text)) {
      const auto columns = words(line);
      if (columns.size() > 9 && columns[1].ends_with(end) && columns[2].ends_with(other_end))
        // What its program has closed has no inode any more, and is listed as root's.
        return columns[7] == std::to_string(::getuid()) && columns[9] != "0";
    }
  }
  return false;
}

void keep_from_engines(int socket) { ::fcntl(socket, F_SETFD, FD_CLOEXEC); }

}  // namespace torvane::platform
