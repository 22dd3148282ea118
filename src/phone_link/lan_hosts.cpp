#include "phone_link/lan_hosts.h"

#include <fmt/format.h>

#include <algorithm>

namespace torvane::phone_link {
namespace {

bool is_private(const platform::Ipv4Address& address) {
  return address[0] == 10 || (address[0] == 172 && address[1] >= 16 && address[1] < 32) ||
         (address[0] == 192 && address[1] == 168);
}

}  // namespace

std::vector<std::string> list_lan_hosts(std::vector<platform::Ipv4Address> addresses) {
  constexpr size_t kMost = 8;
  std::erase_if(addresses, [](const auto& address) { return !is_private(address); });
  std::ranges::sort(addresses, {}, [](const platform::Ipv4Address& address) {
    return std::pair(address[0] != 192, address);
  });
  const auto repeated = std::ranges::unique(addresses);
  addresses.erase(repeated.begin(), repeated.end());
  if (addresses.size() > kMost) addresses.resize(kMost);
  std::vector<std::string> hosts;
  for (const auto& address : addresses)
    hosts.push_back(fmt::format("{}.{}.{}.{}", address[0], address[1], address[2], address[3]));
  return hosts;
}

}  // namespace torvane::phone_link
