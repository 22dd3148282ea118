// Captures from the phone: pairing, and what has arrived. Each answer is how things stand.
#pragma once

#include "commands/services.h"

namespace torvane::commands {

struct RemovePhone {
  std::string device_id;
  static const json::Type& json();
};

Result<phone_link::PhoneLinkStatus> phone_link_start(Services& services);
Result<phone_link::PhoneLinkStatus> phone_link_stop(Services& services);
Result<phone_link::PhoneLinkStatus> phone_link_status(Services& services);
Result<phone_link::PhoneLinkStatus> phone_link_new_code(Services& services);
Result<phone_link::PhoneLinkStatus> phone_link_remove_device(Services& services,
                                                             const RemovePhone& request);

}  // namespace torvane::commands
