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

struct CutOutCapture {
  std::string session_id;
  static const json::Type& json();
};

// Ends with the work, also when that was cancelled; the event "phone-link://cutout" tells how far
// it is.
Result<> phone_link_cutout(Services& services, const CutOutCapture& request);
Result<> phone_link_cutout_cancel(Services& services);

}  // namespace torvane::commands
