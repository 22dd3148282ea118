#include "platform/network.h"

#include <arpa/inet.h>
#include <fcntl.h>
#include <sys/socket.h>
#include <unistd.h>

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

void end_connection(int socket) { ::shutdown(socket, SHUT_RDWR); }

void keep_from_engines(int socket) { ::fcntl(socket, F_SETFD, FD_CLOEXEC); }

}  // namespace torvane::platform
