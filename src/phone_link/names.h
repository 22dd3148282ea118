// Names that come from a phone, made fit for files on this machine and for its pages.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace torvane::phone_link {

// "Capture" where nothing of the title can be kept.
std::string clean_capture_title(std::string_view title);

// A name without folders whose extension is one that captures have; nothing for any other file.
// "DCIM/my photo (1).JPG" becomes "my photo _1_.jpg".
std::optional<std::string> safe_capture_file_name(std::string_view announced);

// Empty when nothing can be kept.
std::string clean_device_id(std::string_view id);
// "Phone" when it is blank.
std::string clean_device_name(std::string_view name);

}  // namespace torvane::phone_link
