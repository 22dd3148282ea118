// The event "phone-link://capture": a phone has sent a capture, and it is complete.
#pragma once

#include "commands/events.h"
#include "phone_link/records.h"

namespace torvane::commands {

inline constexpr Event<phone_link::CaptureView> kPhoneCapture{"phone-link://capture"};

}  // namespace torvane::commands
