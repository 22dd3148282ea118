// What the phone link tells the pages by itself.
#pragma once

#include "commands/events.h"
#include "phone_link/records.h"

namespace torvane::commands {

// A phone has sent a capture, and it is complete.
inline constexpr Event<phone_link::CaptureView> kPhoneCapture{"phone-link://capture"};
// How far the removal of backgrounds is.
inline constexpr Event<phone_link::CutoutProgress> kPhoneCutout{"phone-link://cutout"};

}  // namespace torvane::commands
