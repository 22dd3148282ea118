// What phones may ask for: docs/phone-link.md tells the protocol.
#pragma once

#include "net/http_server.h"
#include "phone_link/store.h"

namespace torvane::phone_link {

net::HttpHandler route_phone_link(std::shared_ptr<LinkStore> store);

}  // namespace torvane::phone_link
